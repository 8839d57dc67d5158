import { vi } from 'vitest'
import { createListeners } from '@/lib/listeners'
import type { PageScope } from '@/platform/view-link'

/** A video element without a film: it says what a test has written into it. */
export interface PosedVideo extends HTMLVideoElement {
  /** Writes the facts and tells of them, as a browser would. */
  tell(event: string, facts?: Partial<Record<keyof HTMLVideoElement, unknown>>): void
}

const BLANK = {
  paused: true,
  ended: false,
  seeking: false,
  error: null,
  readyState: 0,
  currentTime: 0,
  duration: Number.NaN,
  videoWidth: 0,
  videoHeight: 0,
}

function poseVideo(video: HTMLVideoElement): PosedVideo {
  const write = (facts: object): void => {
    for (const [name, value] of Object.entries(facts)) {
      Object.defineProperty(video, name, { value, writable: true, configurable: true })
    }
  }
  const posed = video as PosedVideo
  write({ ...BLANK, buffered: bufferedTo(0), load: () => undefined })
  write({
    async play() {
      if (!posed.paused) return
      posed.tell('play', { paused: false })
    },
    pause() {
      if (!posed.paused) posed.tell('pause', { paused: true })
    },
    tell(event: string, facts: object = {}) {
      write(facts)
      video.dispatchEvent(new Event(event))
    },
  })
  return posed
}

export const bufferedTo = (seconds: number): TimeRanges => ({
  length: seconds > 0 ? 1 : 0,
  start: () => 0,
  end: () => seconds,
})

/** The page that view modules work in, and all videos that they make there. Close it after the test. */
export function openViewPage(html: string) {
  const videos: PosedVideo[] = []
  const listeners = createListeners()
  const shared = new Map<string, unknown>()
  const facts = { isVisible: true, effectiveType: '4g' }
  const root = document.body.appendChild(document.createElement('main'))
  root.innerHTML = html
  const create = document.createElement.bind(document)
  vi.spyOn(document, 'createElement').mockImplementation((name: string) => {
    const element = create(name)
    if (element instanceof HTMLVideoElement) videos.push(poseVideo(element))
    return element
  })
  const page: PageScope = {
    find: (id) => root.querySelector<HTMLElement>(`#${id}`),
    visible: () => facts.isVisible,
    onVisible: listeners.add,
    connection: () => ({ effectiveType: facts.effectiveType }),
    onConnection: listeners.add,
    shared<T>(key: string, make: () => T): T {
      if (!shared.has(key)) shared.set(key, make())
      return shared.get(key) as T
    },
  }
  return {
    page,
    root,
    videos,
    change(changes: Partial<typeof facts>): void {
      Object.assign(facts, changes)
      listeners.tell()
    },
    /** Puts a part of the modules' common ground in place of the real one. */
    share: (key: string, value: unknown) => void shared.set(key, value),
    close: () => root.remove(),
  }
}
