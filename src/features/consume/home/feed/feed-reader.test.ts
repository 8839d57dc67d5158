/*
 * Checks how the reader finds fresh preview addresses and when it must not give one. The first
 * tests drive a bare reader with prepared answers; the last two run the home page against a test
 * server and follow an address from the list to the player or the cache. Time is faked throughout,
 * so lifetimes and delays pass only when a test calls `pass`.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sampleEntry, samplePreview } from '../../../../../tests/support/home-feed'
import { feedPage, openFeedApp, openHomePage } from '../../../../../tests/support/home-page'
import { decodeFeedEnvelope } from '../../content/feed-envelope'
import type { FeedContentItem } from '../../content/feed-item'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import { HomePreviewDescriptorError } from '../../playback/home/home-playback-types'
import { createFeedReader } from './feed-reader'
import type { FeedFetchResult } from './fetch-feed'
import { renewWatchDescriptor } from './renew-watch-descriptor'

const LATENCY_MS = 100

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * The async form also lets waiting promises run between timers, which the chained requests here
 * need.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const entry = (name: string, version = 1, lifetimeMs?: number): FeedContentItem =>
  sampleEntry(name, { previewPlayback: samplePreview(name, version, lifetimeMs) })
const previewOf = ({ previewPlayback }: FeedContentItem): PlaybackDescriptor => {
  if (!previewPlayback) throw new Error('the sample has no preview')
  return previewPlayback
}
/**
 * Reduces an address to its last part, such as `far-2.mp4`, which shows the work and the version.
 */
const urlOf = (descriptor: PlaybackDescriptor | null | undefined) => descriptor?.sources[0]?.url.split('/').at(-1)
const page = (...items: FeedContentItem[]): FeedFetchResult => ({ ok: true, data: decodeFeedEnvelope(feedPage(items)) })
const failure = (kind: string, status: number | null): FeedFetchResult => {
  return { ok: false, kind, status, phase: 'request', message: kind }
}
/**
 * The two reasons for a renewal: the server turned the address down, or its time had merely run
 * out. They decide whether the same address may be given again.
 */
const refused = { rejectedAddress: true, canRequest: () => true }
const ended = { ...refused, rejectedAddress: false }

/** A reader on a list whose "far" entries came with page 2. `answers` are given in their order. */
function openReader(...answers: FeedFetchResult[]) {
  // Records the cursor of each fetch, so a test can count the questions and see which page was
  // asked.
  const asked: (string | null)[] = []
  const reader = createFeedReader({
    captureScope: () => () => true,
    cursorForItem: ({ releaseId }) => (releaseId === 'far' ? '2' : null),
    async fetch(cursor) {
      asked.push(cursor)
      // When the prepared answers are used up, a fetch ends in a timeout failure.
      const answer = answers.shift() ?? failure('timeout', null)
      await new Promise((resolve) => setTimeout(resolve, LATENCY_MS))
      return answer
    },
    onUpdate: () => undefined,
  })
  reader.setScope('1:recommend')
  reader.setPresented([entry('near'), entry('far')])
  return { reader, asked }
}

it('finds a new address in the page that brought the work, for everybody with one question', async () => {
  const { reader, asked } = openReader(page(entry('far', 2)))
  const far = entry('far')
  const renewals = Promise.all([
    reader.renew(far, previewOf(far), refused),
    reader.renew(far, previewOf(far), refused),
    reader.renew(far, previewOf(far)),
  ])
  await pass(1000)
  expect((await renewals).map(urlOf)).toEqual(['far-2.mp4', 'far-2.mp4', 'far-2.mp4'])
  // Three renewals led to one fetch, and it went to page `2`, where `far` came from, not to the
  // first page.
  expect([asked, urlOf(reader.read(far))]).toEqual([['2'], 'far-2.mp4'])
})

it('takes the same address again when it had only ended, but not when it was refused', async () => {
  const near = entry('near', 1, 60_000)
  const { reader } = openReader(page(entry('near', 1)), page(entry('near', 1)))
  // One second more than the 60,000 ms lifetime, so the address has ended.
  await pass(61_000)
  const again = reader.renew(near, previewOf(near), ended)
  await pass(1000)
  expect(urlOf(await again)).toBe('near-1.mp4')
  const other = reader.renew(near, previewOf(near), refused)
  await pass(1000)
  // The second answer offers `near-1.mp4` again, the very address that was refused, so there is
  // nothing to give.
  expect(await other).toBeNull()
})

it('tells a lost network from a server that has nothing', async () => {
  const near = entry('near')
  const { reader, asked } = openReader(failure('unknown_error', 500), failure('network_error', null))
  const nothing = reader.renew(near, previewOf(near), refused)
  await pass(1000)
  expect(await nothing).toBeNull()
  // The expectation is attached before time moves on; otherwise the rejection would come while
  // nobody handles it.
  const lost = expect(reader.renew(near, previewOf(near), refused)).rejects.toThrow(HomePreviewDescriptorError)
  // Just past the reply, so that the next call follows the failure closely.
  await pass(LATENCY_MS + 1)
  await lost
  // Who only prepares doesn't ask so soon again.
  expect(await reader.renew(near, previewOf(near))).toBeNull()
  // Three renewals but two fetches: the last one was answered without asking the server.
  expect(asked).toHaveLength(2)
})

it('goes by the latest reading, and by nothing when its rows contradict each other', () => {
  const { reader } = openReader()
  const near = entry('near')
  const takeOld = reader.beginRead()
  reader.beginRead()([entry('near', 3), entry('near', 2, 3_600_000)])
  // This reading began before the other and is delivered after it, so its version 9 is ignored in
  // spite of the longer lifetime.
  takeOld([entry('near', 9, 7_200_000)])
  expect(urlOf(reader.read(near))).toBe('near-2.mp4')

  const other = { ...previewOf(near), generation: 2 }
  // Two rows of one reading give the same work different generations, so neither can be believed.
  reader.beginRead()([near, { ...near, previewPlayback: other }])
  expect(reader.read(near)).toBeNull()
  reader.setScope('2:recommend')
  // The new scope has no readings yet, and the entry's own address counts again.
  expect(urlOf(reader.read(near))).toBe('near-1.mp4')
})

it('plays on from a new address of the same page after the old one was refused', async () => {
  const app = openFeedApp()
  const readable = ['a', 'b', 'c', 'd', 'e'].map((name) => entry(name))
  app.server.pages = { '': feedPage(readable, '2'), '2': feedPage([entry('far')]) }
  const home = openHomePage()
  await pass(1000)
  // At index 0 four works lie ahead, more than the three that trigger reading on; at index 4 none
  // is left, so page `2` is fetched.
  home.feed.onActiveIndex(4)
  await pass(1000)
  home.feed.onActiveIndex(5)
  const { surface } = home.feed.playback
  surface.value?.handlers.ready()
  // The server changes its page before the player reports the error, so only a second reading of
  // page `2` can bring the new address.
  app.server.pages['2'] = feedPage([entry('far', 2)])
  surface.value?.handlers.error({ detail: { errMsg: 'http_403' } })
  await pass(1000)
  // The list of cursors shows the first page, the reading on and the renewal, in that order.
  expect([surface.value?.sourceUrl.split('/').at(-1), app.server.asked()]).toEqual(['far-2.mp4', ['', '2', '2']])
  home.close()
  app.close()
})

it('never gives a preview again that the viewer may not watch', async () => {
  const app = openFeedApp()
  app.signIn('ana')
  const granted = { ...samplePreview('near', 5, 900_000), watchGrant: { token: 'g', issuedAtMs: 1 } }
  app.server.answers['GET /api/v1/feed/near/watch-preview'] = () => ({ data: granted })
  app.server.pages = { '': feedPage(['near']) }
  const home = openHomePage()
  await pass(1000)

  // This reader has no prepared answers, so version 5 can only come from the watch-preview route.
  const { reader } = openReader()
  const near = entry('near')
  const renewal = renewWatchDescriptor(reader, near)
  await pass(1000)
  expect([urlOf((await renewal) as PlaybackDescriptor), urlOf(reader.read(near))]).toEqual(['near-5.mp4', 'near-5.mp4'])

  // Opened before the refusal and delivered after it, to show that an older reading can't bring
  // the preview back.
  const takeOld = reader.beginRead()
  app.server.answers['GET /api/v1/feed/near/watch-preview'] = () => {
    return { status: 403, error: 'watch_preview_access_denied' }
  }
  const refusal = renewWatchDescriptor(reader, near)
  await pass(1000)
  expect([await refusal, reader.read(near)]).toEqual(['access-denied', null])
  takeOld([near])
  expect(reader.read(near)).toBeNull()

  // The last list holds the preview too, so it is not shown any more.
  home.close()
  const next = openHomePage()
  await pass(1)
  // The cached first page contains the refused preview; one millisecond after opening, no title
  // from it is on screen.
  expect(next.titles()).toBe('')
  next.close()
  app.close()
})
