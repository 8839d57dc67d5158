/*
 * Lets a simulated guest act at random against a simulated evening while calls are slow, get lost
 * or lose their answers, and then checks that each written text was heard once. A seed fixes the
 * random choices, and it is named in each failure so that the walk can be repeated. Each walk has
 * a rough part, in which anything may happen, and a calm one, in which the guest only finishes
 * what is open.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { createChance, seedsOr } from '../../../../../tests/support/chance'
import { openEvening } from '../../../../../tests/support/premiere-evening'
import { openGuest } from '../../../../../tests/support/premiere-guest'

const STEP_MS = 250
/** So long calls get lost; then there is half a minute of film to send the rest in. */
const ROUGH_SECONDS = 65
/**
 * Together 90 seconds in steps of a quarter, so 360 steps, of which the first 260 are rough.
 */
const CALM_SECONDS = 25

beforeEach(() => vi.useFakeTimers({ now: Date.parse('2026-12-24T12:00:00Z') }))
afterEach(() => {
  vi.useRealTimers()
  // The session is shared by the whole module, so the next walk must not start signed in.
  getConsumerSession().clearSession({ notify: false })
})

async function walk(seed: number): Promise<string[]> {
  const chance = createChance(seed)
  const evening = await openEvening({ kind: chance.pick(['stage', 'stitched', 'items'] as const) ?? 'stage' })
  const name = chance.pick(['chenmo', 'linwan']) ?? ''
  const { tokens } = evening.signIn(name)
  getConsumerSession().setSession(tokens)
  let isRough = true

  const pause = (ms = 0) => new Promise((resolve) => setTimeout(resolve, ms))
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    const { pathname, search } = new URL(url, 'http://localhost')
    await pause(isRough ? chance.pick([50, 500, 4000]) : 50)
    const luck = isRough && chance.isIn(1 / 3) ? chance.pick(['request lost', 'answer lost']) : 'fine'
    // Thrown before the evening is asked: nothing has arrived, and the words have to be sent
    // again.
    if (luck === 'request lost') throw new TypeError('Failed to fetch')
    const { method, headers, body } = init
    const answer = await evening.answer(new Request(`http://localhost${pathname}${search}`, { method, headers, body }))
    // Here the evening has already taken the call in, though the guest sees the same error as
    // above. Sending again must not make the words heard twice.
    if (luck === 'answer lost') throw new TypeError('Failed to fetch')
    return answer
  })

  const guest = openGuest(evening, chance, name)
  for (let second = 0; second < ROUGH_SECONDS + CALM_SECONDS; second += STEP_MS / 1000) {
    isRough = second < ROUGH_SECONDS
    if (isRough && chance.isIn(0.01)) await evening.change({ turnAway: name })
    // Quarter steps add up exactly, so the comparison does hit second 65. Whoever was turned away
    // is let in there and can finish.
    if (chance.isIn(0.05) || second === ROUGH_SECONDS) await evening.change({ letIn: name })
    guest.step()
    if (isRough && chance.isIn(0.4)) guest.doAnything()
    if (!isRough) guest.finish()
    await vi.advanceTimersByTimeAsync(STEP_MS)
  }
  const nothing = { danmaku: '', comment: '', dominate: '', isBusy: false, notice: '' }
  // Checked before the counting: no draft, message or notice may be left over after the calm part.
  expect(guest.open(), `seed ${seed}`).toEqual(nothing)
  const faults = guest.written.flatMap(({ kind, words }) => {
    const count = evening.timesHeard(words)
    // Picked words that got lost aren't kept for another try.
    return count === 1 || (kind === 'picked' && count === 0) ? [] : [`seed ${seed}: ${kind} "${words}" ${count} times`]
  })
  guest.close()
  return faults
}

// After a change to what people can send, let some hundred others walk: SEEDS=100-500
it.each(seedsOr([1, 2, 3, 4, 5, 6, 7, 8]))(
  'sends everything once, whatever gets lost on the way (%s)',
  async (seed) => {
    expect(await walk(seed)).toEqual([])
  },
)
