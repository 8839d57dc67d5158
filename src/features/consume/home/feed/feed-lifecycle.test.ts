/*
 * Plays a home page against a simulated server and a fake clock, and changes the world around it:
 * the start of the app, the network, the session, follows and minor mode. The tests change the
 * server or the app, let time pass, and then compare the titles shown, the playing surface and the
 * list of requests. The app is opened anew before each test, and the opened pages are collected so
 * that they can be closed after it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { minorModeBlock } from '@/features/minor-mode/minor-mode-state'
import { refreshMinorModeStatus } from '@/features/minor-mode/minor-mode-status'
import { sampleEntry } from '../../../../../tests/support/home-feed'
import {
  feedPage,
  openFeedApp,
  openHomePage,
  type FeedApp,
  type HomePage,
} from '../../../../../tests/support/home-page'
import { getStartupGate } from '../startup-gate'
import { invalidateFollowFeed } from './feed-invalidation'
import { prefetchStartupFeed } from './home-feed-page'
import { setHomeTabIntent } from './home-tab-intent'

let app: FeedApp
const pages: HomePage[] = []

beforeEach(() => {
  // The clock is replaced before the app opens, so that timers set while opening obey pass() as
  // well.
  vi.useFakeTimers()
  app = openFeedApp()
  app.server.pages = { '': feedPage(['a', 'b', 'c', 'd', 'e'], '2'), '2': feedPage(['f', 'g', 'h'], null) }
  app.server.follows = feedPage(['friend'])
})
afterEach(() => {
  // splice(0) empties the shared array while handing out its pages, so pages[0] is the next test's
  // own first page.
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

/** The app still starts, until the result is called. */
function holdStart(): () => void {
  // The executor of a promise runs at once, so finish is already the real resolver when this
  // function returns. The result lets isPending() say false before it resolves, because whoever
  // wakes up may ask the gate again.
  const gate = getStartupGate()
  let finish = (): void => undefined
  const isPending = vi.spyOn(gate, 'isPending').mockReturnValue(true)
  vi.spyOn(gate, 'whenFinished').mockReturnValue(new Promise((resolve) => (finish = resolve)))
  return () => {
    isPending.mockReturnValue(false)
    finish()
  }
}

it('waits for the start of the app, and then shows a signed-in viewer the last list at once', async () => {
  app.signIn('ana')
  open()
  await pass(1000)
  pages[0]?.close()
  app.restart()

  // The gate must be held before the page opens, since the page reads isPending() while it loads.
  const finishStart = holdStart()
  const page = open()
  app.signIn('ana')
  void refreshMinorModeStatus()
  await pass(5000)
  // The single request is the one of the first visit: during five seconds of waiting the second
  // page adds none.
  expect([page.feed.startupReady.value, app.server.asked()]).toEqual([false, ['']])
  finishStart()
  await pass(1)
  expect([page.feed.startupReady.value, page.titles()]).toEqual([true, 'a b c d e'])
})

const good = feedPage(['a', 'b', 'c', 'd', 'e'], '2')
/**
 * One entry with a changed releaseId is enough for the page to count as unreadable.
 */
const unreadable = feedPage([{ ...sampleEntry('a'), releaseId: 'other' }])

// The last column counts all requests: 1 means the page took over the one made for the start, 2
// means it had to ask for itself.
it.each<[string, typeof good, (() => unknown) | undefined, number]>([
  ['takes the page that was asked for during the start', good, undefined, 1],
  ['asks again when that page is half a minute old', good, () => pass(30_000), 2],
  ['asks again when somebody signed in since', good, () => app.signIn('ana'), 2],
  ['asks again when that page can not be read', unreadable, undefined, 2],
])('%s', async (_name, first, meanwhile, requests) => {
  // The running request is already counted in asked(), so the first one gets the row's own page
  // and later ones get the good page. That is why the unreadable row ends with the same titles.
  app.server.answers['GET /api/v1/feed'] = () => ({ data: app.server.asked().length > 1 ? good : first })
  prefetchStartupFeed()
  await meanwhile?.()
  const page = open()
  await pass(1000)
  expect([page.titles(), app.server.asked().length]).toEqual(['a b c d e', requests])
})

it('does not ask a second time for the start when the page was quicker', async () => {
  app.server.answers['GET /api/v1/feed'] = () => {
    // The prefetch begins while the page's own request is being answered, so the start is the
    // slower of the two.
    if (app.server.asked().length === 1) prefetchStartupFeed()
    return { data: good }
  }
  const page = open()
  await pass(1000)
  expect([page.titles(), app.server.asked().length]).toEqual(['a b c d e', 1])
})

it('tries once more when the network is back, and not again', async () => {
  app.setNetwork('none')
  const page = open()
  await pass(5000)
  expect([page.feed.mode.value, app.server.asked()]).toEqual(['error', ['']])
  app.setNetwork('wifi')
  // The network returns but the server doesn't, so the one retry is used up on a failure. The
  // change to 4g afterwards must not cause a third request.
  app.server.isReachable = false
  await pass(5000)
  app.setNetwork('4g')
  await pass(5000)
  expect([page.feed.mode.value, app.server.asked()]).toEqual(['error', ['', '']])
})

it('keeps a retry for the network when it goes away in between, also behind another page', async () => {
  app.server.pages[''] = { status: 503, error: 'busy' }
  const page = open()
  // After 300 ms the first attempt has failed and its retry is still to come.
  await pass(300)
  page.hide()
  app.setNetwork('none')
  await pass(5000)
  app.server.pages[''] = feedPage(['a'])
  app.setNetwork('wifi')
  // The network is back, but a hidden page asks for nothing; the retry waits for show().
  expect(app.server.asked()).toHaveLength(1)
  page.show()
  await pass(1000)
  expect(page.titles()).toBe('a')
})

it('shows works of somebody who has just been followed', async () => {
  app.signIn('ana')
  app.server.follows = feedPage([])
  const page = open({ feed: 'following' })
  await pass(1000)
  expect(page.feed.mode.value).toBe('empty')
  page.hide()
  app.server.follows = feedPage(['friend'])
  // The feed is empty and on the follow tab, so this call also leaves an intent for it. Without
  // that intent show() would find the same session and no forced reload, and would keep the empty
  // list.
  await invalidateFollowFeed()
  page.show()
  await pass(1000)
  expect(page.titles()).toBe('friend')

  // On this tab the invalidation leaves no intent and just drops the kept page, so the new work
  // has to come with the change of tab.
  page.feed.onTab('recommend')
  await pass(1000)
  app.server.follows = feedPage(['another', 'friend'])
  await invalidateFollowFeed()
  page.feed.onTab('follow')
  await pass(1000)
  expect(page.titles()).toBe('another friend')
})

it('comes back to the follow feed after a session that ended by itself', async () => {
  app.signIn('ana')
  const page = open({ feed: 'following' })
  await pass(1000)
  expect(page.titles()).toBe('friend')
  app.restart()
  // The session has to expire while the page is still visible, because forget() leaves the intent
  // for the follow feed only then.
  getAccountState().expire()
  page.hide()
  expect(page.titles()).toBe('')

  app.signIn('ben')
  page.show()
  await pass(1000)
  expect([page.feed.feedTab.value, page.titles()]).toEqual(['follow', 'friend'])

  // Another page may want the recommendations.
  page.hide()
  setHomeTabIntent('follow')
  // The later intent replaces the earlier one. It is withdrawn only after the page has acted on
  // it.
  const withdraw = setHomeTabIntent('recommend')
  page.show()
  await pass(1000)
  withdraw()
  expect([page.feed.feedTab.value, page.titles()]).toEqual(['recommend', 'a b c d e'])
})

it('stops for the limit of minor mode and goes on in place, and reloads when the mode is switched elsewhere', async () => {
  app.signIn('ana')
  const { minorMode } = app.server
  Object.assign(minorMode, { enabled: true, remainingMs: 60_000 })
  const page = open()
  await pass(1000)
  expect(page.titles()).toBe('a b c d e')
  page.feed.onActiveIndex(1)
  await pass(1000)

  // Changes the status on the server, stamps it with the fake time and lets the app fetch it.
  const read = async (changes: Partial<typeof minorMode>) => {
    Object.assign(minorMode, changes, { serverTimeMs: Date.now() })
    void refreshMinorModeStatus()
    await pass(1000)
  }
  await read({ remainingMs: 0 })
  expect([minorModeBlock.value, page.feed.playback.surface.value]).toEqual(['round_limit', null])
  // A new round has time left, so the film returns at index 1 and the list isn't loaded again.
  await read({ remainingMs: 60_000, roundStartedAtMs: 1 })
  expect([page.feed.activeIndex.value, page.feed.playback.surface.value !== null]).toEqual([1, true])

  // The guardian ends it right here: the list stays.
  app.server.answers['POST /api/v1/minor-mode/manage'] = () => ({ data: { ...minorMode, enabled: false } })
  // The server's first page differs from now on, so an unwanted reload would show up as 'adult'.
  app.server.pages[''] = feedPage(['adult'])
  void page.feed.closeMinorMode('2580')
  await pass(1000)
  expect([minorModeBlock.value, page.feed.activeIndex.value]).toEqual([undefined, 1])
  expect(page.titles()).toMatch(/^a b c d e/)

  // This switch doesn't come from the page itself, so the list is replaced and begins at index 0.
  await read({ enabled: true, roundStartedAtMs: 2 })
  expect([page.feed.activeIndex.value, page.titles()]).toEqual([0, 'adult'])
})

it('plays on for a guest who becomes known, and asks for the next works in their name', async () => {
  const page = open()
  await pass(1000)
  page.feed.onActiveIndex(1)
  await pass(1000)
  // The surface is kept to compare it by identity later: a film that was merely started again
  // would not pass.
  const film = page.feed.playback.surface.value
  // The slow answer keeps the status unknown for a while, so 'verify' can be seen as the film
  // plays on.
  app.server.latencyMs = 5000
  app.signIn('ana')
  void refreshMinorModeStatus()
  await pass(1000)
  expect([minorModeBlock.value, page.feed.activeIndex.value]).toEqual(['verify', 1])
  expect(page.feed.playback.surface.value).toBe(film)
  app.server.latencyMs = 100
  await pass(10_000)
  expect(page.feed.playback.surface.value).toBe(film)
  // The page has adopted the new session already, so coming back doesn't count as a change of
  // viewer and the place stays.
  page.hide()
  page.show()
  await pass(1000)
  expect([page.feed.activeIndex.value, page.titles()]).toEqual([1, 'a b c d e f g h'])
})

it('plays on at once for an adult who comes back, and still hears that minor mode was switched on', async () => {
  app.signIn('ana')
  const page = open()
  await pass(1000)
  page.hide()
  app.server.latencyMs = 5000
  Object.assign(app.server.minorMode, { enabled: true, roundStartedAtMs: 1, serverTimeMs: Date.now() })
  page.show()
  // The status takes five seconds to arrive, so a surface after one millisecond shows that playing
  // didn't wait for it.
  await pass(1)
  expect(page.feed.playback.surface.value).not.toBeNull()
  await pass(5000)
  expect([minorModeBlock.value, page.feed.playback.surface.value]).toEqual(['round_limit', null])
})
