import { startTimer } from './clock'

let hasCome = false
const waiting = new Set<() => void>()

/**
 * What the first picture of a start doesn't need is loaded after it, so that nothing takes the connection from it. Code that
 * is needed earlier is loaded at once.
 */
export function afterFirstPicture(task: () => void): void {
  if (hasCome) task()
  else waiting.add(task)
}

/** What people came for can be seen. */
export function tellFirstPicture(): void {
  hasCome = true
  for (const task of waiting) task()
  waiting.clear()
}

/** A picture that takes longer, or never comes, holds nothing up. */
export function expectFirstPicture(limitMs: number): void {
  if (!hasCome) startTimer(tellFirstPicture, limitMs)
}
