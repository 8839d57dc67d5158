/*
 * Replaces the global `fetch` so that each call goes to `backEnd.send` through delays and losses
 * drawn from `chance`. The loss rate is drawn once for the network, the luck and the delay anew
 * for each call. The caller gets whichever settles first, the carried call or its own abort
 * signal.
 */
import { vi } from 'vitest'
import type { openBackEnd } from './back-end'
import type { Chance } from './chance'

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Between phones and a back end: calls get lost before or after they have arrived, hang, or come when nobody waits any more. */
export function openRoughNetwork(backEnd: ReturnType<typeof openBackEnd>, chance: Chance) {
  let lastSendMs = 0
  const network = {
    lossRate: chance.pick([0.05, 0.2, 0.4, 0.7]) ?? 0,
    /** When a message has left a phone last. */
    lastSendMs: () => lastSendMs,
  }

  async function carry(reach: () => Promise<Response>): Promise<Response> {
    // With "call" the back end never hears of it; with "answer" it has already acted, though the
    // phone sees the same error.
    const luck = chance.isIn(network.lossRate) ? chance.pick(['call', 'answer', 'hangs', 'late']) : 'fine'
    await pause(chance.pick([20, 80, 300, 1500]) ?? 0)
    if (luck === 'late') await pause(20_000)
    if (luck === 'hangs') return new Promise(() => undefined)
    if (luck === 'call') throw new TypeError('The connection broke')
    const reply = await reach()
    if (luck === 'answer') throw new TypeError('The connection broke')
    return reply
  }

  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    const { pathname, search } = new URL(address, 'http://localhost')
    const headers = Object.fromEntries(new Headers(init.headers))
    const body = init.body ? (JSON.parse(init.body as string) as Record<string, string>) : undefined
    // Noted before any luck is drawn, so a message that gets lost counts too.
    if (pathname === '/api/v1/messages') lastSendMs = Date.now()
    const isGivenUp = new Promise<never>((_resolve, reject) => {
      init.signal?.addEventListener('abort', () => reject(new DOMException('given up', 'AbortError')))
    })
    // Giving up ends only the wait: a late call still reaches the back end, after 20 to 21.5
    // seconds.
    const carried = carry(() => backEnd.send(init.method ?? 'GET', `${pathname}${search}`, body, headers))
    carried.catch(() => undefined)
    return Promise.race([carried, isGivenUp])
  })
  return network
}
