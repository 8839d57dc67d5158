import { onBeforeUnmount, shallowRef } from 'vue'
import { onHide } from '@/platform/page-host'
import { prefersReducedMotion } from '@/platform/system-info'
import type { LetterPage } from '../letter/letter-texts'

/** The letter is what counts: a film that doesn't start soon is left out. */
const FILM_STARTS_MS = 3000
const FILM_LASTS_MS = 5000
const ARRIVAL_MS = 3300
const SWIPE_PX = 35

interface Finger {
  clientX: number
  clientY: number
}

/** A letter arrives with its cover, then turns over. From then on its reader turns it. */
export function useLetterPages(isAtOnce: boolean) {
  const stage = shallowRef<'film' | 'arriving' | 'ready'>('film')
  const page = shallowRef<LetterPage>(0)
  let timer: ReturnType<typeof setTimeout> | undefined
  let start: Finger | undefined

  function waitFor(ms: number, next: () => void): void {
    clearTimeout(timer)
    timer = setTimeout(next, ms)
  }

  function arrive(): void {
    if (stage.value !== 'film') return
    stage.value = 'arriving'
    waitFor(ARRIVAL_MS, open)
  }

  function open(): void {
    clearTimeout(timer)
    if (stage.value === 'ready') return
    stage.value = 'ready'
    page.value = 1
  }

  function turn(): void {
    if (stage.value === 'ready') page.value = page.value === 0 ? 1 : 0
  }

  if (isAtOnce || prefersReducedMotion()) open()
  else waitFor(FILM_STARTS_MS, arrive)
  // After a look at another page the letter is open.
  onHide(open)
  onBeforeUnmount(() => clearTimeout(timer))

  return {
    stage,
    page,
    arrive,
    open,
    turn,
    watchFilm: () => stage.value === 'film' && waitFor(FILM_LASTS_MS, arrive),
    startSwipe: (finger?: Finger) => void (start = finger),
    endSwipe(finger?: Finger): void {
      const [across, along] = [
        Math.abs((finger?.clientX ?? 0) - (start?.clientX ?? 0)),
        Math.abs((finger?.clientY ?? 0) - (start?.clientY ?? 0)),
      ]
      if (start && finger && across > SWIPE_PX && across > along) turn()
      start = undefined
    },
  }
}
