/*
 * Drives the home page through a preview, the sheets that may lie over it and the way back,
 * against a made-up feed server. The screen and the progress bar are stubs: tests read their props
 * and emit their events instead of touching a real player. `openHome` mounts the page and sends
 * its page events, `endPreview` plays the video to its end, and `goBack` asks the page whether it
 * keeps the viewer. Time is faked, so after each action `pass` has to move the clock before the
 * outcome can be read.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { defineComponent, h, type Component } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import CommentsSheet from '@/features/consume/comments/CommentsSheet.vue'
import type { FeedContentItem } from '@/features/consume/content/feed-item'
import HomeLoginSheet from '@/features/consume/home/HomeLoginSheet.vue'
import HomeProgressBar from '@/features/consume/home/view/HomeProgressBar.vue'
import HomeScreen from '@/features/consume/home/view/HomeScreen.vue'
import EpisodeSelectorSheet from '@/features/consume/player/EpisodeSelectorSheet.vue'
import WorkSharing from '@/features/consume/WorkSharing.vue'
// Loaded ahead: no clock that a test moves waits for a file.
import '@/features/consume/home/sheets'
import '@/features/wallet/promo-support/HomePromoSupport.vue'
import HomePromoSupportSheet from '@/features/wallet/promo-support/HomePromoSupportSheet.vue'
import MinorPinDialog from '@/features/minor-mode/MinorPinDialog.vue'
import { refreshMinorModeStatus } from '@/features/minor-mode/minor-mode-status'
import { setAppFrame } from '@/platform/frame'
import { pageEvents } from '@/platform/page-host/host'
import { providePage } from '@/platform/page-host/use-page'
import { sampleEntry, samplePreview } from '../../../tests/support/home-feed'
import { feedPage, openFeedApp, type FeedApp } from '../../../tests/support/home-page'
import Home from './home.vue'

const page = { id: 1, route: 'pages/consume/home', fullPath: 'pages/consume/home', options: {} }
const card = sampleEntry('a').publicContentCard

let app: FeedApp
let view: VueWrapper

beforeEach(() => {
  // Comes before the app is opened, so that the timers it sets belong to the fake clock.
  vi.useFakeTimers()
  app = openFeedApp()
})
afterEach(async () => {
  pageEvents.emit('unload', page)
  view.unmount()
  // Timers left over run out while the made-up app still stands and the clock is still fake;
  // otherwise they could reach into the next test.
  await vi.runOnlyPendingTimersAsync()
  setAppFrame(null)
  app.close()
  vi.useRealTimers()
})

const pass = (ms = 1000) => vi.advanceTimersByTimeAsync(ms)
/** False: the viewer leaves the app. */
const goBack = async (): Promise<boolean> => {
  // The answer comes at once, but what it sets off, such as a closing sheet, needs the time that
  // passes below.
  const isTaken = pageEvents.wantsToStay(page, 'user')
  await pass()
  return isTaken
}

/** The page with all that may lie over it, around a screen that shows nothing. */
async function openHome(changes: Partial<FeedContentItem> = {}) {
  const videoDanmaku = { releaseId: 'a', mediaId: 'a' }
  // The spread comes last, so a test can replace any of these values. The second entry, "b", gives
  // the feed something after the first.
  app.server.pages = { '': feedPage([sampleEntry('a', { nextEpisodeId: 'e2', videoDanmaku, ...changes }), 'b']) }
  // The page object has to be provided by a parent of `Home`, because a component can't inject
  // what it provides itself.
  const Page = defineComponent(() => {
    providePage(page)
    return () => h(Home)
  })
  view = mount(Page, { attachTo: document.body, global: { stubs: { HomeScreen: true, HomeProgressBar: true } } })
  // No page host runs here, so the page events are sent by hand, after the mount has let the page
  // register for them.
  for (const event of ['load', 'show', 'ready'] as const) pageEvents.emit(event, page)
  await pass()
  return view.getComponent(HomeScreen)
}
type Screen = Awaited<ReturnType<typeof openHome>>

async function endPreview(screen: Screen): Promise<void> {
  // The handlers are those that the page gives its player; calling them in this order plays a
  // whole preview of 60 seconds.
  const handlers = screen.props('surface')?.handlers
  handlers?.ready()
  handlers?.play()
  handlers?.timeUpdate({ detail: { currentTime: 60, duration: 60, bufferedUntil: 60 } })
  handlers?.ended()
  await pass()
}

async function askForPin(screen: Screen): Promise<void> {
  Object.assign(app.server.minorMode, { enabled: true, remainingMs: 60_000 })
  // Not awaited: the answer may need the fake clock, which moves only in the next line.
  void refreshMinorModeStatus()
  await pass()
  screen.vm.$emit('close-minor-mode')
}

const isShown = (sheet: Component) => (): boolean => view.findComponent(sheet).exists()
/**
 * These sheets can be mounted while closed, so their `visible` prop tells more than their
 * presence. `getComponent` throws when the sheet isn't there at all.
 */
const isOpened = (sheet: Component) => (): boolean => Reflect.get(view.getComponent(sheet).props(), 'visible') === true

// Each row holds the name of what lies over the preview, who is signed in, how it is opened and
// how to see that it is open.
it.each<[string, string, (screen: Screen) => unknown, () => boolean | undefined]>([
  ['the sign-in prompt', '', (screen) => screen.vm.$emit('like', card), isShown(HomeLoginSheet)],
  ['the comments', 'ana', (screen) => screen.vm.$emit('comment', card), isOpened(CommentsSheet)],
  ['the ways to share', 'ana', (screen) => screen.vm.$emit('share', card), isOpened(WorkSharing)],
  ['the question for the PIN', 'ana', askForPin, isShown(MinorPinDialog)],
])('stays with %s when the preview ends, and the way back closes it', async (_name, viewer, open, isOpen) => {
  if (viewer) app.signIn(viewer)
  const screen = await openHome()
  await open(screen)
  await pass()
  expect(isOpen()).toBe(true)
  await endPreview(screen)
  // An empty `opened` means that the end of the preview didn't lead to the next episode, which
  // would have taken the sheet away.
  expect([app.opened, isOpen()]).toEqual([[], true])
  // The entries are evaluated from left to right, so the second look at the sheet comes after the
  // way back.
  expect([await goBack(), isOpen()]).toEqual([true, false])
})

it('lets viewers support the story of a promo video in peace, and offers them nothing beside a drama', async () => {
  // What the server answers to the press: this viewer has contributed once, which is the number
  // that the button's label must show at the end.
  const want = { viewerCount: 1, limit: 5, totalCount: 20, canContribute: true, deadline: '', contributed: true }
  app.server.answers['POST /api/v1/promo-support/a/want'] = () => ({ data: want })
  app.signIn('ana')
  const promo = { ...card, contentKind: 'promo_video' } as const
  const screen = await openHome({ publicContentCard: promo })
  const Rail = screen.props('promoRail') ?? 'i'
  // The stubbed screen doesn't render the rail it is given, so the rail is mounted by itself, with
  // the card as its only prop.
  const showRail = (shown: object) => mount(() => h(Rail, { card: shown }))
  expect(showRail(card).find('button').exists()).toBe(false)
  const rail = showRail(promo)
  await rail.get('button').trigger('click')
  await pass()
  const isOpen = isShown(HomePromoSupportSheet)
  await endPreview(screen)
  expect([app.opened, isOpen(), rail.get('button').attributes('aria-label')]).toEqual([[], true, '我想看，已贡献 1 次'])
  expect([await goBack(), isOpen()]).toEqual([true, false])
})

it('lets a danmaku be finished when the preview ends', async () => {
  app.signIn('ana')
  const screen = await openHome()
  screen.vm.$emit('danmaku-compose', 'feed-a')
  await pass()
  await endPreview(screen)
  // The composer is still open and no episode was opened, so a half-written danmaku survives the
  // end.
  expect([app.opened, screen.props('danmaku')?.composerOpen]).toEqual([[], true])
})

it('shows the moment that a viewer has chosen while the network is away', async () => {
  const screen = await openHome()
  // Taken out once, so that the error can still be reported through the same handlers after the
  // seek has begun.
  const { ready, play, timeUpdate, error } = screen.props('surface')?.handlers ?? {}
  ready?.()
  play?.()
  timeUpdate?.({ detail: { currentTime: 40, duration: 60, bufferedUntil: 40 } })
  screen.vm.$emit('seek-start')
  app.setNetwork('none')
  error?.({ detail: { errCode: 'network' } })
  // The finger is lifted only after the connection has failed; the bar must then show 10 and not
  // the 40 last played.
  screen.vm.$emit('seek-end', 10)
  await pass()
  expect(view.getComponent(HomeProgressBar).props()).toMatchObject({ positionSeconds: 10, durationSeconds: 60 })
})

it('tries a preview again that can’t be played when its viewer taps it', async () => {
  const screen = await openHome()
  // From here on the feed can't be read either, so looking for a fresh address after the 403 fails
  // as well.
  app.server.pages = { '': { status: 503, error: 'busy' } }
  screen.props('surface')?.handlers.error({ detail: { errMsg: 'http_403' } })
  // Long enough for the attempts to be given up, after which the surface is gone and the message
  // stands.
  await pass(5000)
  expect(screen.props()).toMatchObject({ surface: null, playback: { message: '播放地址刷新失败，请重试' } })
  const renewed = samplePreview('a', 2)
  app.server.pages = { '': feedPage([sampleEntry('a', { previewPlayback: renewed })]) }
  // The tap is the only thing that sets off the new attempt; the surface then has the address from
  // the renewed preview.
  screen.vm.$emit('toggle-playback')
  await pass()
  expect(screen.props()).toMatchObject({ surface: { sourceUrl: renewed.sources[0]?.url }, playback: { message: null } })
})

it('opens the next episode when nothing lies over the preview, and lets the viewer leave', async () => {
  const screen = await openHome()
  // Nothing lies over the preview, so the page doesn't hold the viewer back.
  expect(await goBack()).toBe(false)
  await endPreview(screen)
  // The episode "e2" is the `nextEpisodeId` that `openHome` gives the first entry.
  expect(app.opened).toEqual([expect.stringContaining('/pages/consume/player?releaseId=a&episodeId=e2')])
})

it('keeps the question for the PIN while the answer is on its way', async () => {
  app.signIn('ana')
  const screen = await openHome()
  await askForPin(screen)
  await pass()
  // Raised only once the dialog is there, so that just the check of the PIN is slow.
  app.server.latencyMs = 5000
  const dialog = view.getComponent(MinorPinDialog)
  await dialog.get('input').setValue('1234')
  await dialog.get('input').trigger('keydown', { key: 'Enter' })
  // `goBack` lets one second pass, and the answer takes five: the way back is taken, yet the
  // dialog stays.
  expect([await goBack(), isShown(MinorPinDialog)()]).toEqual([true, true])
  await pass(5000)
  // The answer has come by now, so the same step back closes the dialog.
  expect([await goBack(), isShown(MinorPinDialog)()]).toEqual([true, false])
})

/** A phone whose screen can be turned. */
function poseTurningPhone(): void {
  // The lock sets this flag and the size getters below read it, so a turn changes the frame from
  // 390 by 844 to 844 by 390 at once.
  const phone = { isTurned: false }
  const lock = async (wanted: string) => void (phone.isTurned = wanted === 'landscape-primary')
  const orientation = { lock, isFullScreen: () => false, setFullScreen: () => undefined }
  Object.assign(window.tavloShell?.modules ?? {}, { orientation })
  const frame = document.createElement('div')
  Object.defineProperty(frame, 'clientWidth', { get: () => (phone.isTurned ? 844 : 390) })
  Object.defineProperty(frame, 'clientHeight', { get: () => (phone.isTurned ? 390 : 844) })
  setAppFrame(frame)
}

it('repeats a preview on a turned phone, and the way back closes the episodes before it turns the phone', async () => {
  poseTurningPhone()
  const preview = samplePreview('a')
  // Wider than high, as befits a preview that is watched on a turned phone.
  const sources = preview.sources.map((source) => ({ ...source, width: 960, height: 540 }))
  const screen = await openHome({ previewPlayback: { ...preview, sources } })
  screen.vm.$emit('watch-landscape')
  await pass()
  const isTurned = () => screen.props('landscapeFullscreen')
  expect(isTurned()).toBe(true)
  screen.vm.$emit('pick-landscape-episode')
  await pass()
  await endPreview(screen)
  // The open grid keeps the page from going on to the next episode, so the preview is played again
  // from 0.
  expect([app.opened, screen.props('command')]).toMatchObject([[], { type: 'play', positionSeconds: 0 }])
  const isGridOpen = isShown(EpisodeSelectorSheet)
  // The first step back closes only the grid; the phone is still turned.
  expect([isGridOpen(), await goBack(), isGridOpen(), isTurned()]).toEqual([true, true, false, true])
  // The second step turns the phone upright, and the third finds nothing left to close.
  expect([await goBack(), isTurned(), await goBack()]).toEqual([true, false, false])
})
