import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import type { LiveScene } from '../../live/scenes'
import type { CeremonyKind, CeremonyMotion } from '../ceremony/ceremony-phases'

/** What the curtain depends on. */
export interface CurtainFacts {
  isShown: boolean
  scene: LiveScene
  hasStage: boolean
  ceremony: { kind: CeremonyKind; motion: CeremonyMotion } | null
  /** A clip of the drama is on, and whether it can be seen. */
  isClipOn: boolean
  hasPicture: boolean
}

export interface CurtainMotion {
  motion: 'closing' | 'closed' | 'reveal'
  durationMs: number
}

const REVEAL_MS = 2600
export const OPENING_REVEAL_MS = 1400
/** The longest that people look at a closed curtain. */
const PATIENCE_MS = 10_000
const ARRIVAL_STEP_MS = 900
const CARD_MS = 1000

const AFTER_THEATER: readonly LiveScene[] = ['opening-ceremony', 'pre-ad', 'live-viewer']
/** The author's thanks have a title of their own. */
const CARDS: Partial<Record<LiveScene, string>> = { 'pre-ad': '开场广告', credits: '片尾字幕' }

/**
 * The curtain and cards between the scenes. They only look: films and speeches run as they would without them. `isArriving`
 * tells whether somebody is still taking a seat; it is asked while the theater is still there.
 */
export function useSceneTransitions(facts: () => CurtainFacts, isArriving: () => boolean) {
  const curtain = shallowRef<CurtainMotion | null>(null)
  /** The theater stays for who has just sat down when it begins. */
  const arrival = ref<'notice' | 'closing' | null>(null)
  const card = ref('')
  /** The curtain has opened for the clips that are on. */
  let isOpened = false
  let curtainTimer: ReturnType<typeof setTimeout> | undefined
  let arrivalTimer: ReturnType<typeof setTimeout> | undefined
  let cardTimer: ReturnType<typeof setTimeout> | undefined

  function move(motion: CurtainMotion['motion'] | null, durationMs = curtain.value?.durationMs ?? REVEAL_MS): void {
    clearTimeout(curtainTimer)
    curtain.value = motion && { motion, durationMs }
    if (motion === 'reveal') curtainTimer = setTimeout(() => move(null), durationMs)
  }

  function open(): void {
    isOpened = true
    move('reveal')
  }

  function waitForPicture(): void {
    move('closed')
    curtainTimer = setTimeout(open, PATIENCE_MS)
  }

  function endArrival(): void {
    clearTimeout(arrivalTimer)
    arrival.value = null
  }

  function beginArrival(): void {
    endArrival()
    arrival.value = 'notice'
    arrivalTimer = setTimeout(() => {
      arrival.value = 'closing'
      move('closing', ARRIVAL_STEP_MS)
      arrivalTimer = setTimeout(() => {
        arrival.value = null
        move('reveal', OPENING_REVEAL_MS)
        decide()
      }, ARRIVAL_STEP_MS)
    }, ARRIVAL_STEP_MS)
  }

  function showCard(text: string | undefined): void {
    clearTimeout(cardTimer)
    card.value = text ?? ''
    if (text) cardTimer = setTimeout(() => (card.value = ''), CARD_MS)
  }

  function changeScene(next: LiveScene, before: LiveScene): void {
    const { hasStage, ceremony, isShown } = facts()
    if (!isShown) return
    if (before === 'theater' && AFTER_THEATER.includes(next) && isArriving()) beginArrival()
    else if (!AFTER_THEATER.includes(next)) endArrival()
    const hasCard = !hasStage && !ceremony && before !== 'unavailable'
    showCard(hasCard ? CARDS[next] : undefined)
  }

  function decide(): void {
    const { isShown, scene, ceremony, isClipOn, hasPicture } = facts()
    if (!isShown) return reset()
    if (arrival.value) return
    const motion = curtain.value?.motion
    if (ceremony?.kind === 'opening') {
      // Somebody may have seen the film before they heard the speech.
      isOpened = false
      if (ceremony.motion !== 'outro') return motion === 'reveal' ? undefined : move(null)
      return motion === 'closing' ? undefined : move('closing', OPENING_REVEAL_MS)
    }
    if (scene === 'opening-ceremony' && motion === 'closing') return waitForPicture()
    if (scene === 'opening-ceremony') return
    if (!isClipOn || ceremony) {
      // The curtain that opens for who has just come goes on opening.
      if (isOpened || motion !== 'reveal') move(null)
      isOpened = false
    } else if (!isOpened && hasPicture) open()
    else if (!isOpened && motion !== 'closed') waitForPicture()
  }

  function reset(): void {
    isOpened = false
    move(null)
    endArrival()
    showCard(undefined)
  }

  watch(() => facts().scene, changeScene)
  watch(() => JSON.stringify(facts()), decide, { immediate: true })
  onScopeDispose(reset)

  return {
    curtain,
    arrival,
    card,
    /** Opens the curtain for who comes from the lobby. */
    revealEntry: () => move('reveal', OPENING_REVEAL_MS),
  }
}
