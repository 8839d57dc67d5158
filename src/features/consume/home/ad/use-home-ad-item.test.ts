/*
 * Runs the ad hook inside a home page with fake timers, a fake server and fake native windows. The
 * tests swipe to the ad's card at index 1, then play the part of the page in the ad's window by
 * sending messages to the hook's listeners. Window calls and emitted commands go into one shared
 * log, so their order is checked together. Looking at the log empties it, so an expectation sees
 * just what has happened since the last look.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { emitAppVisibility } from '@/platform/app-visibility'
import type { NativeWindow, ShellModules, WindowPage, WindowStyle } from '@/platform/shell'
import { pageNavigator } from '@/platform/page-host/host'
import { sampleAd, sampleEntry } from '../../../../../tests/support/home-feed'
import {
  feedPage,
  openFeedApp,
  openHomePage,
  type FeedApp,
  type HomePage,
} from '../../../../../tests/support/home-page'
import { placeAfterFirstWork, placeNone } from './ad-slot'
import { TEMPLATE_WINDOW_ID } from './home-ad-messages'
import { useHomeAdItem } from './use-home-ad-item'

const SLOT = { left: 0, top: 0, width: 400, height: 700 }
const PAGE: WindowPage = { path: 'pages/ad', defaultFontSize: 16, viewport: 400, host: 'h', origin: 'o' }

let app: FeedApp
let phone: ReturnType<typeof poseAdPhone>
let home: HomePage
let ad: ReturnType<typeof useHomeAdItem>
/**
 * Read anew at every measurement, so a test can move the card after the page is open. Null stands
 * for a card that isn't on the page.
 */
let slot: typeof SLOT | null

beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  vi.spyOn(console, 'info').mockReturnValue(undefined)
  // Pages are keyed by cursor: the first one names `2` as the next. Both carry an ad of the
  // server, yet the feed ends up as `a ad story c`, with one ad. The story has no preview, so
  // nobody has to wait for its video.
  app.server.pages = {
    '': feedPage(['a', sampleAd, sampleEntry('story', { previewPlayback: null })], '2'),
    '2': feedPage(['c', { ...sampleAd, feedItemId: 'another-ad' }]),
  }
  phone = poseAdPhone()
  slot = { ...SLOT }
})
afterEach(() => {
  home.close()
  app.close()
  vi.useRealTimers()
})

/** Windows that only remember what is done with them. */
function poseAdPhone() {
  const log: string[] = []
  const listeners = new Set<(message: unknown) => void>()
  const windows = new Map<string, NativeWindow & { style?: WindowStyle }>()
  const add = (id: string, rest: Partial<NativeWindow> & { style?: WindowStyle }) => {
    const added = {
      id,
      show(onShown: () => void) {
        log.push('show')
        // Called back at once, after the entry is written, so `show` stands in the log before any
        // command that the callback sends.
        onShown()
      },
      // Hides in a row count as one. The log is empty after a look, so the next hide is written
      // again.
      hide: () => void (log.at(-1) !== 'hide' && log.push('hide')),
      // `delete` is true only while the window exists, so closing it twice leaves one entry.
      close: () => void (windows.delete(id) && log.push('close')),
      ...rest,
    }
    windows.set(id, added)
    return added
  }
  const own = add('home', {})
  const template = { parentId: 'home', page: PAGE as Partial<WindowPage> }
  add(TEMPLATE_WINDOW_ID, template)
  const modules: Partial<ShellModules> = {
    windows: {
      own,
      find: (id) => windows.get(id),
      create: (id, style, page) => add(id, { parentId: page.originId, page, style }),
    },
    appEvents: {
      // Keeps the first two values, so a command with its type and session becomes `mount 3`. This
      // counts on the order of the command's keys, and `heard` takes the session from it.
      emit: (_name, message) => void log.push(Object.values(message).slice(0, 2).join(' ')),
      on(_name, listener) {
        listeners.add(listener)
        return () => void listeners.delete(listener)
      },
    },
  }
  const adWindows = () => [...windows.values()].filter(({ id }) => id.startsWith('lumo-home-ad-owned-'))
  let session = 0
  const prepareRuntime = vi.fn()
  Object.assign(modules, { 'lumo-ad-runtime': { prepare: prepareRuntime } })
  // Written into the modules of the shell that exists by now, so the app has to be opened first.
  // Without a shell the modules would land in an object that nobody reads.
  Object.assign(window.tavloShell?.modules ?? {}, modules)
  return {
    prepareRuntime,
    windows,
    adWindows,
    listeners,
    /** What has happened since the last look. Sessions are counted over all tests, so their numbers are left out. */
    heard() {
      // Remembers the session of the newest mount before the log is emptied, and keeps the former
      // one if there was no mount. From `hide`, `mount 4` the session becomes 4, and the caller
      // gets `hide`, `mount`.
      session = Number(
        log
          .filter((entry) => entry.startsWith('mount '))
          .at(-1)
          ?.split(' ')[1] ?? session,
      )
      return log.splice(0).map((entry) => entry.replace(/ \d+$/, ''))
    },
    /** The page in the ad's window tells something. */
    say(type: string, rest: object = {}) {
      // Looking first picks up the session that the message has to carry. It also drops older
      // entries: after `mounted`, the log holds `show` and `activate` but no longer the `mount`
      // before them.
      this.heard()
      for (const listener of listeners) listener({ type, windowId: adWindows()[0]?.id, session, ...rest })
    },
  }
}

/**
 * The async variant also lets promises run between the timers, which the hook's measuring needs.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const place = () => [home.titles(), home.feed.activeIndex.value]

async function open(): Promise<void> {
  home = openHomePage({}, {}, (feed) => {
    // Skipping the ad swaps the placing rule for `placeNone`, so the ad also stays out of pages
    // that are read later.
    feed.placeAd(placeAfterFirstWork)
    ad = useHomeAdItem({
      feed: { ...feed, skipHomeAdProbe: () => feed.placeAd(placeNone) },
      measureAdSlot: async () => slot,
      isPageShown: true,
    })
  })
  vi.spyOn(pageNavigator, 'stack').mockReturnValue([{ ...home.page, isTabRoot: true, component: {}, entryNumber: 0 }])
  await pass(1000)
}

/** The feed's cards come to rest where the feed is. */
async function settle(): Promise<void> {
  // The hook opens the ad only if the active index is also the settled one. The index is read here
  // because an exit may have moved the feed itself.
  ad.settled(home.feed.activeIndex.value)
  await pass(1)
}

async function swipeTo(index: number): Promise<void> {
  // The index changes first and the cards rest later, so the hook passes through the state in
  // which the ad is active but not yet at rest.
  home.feed.onActiveIndex(index)
  await pass(1)
  await settle()
}

/** What the video on stage tells while it plays. */
function playTo(currentTime: number, bufferedUntil: number): void {
  const handlers = home.feed.playback.surface.value?.handlers
  // A surface that is already past preparing isn't told `ready` again, so this can be called
  // repeatedly to move the playback on.
  if (home.feed.playback.snapshot.value.player.state === 'preparing') handlers?.ready()
  handlers?.play()
  handlers?.timeUpdate({ detail: { currentTime, duration: 60, bufferedUntil } })
}

async function openAd(): Promise<void> {
  await open()
  await swipeTo(1)
  phone.say('ready')
  phone.say('mounted')
  phone.say('loaded')
  phone.heard()
}

it('shows its ad after the first work, in place of those of the server, once the page in its window listens', async () => {
  await open()
  expect(place()).toEqual(['a ad story c', 0])
  // Being the active card isn't enough: no window is made until the cards have settled.
  home.feed.onActiveIndex(1)
  await pass(1)
  expect(phone.adWindows()).toEqual([])

  await settle()
  expect(phone.heard()).toEqual(['hide'])
  expect(phone.adWindows()[0]).toMatchObject({
    parentId: 'home',
    page: { ...PAGE, originId: 'home' },
    style: { left: '0px', top: '0px', width: '400px', height: '700px' },
  })
  // Every listener hears the template's message too, but its window isn't the ad's, so nothing is
  // mounted.
  for (const listener of phone.listeners) listener({ type: 'ready', windowId: TEMPLATE_WINDOW_ID })
  expect(phone.heard()).toEqual([])
  for (const listener of phone.listeners) listener({ type: 'ready', windowId: phone.adWindows()[0]?.id })
  expect(phone.heard()).toEqual(['mount'])
})

it('starts the ad network once, when the video before the ad has enough for the next seconds', async () => {
  await open()
  // One second is buffered ahead (2 − 1), which is too little however long it lasts.
  playTo(1, 2)
  await pass(1000)
  expect(phone.prepareRuntime).not.toHaveBeenCalled()
  // Now eight seconds are ahead (10 − 2), but 300 ms later the network still isn't started.
  playTo(2, 10)
  await pass(300)
  expect(phone.prepareRuntime).not.toHaveBeenCalled()
  await pass(300)
  playTo(3, 10)
  await pass(1000)
  expect(phone.prepareRuntime).toHaveBeenCalledTimes(1)
})

it('lets the ad load only when it can be seen, and keeps it from then on', async () => {
  await open()
  await swipeTo(1)
  phone.say('ready')
  phone.say('mounted')
  expect(phone.heard()).toEqual(['show', 'activate'])
  phone.say('loaded')
  // Far beyond the 10 seconds after which an ad that hasn't loaded is given up.
  await pass(20_000)
  expect([phone.heard(), ...place()]).toEqual([[], 'a ad story c', 1])
})

it.each<[string, () => unknown]>([
  ['does not load in time', () => pass(10_000)],
  ['can not be loaded', () => phone.say('error', { code: '20001' })],
])('leaves the viewer at the next work when the ad %s, and does not come back', async (_name, happen) => {
  await open()
  await swipeTo(1)
  phone.say('ready')
  phone.say('mounted')
  expect(place()).toEqual(['a ad story c', 1])
  await happen()
  // In the first case the log still holds `show` and `activate`; in the second `say` has emptied
  // it. Hence only the two common entries are asked for.
  expect(phone.heard()).toEqual(expect.arrayContaining(['hide', 'release']))
  // The index stays 1, but with the ad gone that is the story.
  expect(place()).toEqual(['a story c', 1])
  home.feed.retryFeed()
  await pass(1000)
  expect(home.titles()).toBe('a story c')
})

it.each<[string, () => unknown]>([
  ['the phone has no such windows', () => phone.windows.delete(TEMPLATE_WINDOW_ID)],
  ['the window can not be copied', () => Object.assign(phone.windows.get(TEMPLATE_WINDOW_ID) ?? {}, { page: {} })],
  ['the card is not on the page', () => (slot = null)],
  ['the card is not all on the screen', () => (slot = { ...SLOT, top: -1 })],
])('leaves the ad out when %s', async (_name, prepare) => {
  await open()
  // Runs after opening and before the swipe, since windows and card are looked at only when the ad
  // comes to rest.
  prepare()
  await swipeTo(1)
  expect([...place(), phone.adWindows()]).toEqual(['a story c', 1, []])
})

it('goes back to a video under the ad window, which stays until the video can be seen', async () => {
  await openAd()
  phone.say('exit', { direction: -1 })
  // With no duration the feed jumps back unseen beneath the window instead of sliding.
  expect(ad.swiperDuration.value).toBe(0)
  await pass(1)
  expect(home.feed.activeIndex.value).toBe(0)
  await settle()
  // Still within the second that the window waits for a video, so nothing may be hidden yet.
  await pass(900)
  expect(phone.heard()).toEqual([])

  playTo(1, 60)
  await pass(1)
  expect(phone.heard()).toEqual(['hide', 'release'])
  expect(ad.swiperDuration.value).toBe(500)

  // The window is still there for the next time.
  await swipeTo(1)
  // The mount comes without another `ready`, as the page in the kept window already listens.
  expect([phone.heard(), phone.adWindows().length]).toEqual([['hide', 'mount'], 1])
})

it('does not wait longer than a second for a video', async () => {
  await openAd()
  phone.say('exit', { direction: -1 })
  await pass(1)
  await settle()
  await pass(1000)
  expect(phone.heard()).toEqual(['hide', 'release'])
})

it('goes on to a story at once', async () => {
  await openAd()
  phone.say('exit', { direction: 1 })
  await pass(1)
  await settle()
  expect([home.feed.activeIndex.value, phone.heard()]).toEqual([2, ['hide', 'release']])
})

it.each<[string, () => void]>([
  ['the page is left', () => home.hide()],
  ['the app is left', () => emitAppVisibility('hidden')],
])('ends the ad when %s, also on the way back to the feed, and shows it again afterwards', async (_name, leave) => {
  await openAd()
  phone.say('exit', { direction: 1 })
  // The feed hasn't moved yet, so it still rests on the ad. That is why the ad is mounted again
  // after the return.
  leave()
  expect(phone.heard()).toEqual(['hide', 'release'])
  expect(ad.swiperDuration.value).toBe(500)
  emitAppVisibility('visible')
  home.show()
  await pass(1)
  expect(phone.heard()).toEqual(['hide', 'mount'])
})

it('follows its card when the page changes its size, and goes with the page', async () => {
  await openAd()
  const [first] = phone.adWindows()
  vi.spyOn(pageNavigator, 'stack').mockReturnValue([
    Object.assign(home.page, { isTabRoot: true, component: {}, entryNumber: 0 }),
  ])
  // Has to change before the event, because the hook measures again in answer to it.
  slot = { ...SLOT, height: 600 }
  window.dispatchEvent(new Event('resize'))
  await pass(1)
  const [second, ...others] = phone.adWindows()
  // The old window is closed and another one made with the new height, so there is still just one.
  expect([second?.style?.height, second?.id === first?.id, others]).toEqual(['600px', false, []])

  home.close()
  expect([phone.adWindows(), phone.listeners.size]).toEqual([[], 0])
})
