/*
 * Checks how a story's detail is loaded, stored and decoded, with a fake server whose answer each
 * test can replace between two openings. `open` runs one load on fake timers and splits the paints
 * into those that came from the store and those that followed the server's answer. Tests that open
 * a story more than once rely on the page cache surviving between the openings of one test. The
 * table tests feed broken replies to the fetcher and the decoder and compare the messages.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { storage } from '@/platform/storage'
import { sampleEntry } from '../../../../tests/support/home-feed'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../tests/support/home-page'
import { fetchNovelReleaseDetail } from './fetch-novel-release-detail'
import { loadNovelDetail, type NovelDetailSnapshot } from './load-novel-detail'
import { decodeNovelReleaseDetail } from './novel-release-detail'

const card = { ...sampleEntry('n1').publicContentCard, contentKind: 'novel' }
const novelDetail = {
  chapterCount: 12,
  wordCount: 30_000,
  viewCount: 800,
  creatorEdition: 'family',
  engagement: { wishCount: 7, viewer: { wished: true, favorited: false } },
  adaptation: { state: 'wishable', dramaReleaseId: null },
}
/**
 * The padded id shows that ids are trimmed: the card says "n1", and the two are compared only
 * after `readId` has cut the spaces.
 */
const reply = { releaseId: ' n1 ', versionId: 'v1', publicContentCard: { ...card, ownerAvatarUrl: null }, novelDetail }

let app: FeedApp
let answer: FeedReply
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  answer = { data: reply }
  // The function reads `answer` at each call, so a test changes the next reply by assigning the
  // variable.
  app.server.answers['GET /api/v1/releases/n1'] = () => answer
})
afterEach(() => {
  app.close()
  vi.useRealTimers()
})

/** Opens a story. Gives the words that were painted before the server answered, those after it, and how it ended. */
async function open() {
  const painted: NovelDetailSnapshot[] = []
  const loading = loadNovelDetail({
    releaseId: ' n1 ',
    fetchDetail: (releaseId) => fetchNovelReleaseDetail(releaseId),
    paintStatic: (snapshot) => painted.push(snapshot),
  })
  await vi.advanceTimersByTimeAsync(50)
  const early = painted.map(({ wordCount }) => wordCount)
  await vi.advanceTimersByTimeAsync(1000)
  return { early, late: painted.slice(early.length).map(({ wordCount }) => wordCount), outcome: await loading, painted }
}

it('paints a story that was read before at once, and what the server says of it then', async () => {
  const first = await open()
  // Nothing is stored at the first opening, so the only paint is the server's.
  expect([first.early, first.late, first.outcome.kind]).toEqual([[], [30_000], 'network'])
  // Whose face it is, and what this viewer wished, isn't kept.
  const stored = JSON.stringify(storage.keys().map((key) => storage.get(key)))
  expect([stored.includes('wishCount'), /ownerAvatarUrl|wished/.test(stored)]).toEqual([true, false])

  answer = { data: { ...reply, novelDetail: { ...novelDetail, wordCount: 31_000 } } }
  const second = await open()
  expect([second.early, second.late]).toEqual([[30_000], [31_000]])
  // The reply has no share count, so the summary has no `shareCount` key at all, rather than one
  // that is null.
  expect(second.painted[0]?.publicSummary).toEqual({ wishCount: 7, viewCount: 800, adaptation: novelDetail.adaptation })
})

it('keeps what it painted while the server is in trouble, and forgets a story that was taken down', async () => {
  await open()
  answer = { status: 503, error: 'busy' }
  const { early, outcome } = await open()
  // A 503 is no refusal: the stored copy is painted and is also handed back in the outcome.
  expect([early, outcome]).toMatchObject([[30_000], { kind: 'interaction_unknown', snapshot: { releaseId: 'n1' } }])

  answer = { status: 404, error: 'gone' }
  expect((await open()).outcome).toEqual({ kind: 'unavailable', snapshot: null, message: 'gone' })
  // The server still answers 404 here, so an early paint could only come from the store. An empty
  // list proves that the entry was dropped.
  expect((await open()).early).toEqual([])
})

it('keeps no story that not everybody may read', async () => {
  await open()
  // The second opening still paints the public copy first, then learns that the story is private
  // and drops the entry. The third one shows the result.
  answer = { data: { ...reply, publicContentCard: { ...card, accessPolicy: 'private' } } }
  await open()
  expect((await open()).early).toEqual([])
})

// Each row's changes are laid over the good reply. The first row changes both ids together,
// because a card that differs from its own release would already fail in the decoder with another
// message. The expected texts are only parts of the full messages.
it.each<[string, object, string]>([
  ['another story', { releaseId: 'n2', publicContentCard: { ...card, releaseId: 'n2' } }, 'releaseId does not match'],
  ['a drama', { publicContentCard: { ...card, contentKind: 'drama' } }, 'publicContentCard.contentKind must be novel'],
  [
    'half an answer',
    { novelDetail: { ...novelDetail, chapterCount: -1 } },
    'novelDetail.chapterCount must be a non-neg',
  ],
])('does not take %s for the story', async (_name, changes, message) => {
  answer = { data: { ...reply, ...changes } }
  const loading = fetchNovelReleaseDetail('n1', ' token ', { includeOwnerAvatar: true })
  await vi.advanceTimersByTimeAsync(1000)
  const failure = { ok: false, kind: 'decode', phase: 'decode', status: null }
  expect(await loading).toMatchObject({ ...failure, message: expect.stringContaining(message) as string })
  expect(app.server.calls[0]?.query).toEqual({ t: 'token', include_owner_avatar: 'true' })
})

// An absent field is undefined, which isn't the null that stands for "nobody signed in" or "no
// drama yet", so each of these must throw.
it.each<[string, object, string]>([
  ['viewer', { engagement: { wishCount: 1 } }, 'novelDetail.engagement.viewer must be an object'],
  ['drama', { adaptation: { state: 'wishable' } }, 'novelDetail.adaptation must be wishable/null or adapted/dra'],
  ['id', { adaptation: { state: 'adapted', dramaReleaseId: ' ' } }, 'novelDetail.adaptation.dramaReleaseId must be'],
])('tells a missing %s from none', (_name, changes, message) => {
  expect(() => decodeNovelReleaseDetail({ ...reply, novelDetail: { ...novelDetail, ...changes } })).toThrow(message)
})
