/*
 * Follows the lists of the home feed through loading: the cached first page, the pages after it,
 * their failures, and the change between the two feeds. The simulated server maps each place in
 * the list to a page, so a test can alter one page and see how the feed copes. Titles show what
 * the viewer has, the tail shows what is offered at the end, and the recorded requests show what
 * was asked for. Time moves only through pass(), so the state before an answer can be checked too.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { friendPages } from '@/features/share/friends/friend-pages'
import { sampleAd, sampleEntry } from '../../../../../tests/support/home-feed'
import {
  feedPage,
  openFeedApp,
  openHomePage,
  type FeedApp,
  type FeedReply,
  type HomePage,
} from '../../../../../tests/support/home-page'
import { invalidateFeedAfterBlacklistChange } from './feed-invalidation'
import { getHomeFeedStore } from './home-feed-store'

let app: FeedApp
const pages: HomePage[] = []

beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  app.server.pages = { '': feedPage(['a', 'b', 'c', 'd', 'e'], '2'), '2': feedPage(['f', 'g', 'h'], null) }
})
afterEach(() => {
  for (const page of pages.splice(0)) page.close()
  app.close()
  vi.useRealTimers()
})

function open(...setup: Parameters<typeof openHomePage>): HomePage {
  const page = openHomePage(...setup)
  pages.push(page)
  return page
}
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
/**
 * The state of the whole feed, then that of its end: a tail of 'error' or 'refresh' can go with a
 * feed that is 'ready'.
 */
const stateOf = ({ feed }: HomePage) => [feed.mode.value, feed.recommendationTail.value]

it('shows the last first page at once, and leaves it where it is when the server answers', async () => {
  const first = open()
  await pass(1000)
  first.close()

  // The new first page differs in content and in its next place, so it would be noticed if it
  // replaced the cached list.
  app.server.pages[''] = feedPage(['x', 'b', 'a'], 'other')
  const page = open()
  await pass(1)
  expect(page.titles()).toBe('a b c d e')
  page.feed.onActiveIndex(1)
  await pass(1000)
  // The list went on from its own place '2', and x, which had arrived meanwhile, is not in it.
  expect([page.titles(), page.feed.activeIndex.value]).toEqual(['a b c d e f g h', 1])
  page.close()

  const next = open()
  // The answer that the previous page left aside was kept, and is now the cached list.
  await pass(1)
  expect(next.titles()).toBe('x b a')
})

it('reads on when three works are left, keeps what it has already, and goes round at the end', async () => {
  // The repeated e must not appear twice, so this page adds two works and not three.
  app.server.pages['2'] = feedPage(['e', 'f', 'g'], '3')
  app.server.pages['3'] = feedPage(['h'])
  const page = open()
  await pass(1000)
  expect([page.titles(), page.feed.isCircular()]).toEqual(['a b c d e', false])
  // At index 1 of five, three works are left: c, d and e. That is enough to ask for more.
  page.feed.onActiveIndex(1)
  await pass(1000)
  expect(page.titles()).toBe('a b c d e f g')
  page.feed.onActiveIndex(5)
  await pass(1000)
  expect([page.titles(), page.feed.isCircular(), ...stateOf(page)]).toEqual(['a b c d e f g h', true, 'ready', 'idle'])
  // The first page asks for five works, the later ones for ten.
  expect(app.server.calls.map(({ query }) => query.limit)).toEqual(['5', '10', '10'])
})

// The last column is the expected tail. The first three rows make the place itself useless, so
// only a new list helps; in the others the same place may still work.
it.each<[string, ReturnType<typeof feedPage> | FeedReply, string]>([
  ['belongs to another listing', { ...feedPage(['f']), asOf: '2026-11-02T09:00:00Z' }, 'refresh'],
  ['leads back to where it came from', feedPage(['f'], '2'), 'refresh'],
  ['is not known any more', { status: 400, error: 'invalid_cursor' }, 'refresh'],
  ['fails', { status: 500, error: 'busy' }, 'error'],
  ['can not be read', feedPage([{ ...sampleEntry('f'), releaseId: 'other' }]), 'error'],
])('offers a way on when the next page %s', async (_name, next, tail) => {
  app.server.pages['2'] = next
  const page = open()
  await pass(1000)
  page.feed.onActiveIndex(2)
  await pass(1000)
  expect([page.titles(), ...stateOf(page)]).toEqual(['a b c d e', 'ready', tail])

  // Nothing happens by itself: neither swiping nor coming back asks again.
  page.feed.onActiveIndex(3)
  page.hide()
  page.show()
  await pass(1000)
  // The failed place was asked for once, although the viewer moved on and the page was hidden and
  // shown.
  expect(app.server.asked()).toEqual(['', '2'])

  // A dead place leads to a new list, which begins where the viewer is; a failed one is tried again.
  app.server.pages = { '': feedPage(['d', 'x', 'y', 'z', 'u'], '2'), '2': feedPage(['f']) }
  // One call serves both tails: 'refresh' fetches a new first page, 'error' asks for place '2'
  // again and gets f. The viewer stands at index 3, on d, which is where the new list begins.
  page.feed.retryRecommendations()
  await pass(1000)
  expect(page.titles()).toBe(tail === 'refresh' ? 'd x y z u' : 'a b c d e f')
  expect(stateOf(page)).toEqual(['ready', 'idle'])
})

it('offers a new list when the recommendations repeat under ever new places', async () => {
  // Each place leads to the next, so the feed can't notice a loop from the places. The
  // advertisements have ever new ids, and still must not count as new works.
  for (let place = 2; place < 100; place += 1) {
    const advertisement = { ...sampleAd, feedItemId: `ad-${place}` }
    app.server.pages[place] = feedPage(['a', advertisement, place === 5 ? 'new' : 'b'], String(place + 1))
  }
  const page = open()
  await pass(1000)
  page.feed.onActiveIndex(2)
  // The viewer swipes just once; the requests of this minute follow by themselves.
  await pass(60_000)
  expect(stateOf(page)).toEqual(['ready', 'refresh'])
  // Ten in a row without a new work, and the one that had it.
  expect(app.server.asked().at(-1)).toBe('15')
})

it.each([false, true])('keeps a list that can’t be replaced, and tries again (minor mode: %s)', async (isMinor) => {
  app.signIn('ana')
  Object.assign(app.server.minorMode, { enabled: isMinor, remainingMs: 600_000 })
  app.server.pages['2'] = { status: 400, error: 'invalid_cursor' }
  const page = open()
  await pass(1000)
  page.feed.onActiveIndex(2)
  await pass(1000)
  app.server.isReachable = false
  page.feed.retryRecommendations()
  // The old list is still there while the new one is fetched; only the tail tells of it.
  expect(page.feed.recommendationTail.value).toBe('loading')
  await pass(5000)
  // After the failure the list, the place at index 2 and the offer of a new list are as before, so
  // the viewer can ask again.
  expect([page.titles(), ...stateOf(page), page.feed.activeIndex.value]).toEqual(['a b c d e', 'ready', 'refresh', 2])

  app.server.isReachable = true
  app.server.pages[''] = feedPage(['c', 'x'])
  page.feed.retryRecommendations()
  await pass(1000)
  expect([page.titles(), ...stateOf(page)]).toEqual(['c x', 'ready', 'idle'])
})

// The number is how many requests are made before the feed gives up. A missing connection or a 503
// may pass, so the feed tries a second time; a refusal or a malformed answer would only repeat.
it.each<[string, FeedReply | 'offline', number]>([
  ['no connection', 'offline', 2],
  ['a broken server', { status: 503, error: 'busy' }, 2],
  ['a refusal', { status: 403, error: 'forbidden' }, 1],
  ['nonsense', { data: { items: 'many' } }, 1],
])('says so when %s keeps the feed away, and shows nothing in its place', async (_name, reply, tries) => {
  const healthy = app.server.pages['']
  if (reply === 'offline') app.server.isReachable = false
  else app.server.pages[''] = reply
  const onFeedRequestFailure = vi.fn()
  const page = open({}, { onFeedRequestFailure })
  await pass(20_000)
  expect([page.feed.mode.value, page.titles()]).toEqual(['error', ''])
  // The shared store is checked as well as the page, so that no cards linger where other code
  // could read them.
  expect(getHomeFeedStore().getSnapshot().cards).toEqual([])
  expect(app.server.asked()).toHaveLength(tries)
  // Every failed attempt is reported, also the first of two.
  expect(onFeedRequestFailure).toHaveBeenCalledTimes(tries)

  app.server.isReachable = true
  if (healthy) app.server.pages[''] = healthy
  page.feed.retryFeed()
  expect(page.feed.mode.value).toBe('loading')
  await pass(1000)
  expect(page.titles()).toBe('a b c d e')
})

// A page whose entries can't be read gives 'degraded', and one without entries gives 'empty'. Only
// the second means that there is nothing to show.
it('tells an unreadable page from an empty one', async () => {
  app.server.pages[''] = feedPage([{ ...sampleEntry('a'), releaseId: 'other' }])
  const page = open()
  await pass(1000)
  expect(page.feed.mode.value).toBe('degraded')
  app.server.pages[''] = feedPage([])
  page.feed.retryFeed()
  await pass(1000)
  expect(page.feed.mode.value).toBe('empty')
})

it('shows samples without asking for anything', async () => {
  const page = open({ visualSeed: '1' })
  await pass(1000)
  // calls holds requests of any kind, so an empty list rules out more than just those for the
  // feed.
  expect([page.feed.mode.value, page.feed.items.value.length, app.server.calls]).toEqual(['ready', 3, []])
})

it('asks to sign in for the follow feed, and goes back to the recommendations when the session is refused', async () => {
  const page = open()
  await pass(1000)
  page.feed.onTab('follow')
  // A guest stays on the recommendations, and no request is sent for the follow feed.
  expect([page.feed.loginAction.value, page.feed.feedTab.value]).toEqual(['查看关注', 'recommend'])
  expect(app.server.asked()).toHaveLength(1)
  page.feed.dismissLogin()

  page.hide()
  app.signIn('ana')
  page.show()
  await pass(1000)
  // Here the viewer counts as signed in, and the refusal comes from the server. The feed falls
  // back and asks to sign in again.
  app.server.follows = { status: 401, error: 'unauthorized' }
  page.feed.onTab('follow')
  await pass(1000)
  expect([page.feed.feedTab.value, page.titles()]).toEqual(['recommend', 'a b c d e'])
  expect(page.feed.loginAction.value).toBe('查看关注')
})

it('keeps both feeds apart, and the place of whoever only glances at the other', async () => {
  app.signIn('ana')
  app.server.follows = feedPage(['friend'])
  const page = open()
  await pass(1000)
  page.feed.onActiveIndex(2)
  // No time passes between the two changes of tab. The next page asked for at index 2 still has to
  // arrive, and the place must not move.
  page.feed.onTab('follow')
  page.feed.onTab('recommend')
  await pass(1000)
  expect([page.titles(), page.feed.activeIndex.value]).toEqual(['a b c d e f g h', 2])

  // The next page of one feed is still on its way when the other opens.
  page.close()
  const next = open()
  await pass(150)
  next.feed.onActiveIndex(2)
  next.feed.onTab('follow')
  await pass(1000)
  // The late page belongs to the other feed: it may neither add works here nor leave the tail at
  // 'loading'.
  expect([next.titles(), next.feed.recommendationTail.value]).toEqual(['friend', 'idle'])
})

it('forgets everything that was loaded before somebody was blocked, the lists of friends too', async () => {
  const friends = { query: '', page: 1 }
  // Puts a page of friends into the cache, so that finding nothing afterwards proves that it was
  // emptied.
  await friendPages.load('ana', friends, async () => ({ items: [], page: 1, hasMore: false }))
  const page = open()
  await pass(1000)
  app.server.pages[''] = feedPage(['b', 'c'])
  await invalidateFeedAfterBlacklistChange()
  // The list is gone as soon as the call returns, before the server has answered with a new one.
  expect([page.titles(), friendPages.find('ana', friends)]).toEqual(['', undefined])
  await pass(1000)
  expect(page.titles()).toBe('b c')

  page.hide()
  app.server.pages[''] = feedPage(['c'])
  await invalidateFeedAfterBlacklistChange()
  await pass(1000)
  // One request was the first load and one the reload above. The hidden page has made none for the
  // second block.
  expect(app.server.asked()).toHaveLength(2)
  page.show()
  // The reload that was put off begins with show() itself, so the old list doesn't flash up first.
  expect(page.feed.mode.value).toBe('loading')
  await pass(1000)
  expect(page.titles()).toBe('c')
})
