/*
 * Tests what becomes of the home feed when the addresses of its previews end while nobody looks. A
 * faked server hands out numbered lists under a fake clock. A typical test opens the page, lets
 * minutes pass while it is hidden, and compares the titles and the work on the screen with what
 * was there before. Guests are expected to get another list, members to stay in theirs. The tests
 * steer the page through the server's answers and through endMode, which the page reads anew by a
 * function.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sampleEntry, samplePreview } from '../../../../../tests/support/home-feed'
import {
  feedPage,
  openFeedApp,
  openHomePage,
  type FeedApp,
  type HomePage,
} from '../../../../../tests/support/home-page'
import type { PreviewEndMode } from './full-player'

const MINUTE_MS = 60_000

let app: FeedApp
let page: HomePage | undefined
let endMode: PreviewEndMode

beforeEach(() => {
  // Date.now() in the server's answers follows this clock too, so places in a list grow old as
  // pass() moves on.
  vi.useFakeTimers({ now: Date.parse('2026-12-24T12:00:00Z') })
  app = openFeedApp()
  endMode = 'advance'
  // Has to follow openFeedApp, because it writes into that app's server.
  recommendOthersEachTime()
})
afterEach(() => {
  page?.close()
  app.close()
  vi.useRealTimers()
})

/**
 * The async form lets promises settle between the timers. Without it, requests and their second
 * tries would not get through.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

/**
 * The first reading brings a1 to h1, the next one a2 to h2. As on the platform, an address works for ten minutes, and a place in a
 * list for fifteen.
 */
function recommendOthersEachTime(): void {
  const { answers, minorMode } = app.server
  // By this time the app knows when an address has ended.
  answers['GET /api/v1/minor-mode'] = () => ({ data: { ...minorMode, serverTimeMs: Date.now() } })
  let listCount = 0
  let addressCount = 0
  function offer(name: string) {
    // Counts over all works, so two previews of one work never get the same number.
    addressCount += 1
    return samplePreview(name, addressCount)
  }
  function entryOf(name: string) {
    // An answer that is already there stays. It makes its preview when it is asked, so the preview
    // has a higher number than the one in the list's entry.
    answers[`GET /api/v1/feed/${name}/watch-preview`] ??= () => ({ data: offer(name) })
    return sampleEntry(name, { previewPlayback: offer(name) })
  }
  answers['GET /api/v1/feed'] = ({ query: { cursor, feed_type: type } }) => {
    // Only a reading from the start makes a new list. A further page belongs to the list that its
    // cursor names.
    if (!cursor) listCount += 1
    // A cursor holds the list's number and its beginning: "2 5000" is list 2, begun at 5000.
    // Without a cursor the array is empty, and the defaults give the newest list and the present
    // time.
    const [list = listCount, beganAtMs = Date.now()] = cursor?.split(' ').map(Number) ?? []
    // Counted from the list's beginning, not from its last page. An absence of 11 minutes leaves
    // the cursor good, one of 16 does not.
    if (Date.now() - beganAtMs > 15 * MINUTE_MS) return { status: 400, error: 'invalid_cursor' }
    // List 2 has a2 to e2 on its first page and f2 to h2 on its second, so a title's digit tells
    // which list it came from.
    const works = Array.from(cursor ? 'fgh' : 'abcde', (letter) => entryOf(letter + list))
    const next = cursor || type === 'following' ? null : `${list} ${beganAtMs}`
    return { data: { ...feedPage(works, next), asOf: new Date(beganAtMs).toISOString() } }
  }
}

async function open(): Promise<HomePage> {
  // Passes a function rather than the value, so a test can change endMode after the page is open.
  page = openHomePage({}, { previewEndMode: () => endMode })
  await pass(2000)
  return page
}

/** The phone lies in a pocket. */
async function leaveFor(minutes: number, home: HomePage): Promise<void> {
  home.hide()
  await pass(minutes * MINUTE_MS)
  home.show()
  // Long enough for a failed request, the half second's pause after it and the second try.
  await pass(5000)
}

/** The work on the screen, and what is seen of it. */
function seen({ feed }: HomePage): string {
  const { message, playbackRequested } = feed.playback.snapshot.value
  const shown = feed.items.value[feed.activeIndex.value]?.releaseId
  // Cuts off all up to the last slash and an ending such as "-3.mp4". An address that ends in
  // "/a1-3.mp4" leaves "a1", which can be compared with the release.
  const played = feed.playback.surface.value?.sourceUrl.replace(/.*\/|-\d+\.mp4/g, '')
  if (message || played !== shown) return `${shown}: ${message ?? 'nothing'}`
  return `${shown} ${playbackRequested ? 'plays' : 'stands still'}`
}

const FIRST_LIST = 'a1 b1 c1 d1 e1'
const FAILED = 'a1: 播放地址刷新失败，请重试'

// After 11 minutes the addresses have ended but the cursor has not; after 16 both have. Card 6
// lies on the second page, as the first holds cards 0 to 4, so the stay at card 3 comes before it.
it.each([
  [11, 0],
  [16, 0],
  [16, 6],
])('plays a new list to guests who come back after %i minutes, at card %i', async (minutes, index) => {
  const home = await open()
  home.feed.onActiveIndex(3)
  await pass(1000)
  home.feed.onActiveIndex(index)
  await leaveFor(minutes, home)
  // No "1" in the titles means that no work of the first list is left. The viewer is back at an
  // "a", the first card.
  expect([home.titles(), seen(home)]).toEqual([expect.not.stringContaining('1'), expect.stringMatching(/^a\d plays/)])
})

it.each(['recommend', 'follow'] as const)('plays on for members where they were (%s)', async (tab) => {
  app.signIn('ana')
  const home = await open()
  home.feed.onTab(tab)
  await pass(1000)
  home.feed.onActiveIndex(2)
  await pass(1000)
  // Compared with itself later, since opening another tab may have raised the list's number.
  const before = [home.titles(), seen(home)]
  await leaveFor(16, home)
  expect([home.titles(), seen(home)]).toEqual(before)

  // The next one has its address by then.
  home.feed.onActiveIndex(3)
  // No time passes between the move and this check, so the address must have been renewed before
  // the card was reached.
  expect(seen(home)).toMatch(/^d\d plays/)
})

it('plays on for members where they were when one answer is lost', async () => {
  app.signIn('ana')
  const home = await open()
  const path = 'GET /api/v1/feed/a1/watch-preview'
  const { [path]: answer } = app.server.answers
  app.server.answers[path] = () => {
    // The first request puts the usual answer back before it fails, so only one answer is lost and
    // the second try succeeds.
    if (answer) app.server.answers[path] = answer
    return { status: 503, error: 'busy' }
  }
  await leaveFor(11, home)
  expect([home.titles(), seen(home)]).toEqual([FIRST_LIST, 'a1 plays'])
})

it.each(['', 'ana'])(
  'plays the first card of the list that was kept since the last time (for "%s")',
  async (viewer) => {
    if (viewer) app.signIn(viewer)
    const first = await open()
    await pass(MINUTE_MS)
    first.close()
    // With the minute before, the kept list is 12 minutes old: its addresses have ended. A
    // member's a1 gets a new one, a guest gets a later list.
    await pass(11 * MINUTE_MS)
    const home = await open()
    expect(seen(home)).toMatch(viewer ? 'a1 plays' : /^a[2-9] plays/)
  },
)

it('leaves the list alone while something lies over it, and brings a new one when that closes', async () => {
  const home = await open()
  // Any mode but 'advance' forbids the renewal to replace the list, so the card can only report
  // its failure.
  endMode = 'blocked'
  await leaveFor(16, home)
  expect([home.titles(), seen(home)]).toEqual([FIRST_LIST, FAILED])
  // Set before playback goes on, because the renewal that follows reads the mode when it considers
  // another list.
  endMode = 'advance'
  home.feed.playback.goOnAfterEnd()
  await pass(2000)
  expect(seen(home)).toMatch(/^a[2-9] plays/)
})

it('keeps the list in which somebody has begun to write, and offers the new one at its end', async () => {
  const home = await open()
  home.hide()
  await pass(16 * MINUTE_MS)
  home.show()
  // Waits until the new list has been asked for, so that the mode changes between request and
  // answer. A check made only before the request would miss it.
  await vi.waitUntil(() => home.feed.recommendationTail.value === 'loading')
  endMode = 'blocked'
  await pass(5000)
  expect([home.titles(), home.feed.recommendationTail.value]).toEqual([FIRST_LIST, 'refresh'])
})

it('brings a new list to somebody who has stopped the video, but doesn’t play it', async () => {
  const home = await open()
  home.feed.playback.togglePlayback()
  await leaveFor(16, home)
  expect(seen(home)).toMatch(/^a[2-9] stands still/)
})

it('tries again when the network returns', async () => {
  const home = await open()
  const { answers } = app.server
  const { 'GET /api/v1/feed': recommend } = answers
  answers['GET /api/v1/feed'] = () => ({ status: 503, error: 'busy' })
  await leaveFor(16, home)
  expect([home.titles(), seen(home)]).toEqual([FIRST_LIST, FAILED])
  // The good answer has to be back before the network changes, as that change sets off the new
  // try.
  if (recommend) answers['GET /api/v1/feed'] = recommend
  app.setNetwork('none')
  app.setNetwork('wifi')
  await pass(2000)
  expect(seen(home)).toMatch(/^a[2-9] plays/)
})

it('leads from no broken video to another list', async () => {
  const home = await open()
  // The address breaks while it is still within its ten minutes. The renewal loads another list
  // only for an ended one, so even a guest keeps this list.
  home.feed.playback.surface.value?.handlers.error({ detail: { errMsg: 'http_403' } })
  await pass(5000)
  expect([home.titles(), seen(home)]).toEqual([FIRST_LIST, FAILED])
})

it('shows nothing in place of a preview that may not be watched any more', async () => {
  app.signIn('ana')
  const home = await open()
  // This code makes the renewal give up at once, without a second try. Other failures would be
  // asked again.
  const refusal = { status: 403, error: 'watch_preview_access_denied' }
  app.server.answers['GET /api/v1/feed/a1/watch-preview'] = () => refusal
  await leaveFor(16, home)
  expect([home.titles(), seen(home)]).toEqual([FIRST_LIST, FAILED])
})

it('asks for the list and nothing else while its addresses are good', async () => {
  app.signIn('ana')
  const home = await open()
  for (const index of [1, 2, 3, 4]) {
    home.feed.onActiveIndex(index)
    await pass(3000)
  }
  // The whole visit stays under five minutes, so no address ends. The filter would also catch
  // requests for a single work's preview; only the two pages of the list may appear.
  await leaveFor(4, home)
  const asked = app.server.calls.filter(({ path }) => path.startsWith('/api/v1/feed'))
  expect(asked.map(({ path, query }) => [path, query.limit])).toEqual([
    ['/api/v1/feed', '5'],
    ['/api/v1/feed', '10'],
  ])
})

it('lets somebody read on who becomes known while a new list is on its way', async () => {
  const home = await open()
  home.hide()
  await pass(11 * MINUTE_MS)
  home.show()
  await vi.waitUntil(() => home.feed.recommendationTail.value === 'loading')
  // The list was asked for as a guest and is answered to a member. At 11 minutes its cursor still
  // works, which lets f1 to h1 follow below.
  app.signIn('ana')
  await pass(5000)
  expect(seen(home)).toBe('a1 plays')
  home.feed.onActiveIndex(4)
  await pass(5000)
  expect(home.titles()).toBe(`${FIRST_LIST} f1 g1 h1`)
})
