/*
 * Plays `sendOnce` against an in-memory server that misbehaves by seeded chance, then pins single
 * verdicts with fixed failures. In the random test a try goes through `send` and, where allowed,
 * `look`; its verdict is then held against the server's own map, which counts as the truth.
 * Whether a key counts as a first try depends on `newKey`, whose set of unsent keys lives in the
 * module and is shared by the tests here.
 */
import { expect, it } from 'vitest'
import { createChance, seedsOr, type Chance } from '../../tests/support/chance'
import { ApiClientError } from './api-client-error'
import { newKey, sendOnce, type Outcome } from './send-once'

/**
 * Without a status this is a call that got no answer, so whether the server acted stays unknown.
 */
const fail = (status?: number, serverCode?: string) =>
  status === undefined
    ? new ApiClientError('network_error', 'lost')
    : new ApiClientError('unknown_error', 'refused', { status, serverCode })
const IN_USE = fail(409, 'idempotency_key_in_use')

/** What the server has of each key. It takes a key once. */
type Standing = 'working' | 'done' | 'refused'

/** Loses calls, is slow, refuses whoever asks at the wrong time, and hears some calls twice. */
function openServer(chance: Chance) {
  const known = new Map<string, Standing>()
  let isRough = true

  function answer(key: string, isRefused: boolean): string {
    const standing = known.get(key)
    if (standing === 'working') throw IN_USE
    if (standing === 'refused') throw fail(422)
    if (standing === 'done') return key
    // A refusal goes before slowness. Once the server is calm, nothing new gets stuck in
    // "working".
    const next = isRefused ? 'refused' : isRough && chance.isIn(0.3) ? 'working' : 'done'
    known.set(key, next)
    if (next === 'working') throw fail()
    // The key is known by now, so this second pass only reads its standing: "done" gives the key,
    // "refused" throws 422.
    return answer(key, false)
  }

  return {
    known,
    /** Whatever was under way has ended. */
    calmDown(): void {
      isRough = false
      for (const [key, standing] of known) if (standing === 'working') known.set(key, 'done')
    },
    send(key: string): string {
      if (!isRough) return answer(key, false)
      // The person may not send, or too often: nothing has happened, whatever happened before.
      if (chance.isIn(0.3)) throw fail(chance.pick([401, 403, 429]))
      if (chance.isIn(0.2)) throw fail(chance.pick([undefined, 408, 500]))
      const data = answer(key, chance.isIn(0.2))
      // `answer` has returned, so the key is done and only the reply is lost or garbled. To call
      // this refused would be a lie.
      if (chance.isIn(0.2)) throw chance.pick([fail(), fail(503), new Error('unreadable')]) ?? fail()
      // The phone has sent it twice.
      if (chance.isIn(0.2)) throw IN_USE
      return data
    },
    look(key: string): Outcome<string> | null {
      // A look that fails this way proves nothing and must leave the wish open. Only the 404 below
      // means "never heard of".
      if (isRough && chance.isIn(0.3)) throw fail(chance.pick([undefined, 401, 403, 429, 500]))
      const standing = known.get(key)
      if (standing === undefined) throw fail(404)
      if (standing === 'done') return { kind: 'done', data: key }
      return standing === 'refused' ? { kind: 'refused', error: fail(422) } : { kind: 'open' }
    },
  }
}

it.each([true, false])(
  'never takes for refused what has happened, and holds nobody up (with a look: %s)',
  async (canLook) => {
    const faults: unknown[] = []
    for (const seed of seedsOr(Array.from({ length: 300 }, (_, index) => index + 1))) {
      const chance = createChance(seed)
      const server = openServer(chance)
      // Both runs use the same seeds, so the prefix keeps a key of one from meeting the other's in
      // the shared set.
      let key = `${canLook}-${seed}`
      // Before a restart an earlier try may have worked.
      if (chance.isIn(0.5)) newKey(key)
      else if (chance.isIn(0.7)) server.known.set(key, 'done')
      for (let tries = 0; tries < 8; tries += 1) {
        // The last try meets a calm server and has to settle; still being open then counts as a
        // fault.
        if (tries === 7) server.calmDown()
        const before = server.known.get(key)
        const ask = canLook ? { ask: async () => server.look(key) } : {}
        const end = await sendOnce({ key, send: async () => server.send(key), ...ask })
        const standing = server.known.get(key)
        const isLie = (end.kind === 'done') !== (standing === 'done') && end.kind !== 'open'
        // Refused lets the caller drop the key, so it is wrong while the server is still at work,
        // too.
        const isLost = end.kind === 'refused' && (standing === 'working' || standing === 'done')
        if (isLie || isLost || (tries === 7 && end.kind === 'open')) faults.push({ seed, tries, before, end, standing })
        if (end.kind !== 'open') key = newKey()
      }
    }
    expect(faults).toEqual([])
  },
)

// The look says open, so the refused rows with a look show that a first 400, 401 or 403 ends
// before looking.
it.each([
  [400, true, 'refused'],
  [401, true, 'refused'],
  [403, true, 'refused'],
  [409, true, 'open'],
  [429, true, 'open'],
  [409, false, 'refused'],
  [429, false, 'refused'],
])(
  'takes a first %i for a no, unless it may be due to the request itself (with a look: %s)',
  async (status, canLook, kind) => {
    const ask = async () => ({ kind: 'open' }) as const
    const send = () => Promise.reject(fail(status))
    expect(await sendOnce({ key: newKey(), send, ...(canLook && { ask }) })).toMatchObject({ kind })
  },
)

// Null may only mean "not yet": the lost call can still arrive, so finding nothing must not end
// it.
it('leaves a lost first try open, although the server has not heard of it yet', async () => {
  const order = { key: newKey(), send: () => Promise.reject(fail()), ask: async () => null }
  expect(await sendOnce(order)).toMatchObject({ kind: 'open' })
})

// This key never went through `newKey`, so it counts as sent before, and a 401 or 429 says nothing
// about that earlier try.
it.each([401, 429])('sends again later what is refused only for now, after a lost try: %i', async (status) => {
  const order = { key: 'noted-long-ago', send: () => Promise.reject(fail(status)), ask: async () => null }
  expect(await sendOnce(order)).toMatchObject({ kind: 'open' })
})

// The `newKey` calls run while the table is built, and `sendOnce` uses each mark up. Those two are
// first tries, yet 409 and 429 still go on to the look.
it.each([
  ['noted-long-ago', 403],
  [newKey('new'), 409],
  [newKey('also-new'), 429],
])(
  'ends one that is refused and that the server has never heard of, but says that it may be at work on it: %s, %i',
  async (key, status) => {
    const order = { key, send: () => Promise.reject(fail(status)), ask: async () => Promise.reject(fail(404)) }
    expect(await sendOnce(order)).toMatchObject({ kind: 'refused', isUnheardOf: true })
  },
)
