/*
 * Runs the search page's setup against a simulated app with a server, sign-in and navigation, on
 * fake time. The tests act through the handlers the page returns, let time pass, and then compare
 * the active tab's phase and row keys as well as the requests the server recorded. Checking both
 * shows not just what is listed but that nothing was asked for needlessly. The order of the steps
 * matters, since a tab's content depends on the loads before it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sampleEntry } from '../../../../tests/support/home-feed'
import { feedPage, openFeedApp, type FeedApp } from '../../../../tests/support/home-page'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { invalidateProfileCache } from '../content/public-profile'
import { keyOfResult } from './search-store'
import { useSearchPage } from './use-search-page'

const entryOf = (name: string, contentKind = 'drama') =>
  sampleEntry(name, { publicContentCard: { ...sampleEntry(name).publicContentCard, contentKind } })
const people = ['u1', 'u2', 'u3', 'u4'].map((userId) => ({
  userId,
  publicUserId: '123456789',
  displayName: userId,
  bio: '',
  tags: [],
  avatarUrl: null,
}))

let app: FeedApp

beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  // Pages are stored by the cursor that asks for them, with '' for the first. The trailer is there
  // to be filtered out, and 'a' comes on both pages to show that it is listed once.
  const first = feedPage([entryOf('a'), entryOf('trailer', 'promo_video'), entryOf('n', 'novel')], '2')
  app.server.pages = { '': first, '2': feedPage([entryOf('a'), entryOf('b')]) }
  app.server.answers['GET /api/v1/profiles/search'] = () => ({ data: { ...feedPage([]), items: people } })
})
// Cached profiles outlive a page, so they are dropped here; one left over would keep a later test
// from seeing its prefetch request.
afterEach(() => {
  closePageSetups()
  for (const { userId } of people) invalidateProfileCache(userId)
  app.close()
  vi.useRealTimers()
})

/**
 * The async variant also lets promises settle between timers, which the chained requests need.
 */
const pass = (ms = 1000) => vi.advanceTimersByTimeAsync(ms)

function openSearch(options: Record<string, string> = {}) {
  const { result: search } = openPageSetup(useSearchPage, options)
  const { activeStore } = search
  // Phase first, then the keys of the rows, so one comparison covers both.
  return { ...search, found: () => [activeStore.value.phase, ...activeStore.value.items.map(keyOfResult)] }
}
const queries = () => app.server.calls.map(({ query }) => query)

it('asks for each list once, and only when somebody looks at it', async () => {
  const search = openSearch({ q: 'old', tag: '悬疑' })
  await pass()
  expect(search.found()).toEqual(['ready', 'a', 'n'])
  search.onTab('novel')
  await pass()
  search.onTab('story')
  search.onLoadMore()
  // The second call meets a tab that is loading more and does nothing, which is why just one
  // request with cursor '2' is expected. The tag has won over q, and going back to the first tab
  // has sent nothing.
  search.onLoadMore()
  await pass()
  expect([search.found(), search.activeStore.value.nextCursor]).toEqual([['ready', 'a', 'n', 'b'], null])
  expect(queries()).toEqual([
    { tag: '悬疑', limit: '20' },
    { tag: '悬疑', limit: '20', content_kind: 'novel' },
    { tag: '悬疑', limit: '20', cursor: '2' },
  ])
})

it('says that nothing was found only when there is no further page', async () => {
  // Twelve pages of trailers, '0' to '11', each naming the next, between an empty first page and
  // an empty last one, '12'. The first load gives up after ten requests, '' and '0' to '8', and
  // stays ready because a cursor is left. Loading more takes '9' to '12', which makes 14, and only
  // then is the list empty.
  const trailers = Array.from({ length: 12 }, (_, at) => feedPage([entryOf(`t${at}`, 'promo_video')], `${at + 1}`))
  app.server.pages = { ...Object.fromEntries(trailers.entries()), '': feedPage([], '0'), '12': feedPage([]) }
  const search = openSearch({ q: '雨' })
  await pass()
  expect([search.found(), queries().length]).toEqual([['ready'], 10])
  search.onLoadMore()
  await pass()
  expect([search.found(), queries().length]).toEqual([['empty'], 14])
})

it('drops what was found for another text, and keeps the text as it was typed', async () => {
  const search = openSearch({ q: '雨' })
  await pass(50)
  // Typing clears the results and sends nothing; the count of one is from opening the page. The
  // request drops the outer blanks, while typed keeps them for the field.
  search.onInput('雨 夜 ')
  await pass()
  expect([search.found(), search.snapshot.value.term]).toEqual([
    ['idle'],
    { query: '雨 夜', tag: null, typed: '雨 夜 ' },
  ])
  expect(queries()).toHaveLength(1)
  search.onSearch()
  await pass()
  expect(queries()[1]).toEqual({ query: '雨 夜', limit: '20' })
})

it('tries the next page again after it failed, not the first', async () => {
  const search = openSearch({ q: '雨' })
  await pass()
  const next = app.server.pages['2']
  // The failure leaves rows and cursor in place, so the retry repeats cursor '2' instead of
  // starting over.
  app.server.pages['2'] = { status: 500, error: 'busy' }
  search.onLoadMore()
  await pass()
  expect(search.found()).toEqual(['error', 'a', 'n'])
  if (next) app.server.pages['2'] = next
  search.onRetry()
  await pass()
  expect([search.found(), queries().map(({ cursor }) => cursor)]).toEqual([
    ['ready', 'a', 'n', 'b'],
    [undefined, '2', '2'],
  ])
})

it('begins anew when the server has forgotten how far the search was', async () => {
  const search = openSearch({ q: '雨' })
  await pass()
  // The refused cursor makes the reading restart at the first page and go on through '3'. 'n'
  // disappears because the new pages don't hold it.
  app.server.pages = {
    '': feedPage([entryOf('new'), entryOf('a')], '3'),
    '2': { status: 400, error: 'invalid_cursor' },
    '3': feedPage([entryOf('b')]),
  }
  search.onLoadMore()
  await pass()
  expect(search.found()).toEqual(['ready', 'new', 'a', 'b'])
})

it('tells results that can not be read from no results', async () => {
  // The entry's own id no longer agrees with its card, so it can't be read. A page on which that
  // is true of everything found counts as an error, not as empty.
  app.server.pages[''] = feedPage([{ ...entryOf('a'), releaseId: 'other' }])
  const search = openSearch({ q: '雨' })
  await pass()
  expect(search.found()).toEqual(['error'])
  app.server.pages[''] = feedPage([entryOf('trailer', 'promo_video')], '2')
  search.onRetry()
  await pass()
  // There is something on the next page.
  expect(search.found()).toEqual(['ready', 'a', 'b'])
})

it('searches as far once more for a guest who becomes known, while they look on', async () => {
  const search = openSearch({ q: '雨' })
  await pass()
  search.onLoadMore()
  await pass()
  app.server.calls.length = 0
  app.server.pages = { '': feedPage([entryOf('a'), entryOf('n', 'novel')], '2'), '2': feedPage([entryOf('c')]) }
  app.signIn('ana')
  await pass(150)
  // Caught in the middle of the reload: the old rows, 'b' included, are still shown. Both pages
  // are then read again, since the list had reached into the second.
  expect(search.found()).toEqual(['loading', 'a', 'n', 'b'])
  await pass()
  expect([search.found(), queries().map(({ cursor }) => cursor)]).toEqual([
    ['ready', 'a', 'n', 'c'],
    [undefined, '2'],
  ])
})

it('searches anew once somebody has left, and has the first people ready', async () => {
  app.signIn('ana')
  const search = openSearch({ q: '林' })
  search.onTab('user')
  await pass()
  app.server.calls.length = 0
  app.signIn('ben')
  // Checked before time passes: changing from one user to another empties the tab at once. The
  // search then repeats by itself, and three of the four people found have their profiles fetched.
  expect(search.found()).toEqual(['idle'])
  await pass()
  expect(search.found()).toEqual(['ready', 'u1', 'u2', 'u3', 'u4'])
  const paths = app.server.calls.map(({ path }) => path.replace('/api/v1/', ''))
  expect(paths).toEqual(['profiles/search', 'profiles/u1', 'profiles/u2', 'profiles/u3'])
})

it('searches for nothing that somebody is only typing', async () => {
  const search = openSearch()
  search.onInput('雨')
  // The tab is idle, so a sign-in has no search to repeat, although a text is present.
  app.signIn('ana')
  await pass()
  expect([search.found(), queries()]).toEqual([['idle'], []])
})

it('leads to the works and people that it found, and back to the home tab when nothing is below', async () => {
  const search = openSearch({ q: '林' })
  await pass()
  search.activeStore.value.items.forEach(search.open)
  search.onTab('user')
  await pass()
  search.activeStore.value.items.slice(0, 1).forEach(search.open)
  expect(app.opened).toEqual([
    '/pages/consume/drama-detail?releaseId=a',
    '/pages/consume/novel-detail?releaseId=n',
    '/pages/consume/user-profile?userId=u1',
  ])
  // Going back is made to fail, which forces the second way out. The slice skips the three pages
  // opened above.
  app.navigation.outcome = { ok: false, reason: 'failed' }
  search.back()
  await pass()
  expect(app.opened.slice(3)).toEqual(['back', '/pages/consume/home'])
})
