import type { Component } from 'vue'

/** A connection that stalls must not hold up every later navigation. */
const LIMIT_MS = 20_000

export interface PageCode {
  /** Nothing when the code could not be loaded or the loading was given up. */
  readonly component: Promise<Component | undefined>
  readonly isGivenUp: () => boolean
  readonly giveUp: () => void
}

export function loadPageCode(load: () => Promise<{ default: Component }>): PageCode {
  let isGivenUp = false
  let stopWaiting = (): void => undefined
  const stopped = new Promise<undefined>((resolve) => (stopWaiting = () => resolve(undefined)))
  const timer = setTimeout(stopWaiting, LIMIT_MS)
  const loaded = load()
    .then((module) => module.default)
    .catch(() => undefined)
    .finally(() => clearTimeout(timer))
  return {
    component: Promise.race([loaded, stopped]),
    isGivenUp: () => isGivenUp,
    giveUp() {
      isGivenUp = true
      stopWaiting()
    },
  }
}
