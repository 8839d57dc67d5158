/*
 * Plays scripted sequences of page states, network news and late answers against the reconnecting
 * logic, and counts how often it calls `reconnect`. A case begins armed on a history error, with
 * nothing known about the network. The table gives the steps and the number of tries expected, and
 * `live` takes the steps one at a time on a fresh instance.
 */
import { expect, it } from 'vitest'
import { createReconnecting, type ConnectionState } from './reconnecting'

type Step = ConnectionState | 'online' | 'offline' | 'ask' | 'answer wifi' | 'answer none' | 'answer unknown'

/** Takes a page through what happens to it, and gives how often it has tried again by itself. */
async function live(steps: readonly Step[]): Promise<number> {
  let state: ConnectionState = 'history-error'
  let tries = 0
  let answer: (type: 'wifi' | 'none' | 'unknown') => void = () => undefined
  const reconnecting = createReconnecting({ connectionState: () => state, reconnect: () => void (tries += 1) })
  reconnecting.reset(true)
  const does: Record<string, () => unknown> = {
    online: () => reconnecting.networkChanged(true),
    offline: () => reconnecting.networkChanged(false),
    // The promise stays open until an answer step, so a case decides whether news of the network
    // overtakes the answer.
    ask: () => void reconnecting.seed(() => new Promise((resolve) => (answer = resolve))),
    'answer wifi': () => answer('wifi'),
    'answer none': () => answer('none'),
    'answer unknown': () => answer('unknown'),
  }
  for (const step of steps) {
    if (step === 'idle' || step === 'loading' || step === 'history-error' || step === 'session-error') {
      state = step
      reconnecting.reconcile()
    } else does[step]?.()
    // A turn of the event loop lets `seed` go on after its answer before the next step comes.
    await new Promise((resolve) => setTimeout(resolve))
  }
  return tries
}

// In the second case the first return disarms it, so the second return adds nothing and the count
// stays 1. In the last, `idle` uses up the pending try, and the later error finds none.
it.each<[string, Step[], number]>([
  ['the network goes and comes back', ['ask', 'answer wifi', 'offline', 'online'], 1],
  ['it does so twice', ['ask', 'answer wifi', 'offline', 'online', 'offline', 'online'], 1],
  ['the network was there all the time', ['ask', 'answer wifi', 'online'], 0],
  ['nobody knows the network', ['ask', 'answer unknown', 'online'], 0],
  ['the page began without a network', ['ask', 'answer none', 'online'], 1],
  ['the answer that there was none comes after the network', ['ask', 'online', 'answer none'], 1],
  ['the answer that there was one comes after the news of it', ['ask', 'online', 'answer wifi'], 0],
  ['the page is still loading then', ['loading', 'offline', 'online', 'history-error'], 1],
  ['the page succeeds after all', ['loading', 'offline', 'online', 'idle', 'history-error'], 0],
])('tries again by itself at most once, when %s', async (_name, steps, tries) => {
  expect(await live(steps)).toBe(tries)
})
