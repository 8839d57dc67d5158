import { shallowRef, type TransitionHooks } from 'vue'
import { pause } from '@/lib/pause'
import { tellSurfaceChange } from '@/platform/messages/toast-place'
import { holdNavigationBarColors } from '@/platform/status-bar'
import { detectAppPlatform, prefersReducedMotion, readSystemInfo } from '@/platform/system-info'
import type { PageMotion } from './page-types'

interface Travel {
  readonly durationMs: number
  readonly easing: string
  /** When the page that comes in has covered most of the status bar, whose signs take their new colour then. */
  readonly barTurnsMs: number
  /** How soon the page above hides the one below, or uncovers it. It is never see-through while people read. */
  readonly fadeMs?: number
  /** The way of the page above, from its coming in; and what the page below does meanwhile. */
  readonly above: Keyframe[]
  readonly below: Keyframe[]
}

const FADE_IN: Keyframe[] = [{ opacity: 0 }, { opacity: 1 }]
const FROM_RIGHT: Keyframe[] = [{ transform: 'translateX(100%)' }, { transform: 'none' }]
const EASE_OUT = 'cubic-bezier(0.22, 0.8, 0.3, 1)'

// Only what the compositor moves by itself: a page that is busy with its first data can't make it stutter. No scaling,
// so that elements can be measured while they move.
const TRAVELS = {
  slide: {
    durationMs: 350,
    easing: 'cubic-bezier(0.32, 0.72, 0, 1)',
    barTurnsMs: 90,
    above: FROM_RIGHT,
    below: [
      { transform: 'none', opacity: 1 },
      { transform: 'translateX(-30%)', opacity: 0.85 },
    ],
  },
  rise: {
    durationMs: 260,
    easing: EASE_OUT,
    barTurnsMs: 60,
    fadeMs: 70,
    above: [{ transform: 'translateX(18%)' }, { transform: 'none' }],
    below: [],
  },
  'slide-in-right': { durationMs: 250, easing: EASE_OUT, barTurnsMs: 60, above: FROM_RIGHT, below: [] },
} satisfies Record<string, Travel>

/** The second tap of a double tap comes within this time. It was meant for the page before. */
const DOUBLE_TAP_MS = 300
/** Browsers stop the clock of animations in windows that nobody sees. */
const PATIENCE_MS = 1000

interface PageChange {
  readonly travel: Travel | undefined
  readonly isBack: boolean
  arriving?: HTMLElement
  readonly leaving: Array<{ element: HTMLElement; remove(): void }>
  readonly animations: Animation[]
  releaseBar?: () => void
}

let current: PageChange | undefined

/** While pages change, none of them takes a touch. */
export const isChangingPages = shallowRef(false)

/** Called right before other pages are drawn. What was still moving is where it belongs at once. */
export function startPageChange({ motion, isBack }: { motion: PageMotion; isBack: boolean }): void {
  finishPageChange()
  const change: PageChange = { travel: travelOf(motion), isBack, leaving: [], animations: [] }
  current = change
  isChangingPages.value = true
  if (change.travel) change.releaseBar = holdNavigationBarColors()
  // After the new page has heard that it is ready, so that it measures itself in its place, and before it is seen.
  requestAnimationFrame(() => void move(change))
}

export function finishPageChange(): void {
  // Between tabs nothing moves: the other one is drawn right after this.
  tellSurfaceChange()
  const change = current
  if (!change) return
  current = undefined
  isChangingPages.value = false
  for (const { element, remove } of change.leaving) {
    element.removeAttribute('aria-hidden')
    remove()
  }
  for (const animation of change.animations) animation.cancel()
  change.releaseBar?.()
}

/**
 * How Vue tells that the root of a page comes or goes. A closed page has ended when it is told here: only its picture
 * stays until `remove` is called.
 */
export const pageMotionHooks: TransitionHooks<HTMLElement> = {
  mode: undefined,
  persisted: false,
  beforeEnter(element) {
    if (current) current.arriving = element
  },
  enter: () => undefined,
  leave(element, remove) {
    if (!current?.travel) return remove()
    element.setAttribute('aria-hidden', 'true')
    // Vue no longer looks after a page that it has closed.
    for (const page of element.children) (page as HTMLElement).inert = true
    // A page that is only covered pauses what it plays when it hears that it is hidden.
    if (current.isBack) for (const media of element.querySelectorAll<HTMLMediaElement>('video, audio')) media.pause()
    current.leaving.push({ element, remove })
  },
  clone: () => pageMotionHooks,
}

function travelOf(motion: PageMotion): Travel | undefined {
  if (motion === 'none' || prefersReducedMotion()) return undefined
  if (motion === 'slide-in-right') return TRAVELS[motion]
  const platform = detectAppPlatform(readSystemInfo())
  return platform === 'ios' || platform === 'harmonyos' ? TRAVELS.slide : TRAVELS.rise
}

async function move(change: PageChange): Promise<void> {
  if (change !== current) return
  await Promise.all([
    pause(DOUBLE_TAP_MS),
    change.travel && Promise.race([travel(change, change.travel), pause(PATIENCE_MS)]),
  ])
  if (change === current) finishPageChange()
}

async function travel(change: PageChange, way: Travel): Promise<void> {
  const { durationMs, easing, barTurnsMs, fadeMs, above, below } = way
  const leaving = change.leaving.map(({ element }) => element)
  const arriving = change.arriving ? [change.arriving] : []
  const [upper, lower] = change.isBack ? [leaving, arriving] : [arriving, leaving]
  const start =
    (frames: Keyframe[], duration = durationMs) =>
    (element: HTMLElement) =>
      element.animate(change.isBack ? [...frames].reverse() : frames, { duration, easing, fill: 'both' })
  change.animations.push(...upper.map(start(above)), ...lower.map(start(below)))
  if (fadeMs) change.animations.push(...upper.map(start(FADE_IN, fadeMs)))
  await Promise.all(change.animations.map((animation) => animation.ready)).catch(() => undefined)
  setTimeout(() => change.releaseBar?.(), barTurnsMs)
  // Another change of pages cancels them.
  await Promise.all(change.animations.map((animation) => animation.finished)).catch(() => undefined)
}
