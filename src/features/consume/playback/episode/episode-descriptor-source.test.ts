/*
 * Checks when prepared answers are handed over, refused or fetched anew, against an in-memory
 * server and session. Every test opens its own source, and asked records the requests in order, so
 * the assertions read as a log of what reached the server. Fake timers let the limits be tested to
 * the millisecond.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sampleEpisode } from '../../../../../tests/support/episode-playback'
import { contentFailure, type ContentResult } from '../../content/content-failure'
import type { ReleaseConsumption } from '../../content/release-consumption'
import { createEpisodeDescriptorSource } from './episode-descriptor-source'

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-12-01T08:00:00Z') }))
afterEach(() => void vi.useRealTimers())

const access = { ok: true, data: { likeCount: 7 } as ReleaseConsumption } as const

/** A server that counts its answers, and a viewer whose token can change. */
function openSource() {
  const asked: string[] = []
  // Tests change these fields after the source is built; the callbacks read them at each call, so
  // a change reaches the next request.
  const world = { token: 'first', lifetimeMs: 60_000, name: '', access: access as ContentResult<ReleaseConsumption> }
  const source = createEpisodeDescriptorSource({
    sessionKey: () => world.token,
    async fetchAccess(releaseId) {
      asked.push(releaseId)
      return world.access
    },
    async fetchDescriptor(_releaseId, episodeId, previousExpiry) {
      // Characters 14 to 18 of an ISO time are minutes and seconds: an expiry of
      // 2026-12-01T08:01:00.000Z is logged as e2 after 01:00.
      asked.push(previousExpiry ? `${episodeId} after ${previousExpiry.slice(14, 19)}` : episodeId)
      if (episodeId === 'broken') throw new Error('offline')
      return { ok: true, data: sampleEpisode({ name: world.name || episodeId, lifetimeMs: world.lifetimeMs }) }
    },
  })
  const take = async (episodeId: string) => {
    const taken = source.take('drama', episodeId)
    return taken && Promise.all([taken.access, taken.descriptor])
  }
  return { source, asked, world, take }
}

it('hands over what was prepared, and asks only once for it', async () => {
  const { source, asked, take } = openSource()
  const prepared = source.prepare('drama', 'e2')
  // 14 seconds stay below the 15 that a prepared episode holds, so the next prepare gives back the
  // same object.
  vi.advanceTimersByTime(14_000)
  expect(source.prepare('drama', 'e2')).toBe(prepared)
  const [, descriptor] = (await take('e2')) ?? []
  expect(descriptor).toBe(await prepared.descriptor)
  expect(asked).toEqual(['drama', 'e2'])
  expect(await take('e2')).toBeUndefined()
})

// Each case ends the prepared episode in another way; the first sits exactly on the limit, as the
// clock has to be below validUntilMs.
it.each<[string, (opened: ReturnType<typeof openSource>) => void]>([
  ['15 seconds', () => vi.advanceTimersByTime(15_000)],
  ['a new access token', ({ world }) => void (world.token = 'second')],
  ['another episode was opened', ({ source }) => void source.take('drama', 'e1')],
  ['it was given up', ({ source }) => source.discard(source.prepare('drama', 'e2'))],
  ['its episode was forgotten', ({ source }) => source.forgetEpisode('drama', 'e2')],
])('hands over nothing after %s', async (_name, happen) => {
  const opened = openSource()
  opened.source.prepare('drama', 'e2')
  happen(opened)
  expect(await opened.take('e2')).toBeUndefined()
})

// The third column is what is asked after the first two requests, drama and e2. Only the half that
// can't be used is fetched again: 1.5 seconds are below the margin of 2, and an answer for e9
// doesn't match e2.
it.each<[string, (opened: ReturnType<typeof openSource>) => void, string[]]>([
  ['an address that ends in 1.5 seconds', ({ world }) => void (world.lifetimeMs = 1500), ['e2']],
  ['the address of another episode', ({ world }) => void (world.name = 'e9'), ['e2']],
  ['a refusal', ({ world }) => void (world.access = contentFailure('network', 'lost')), ['drama']],
])('asks again in place of %s', async (_name, prepareFor, askedAgain) => {
  const { asked, ...opened } = openSource()
  prepareFor({ asked, ...opened })
  opened.source.prepare('drama', 'e2')
  await opened.take('e2')
  expect(asked.slice(2)).toEqual(askedAgain)
})

it('asks again when the session changed while the answer was on its way', async () => {
  const { source, asked, world } = openSource()
  source.prepare('drama', 'e2')
  const taken = source.take('drama', 'e2')
  // The handover was granted under the first token; both halves compare the session again after
  // their answer has arrived, and so both are refetched.
  world.token = 'second'
  await Promise.all([taken?.access, taken?.descriptor])
  expect(asked).toEqual(['drama', 'e2', 'drama', 'e2'])
})

it('uses an answer that somebody has, as long as it holds', async () => {
  const { source, asked } = openSource()
  source.prepare('drama', 'e2', { result: access, isCurrent: () => true })
  source.prepare('drama', 'e3', { result: access, isCurrent: () => false })
  expect(asked).toEqual(['e2', 'drama', 'e3'])
})

it('tells the server what was watched when somebody swipes back within six seconds', async () => {
  const { source, asked, world } = openSource()
  const leave = (episodeId: string, lifetimeMs = 60_000): void =>
    source.rememberDeparture('drama', sampleEpisode({ name: episodeId, lifetimeMs }))
  const askFor = async (...episodeIds: string[]) => {
    for (const episodeId of episodeIds) await source.fetchDescriptor('drama', episodeId)
    return asked.splice(0)
  }
  ;['e2', 'e1', 'e2', 'e3'].forEach((episodeId) => leave(episodeId))
  // One second of life is too little to count as a departure, as the plain e4 below shows. The
  // plain e1 shows that it was pushed out, while e2, left again after it, is kept.
  leave('e4', 1000)
  expect(await askFor('e1', 'e2', 'e3', 'e4')).toEqual(['e1', 'e2 after 01:00', 'e3 after 01:00', 'e4'])

  leave('e5', 5000)
  // An address with 5 seconds left counts for 3, with the 2 seconds of margin taken off.
  expect(source.prepare('drama', 'e5').validUntilMs).toBe(Date.now() + 3000)
  asked.splice(0)
  vi.advanceTimersByTime(2999)
  expect(await askFor('e5', 'e3')).toEqual(['e5 after 00:05', 'e3 after 01:00'])
  // Asking for another release also ends the departures of this one: the first e3 below is
  // other-drama's, the second is drama's, now without an expiry.
  await source.fetchDescriptor('other-drama', 'e3')
  expect(await askFor('e3')).toEqual(['e3', 'e3'])

  leave('e3')
  world.token = 'second'
  expect(await askFor('e3')).toEqual(['e3'])
})

it('prepares anew, with the old expiry, what was just left, and forgets it when departures no longer count', async () => {
  const { source, asked, take } = openSource()
  source.rememberDeparture('drama', sampleEpisode({ name: 'e1' }))
  source.prepare('drama', 'e1')
  await take('e1')
  // The first pair comes from prepare, the second from take, which fetches both again while the
  // departure counts.
  expect(asked).toEqual(['drama', 'e1 after 10:00', 'drama', 'e1 after 10:00'])
  source.prepare('drama', 'e1')
  source.clearDepartures()
  expect(await take('e1')).toBeUndefined()
})

it('tells a broken connection as an answer', async () => {
  const { source } = openSource()
  expect(await source.fetchDescriptor('drama', 'broken')).toEqual({
    ok: false,
    kind: 'network',
    message: '播放信息准备失败',
    status: null,
  })
})
