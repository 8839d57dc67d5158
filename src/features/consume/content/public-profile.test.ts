/*
 * Checks how fetchPublicProfile shares, keeps and repeats its requests, mostly by counting the
 * calls that reach the fake server. The tests share app and answer, and a test can replace answer
 * while a request is under way to play a change on the server. Timers are faked, so a fetch that
 * needs the server is started first and awaited after the clock has moved.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sampleEntry } from '../../../../tests/support/home-feed'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../tests/support/home-page'
import { fetchPublicProfile, invalidateProfileCache, isProfileFetchInFlight } from './public-profile'

const card = sampleEntry('a').publicContentCard
/**
 * Holds values that need tidying: blanks around the address and a tag, an empty tag and a number
 * among the tags, a negative count, and a second release whose date has no time. The first test
 * shows what becomes of them.
 */
const reply = {
  userId: 'u1',
  publicUserId: '123456789',
  displayName: '林晚',
  avatarUrl: ' HTTPS://media.tavlo.test/a.png ',
  tags: [' 悬疑 ', '', 7],
  stats: { followerCount: 3, likeCount: -1 },
  viewerRelationship: { self: false, following: true, friend: false, outgoingPending: true },
  releases: [
    { publicContentCard: card, publishedAt: '2026-03-05T08:00Z' },
    { publicContentCard: card, publishedAt: '2026-03-05' },
  ],
}

let app: FeedApp
let answer: FeedReply
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  app.signIn('ana')
  answer = { data: reply }
  app.server.answers['GET /api/v1/profiles/u1'] = () => answer
})
// The cache belongs to the module and outlasts a test. It is emptied before the app closes,
// because its keys are built from the account that is signed in at that moment.
afterEach(() => {
  invalidateProfileCache('u1')
  app.close()
  vi.useRealTimers()
})

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const asked = () => app.server.calls.length

it('asks once for everybody who shows a person within half a minute', async () => {
  const both = Promise.all([fetchPublicProfile('u1'), fetchPublicProfile('u1')])
  // The view of a stranger has a key of its own, so it costs a second request.
  const stranger = fetchPublicProfile('u1', 'anonymous-preview')
  await pass(1000)
  const [one, other] = await both
  // one === other shows that both callers got the very same result and not two equal ones.
  expect([one === other, (await stranger).ok, asked()]).toEqual([true, true, 2])
  expect(one).toMatchObject({
    data: {
      avatarUrl: 'HTTPS://media.tavlo.test/a.png',
      tags: ['悬疑'],
      followerCount: 3,
      likeCount: 0,
      releaseCount: 2,
      viewerRelationship: { following: true },
      cards: [{ publishedAt: '2026-03-05T08:00Z' }, { publishedAt: null }],
    },
  })
  // The reply came within the first second, so after 29 seconds in all the page is younger than
  // 30, and after 31 it no longer is.
  await pass(28_000)
  await fetchPublicProfile('u1')
  expect(asked()).toBe(2)
  await pass(2000)
  // Not awaited, unlike the fetch above: that one was answered from the cache, while this one
  // needs the clock to move.
  void fetchPublicProfile('u1')
  await pass(1000)
  expect(asked()).toBe(3)
})

it('reads somebody once more who changed while they were read, for all who wait', async () => {
  const loading = fetchPublicProfile('u1')
  await pass(50)
  answer = { data: { ...reply, viewerRelationship: { ...reply.viewerRelationship, friend: true } } }
  invalidateProfileCache('u1')
  // The first request is forgotten here, although its caller still waits for it.
  expect(isProfileFetchInFlight('u1')).toBe(false)
  // Starts the second request. When the first one ends, it finds this one in its place and joins
  // it, which makes two requests in all and not three.
  const later = fetchPublicProfile('u1')
  await pass(1000)
  expect(await loading).toMatchObject({ ok: true, data: { viewerRelationship: { friend: true } } })
  expect([await later, asked()]).toEqual([await loading, 2])
})

it('asks once more in the name of whoever has signed in meanwhile', async () => {
  const loading = fetchPublicProfile('u1')
  await pass(50)
  // Signing in changes the key without any invalidation, so what was read for ana is dropped and
  // read again for ben. The fetch at the end is then served from the cache and adds no request.
  app.signIn('ben')
  await pass(1000)
  expect(await loading).toMatchObject({ ok: true })
  expect([await fetchPublicProfile('u1'), asked()]).toEqual([await loading, 2])
})

// The first number has nine digits but begins with 0. In the second row one release is right, and
// the broken one beside it still fails the whole profile.
it.each<[object, string]>([
  [{ publicUserId: '012345678' }, 'profile publicUserId must be a nine-digit Tavlo号'],
  [{ releases: [{ publicContentCard: card }, {}] }, 'profile release[1] missing publicContentCard'],
])('shows nobody rather than half a person: %j', async (changes, message) => {
  answer = { data: { ...reply, ...changes } }
  const loading = fetchPublicProfile('u1')
  await pass(1000)
  expect(await loading).toMatchObject({ ok: false, kind: 'decode', message })
})
