/*
 * Plays a feed of sample entries through the real playback facade and tells it, in place of a
 * view, what a video surface would tell. The cases check which neighbours are prepared, what stops
 * the preparing, and what is counted and logged of a viewing. A feed is opened with its network,
 * its list and its first entry, and then driven by swipes, surface events and the fake clock. The
 * tasks follow the snapshots of the player, so most cases first pretend that the video plays and
 * has loaded ahead.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sampleAd, sampleEntry, samplePreview } from '../../../tests/support/home-feed'
import { BUILD_SETTINGS } from '@/lib/build-settings'
import { createListeners } from '@/lib/listeners'
import { emitAppVisibility } from '@/platform/app-visibility'
import type { FeedContentItem, FeedItem } from './content/feed-item'
import type { AnalyticsSnapshot } from './playback/analytics/analytics-snapshot'
import { createPlaybackAnalytics } from './playback/analytics/playback-analytics'
import { useHomePlayback, type HomePlayback, type HomePlaybackFacadeOptions } from './use-home-playback'

const warnings = createListeners()
/**
 * Holds each feed a case opens, so that it is disposed even when an expectation fails halfway.
 */
const opened: HomePlayback[] = []

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2026-12-01T08:00:00Z') })
  // Lets a case set off a memory warning itself: the playback registers its listener here, and
  // warnings.tell calls it.
  const memory = { onWarning: warnings.add }
  const system = { read: () => ({ family: 'app', platform: 'ios' }) }
  window.tavloShell = { ready: Promise.resolve(), modules: { memory, system } }
})
afterEach(() => {
  // The visibility of the app outlives a case. Without this, a case that left the app hidden would
  // make the next feed count as unwatched.
  emitAppVisibility('visible')
  // Taking the feeds out while disposing them leaves an empty list for the next case. A feed that
  // its case has closed already ignores the second call.
  for (const playback of opened.splice(0)) playback.dispose()
  delete window.tavloShell
  window.localStorage.clear()
  vi.useRealTimers()
})

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
/**
 * The order matters to the cases below: rain is index 0 and snow is index 4, and each id is the
 * name with feed- before it.
 */
const NAMES = ['rain', 'night', 'harbour', 'dawn', 'snow']

function openFeed(
  options: Partial<HomePlaybackFacadeOptions> = {},
  items: FeedItem[] = NAMES.map((n) => sampleEntry(n)),
) {
  // Stands for the app, since neighbours are not prepared in a browser.
  const playback = useHomePlayback({ host: 'app', ...options })
  opened.push(playback)
  playback.setNetwork('online', 'wifi')
  playback.setItems(items)
  playback.activate(0)
  return playback
}

/** What the surface tells of a video that plays and has loaded ahead. */
function playOn({ surface }: HomePlayback, currentTime = 1, bufferedUntil = currentTime + 5): void {
  surface.value?.handlers.ready()
  surface.value?.handlers.play()
  surface.value?.handlers.timeUpdate({ detail: { currentTime, duration: 60, bufferedUntil } })
}

/**
 * Activates each index in turn but plays the last one alone, so the tasks show what the whole path
 * led to.
 */
function swipe(playback: HomePlayback, ...indexes: number[]): void {
  for (const index of indexes) playback.activate(index)
  playOn(playback)
}

it('prepares the opening pictures of both neighbours at once, and the next video when the present one plays steadily', async () => {
  const playback = openFeed()
  playback.activate(1)
  // Both pictures are there before anything plays; the next video has to wait for the steady
  // playing below.
  expect(playback.previousFrameTask.value?.feedItemId).toBe('feed-rain')
  expect(playback.nextFrameTask.value?.feedItemId).toBe('feed-harbour')
  // Two seconds are loaded beyond the present position, which brings no task yet. A quarter of a
  // second later it is three, and the task appears.
  playOn(playback, 1, 3)
  expect(playback.prefixTask.value).toBeNull()
  await pass(250)
  playOn(playback, 1, 4)
  const task = playback.prefixTask.value
  expect(task).toMatchObject({ feedItemId: 'feed-harbour', sourceUrl: 'https://media.tavlo.test/harbour-1.mp4' })
  await pass(250)
  playOn(playback, 2)
  // The same object, not an equal one: a later time update must not publish the task again, or the
  // view would start over.
  expect(playback.prefixTask.value).toBe(task)
})

// Each feed starts at index 0 of five. On a ring, going from 0 to 4 is a step back, so 3 comes
// next, and going on from 4 to 0 is a step forward, so 1 does. From 4 to 1 is a jump, after which
// the way is forward again, to 2.
it.each<[string, boolean, number[], string]>([
  ['forward', false, [1], 'harbour'],
  ['back', false, [1, 2, 1], 'rain'],
  ['back to the top, where only one way is left', false, [1, 0], 'night'],
  ['back over the top of a ring', true, [4], 'dawn'],
  ['forward over the end of a ring', true, [4, 0], 'night'],
  ['in a jump, after going back', true, [4, 1], 'harbour'],
])('prepares what a viewer reaches next who swipes %s', (_name, isCircular, indexes, prepared) => {
  const playback = openFeed({ circular: () => isCircular })
  swipe(playback, ...indexes)
  expect(playback.prefixTask.value?.feedItemId).toBe(`feed-${prepared}`)
})

const cardOf = (changes: object) => ({ publicContentCard: { ...sampleEntry('night').publicContentCard, ...changes } })
/**
 * Swaps the address in all sources of the preview, so that no usable one is left to fall back on.
 */
const previewFrom = (url: string) => {
  const preview = samplePreview('night')
  return { previewPlayback: { ...preview, sources: preview.sources.map((source) => ({ ...source, url })) } }
}

it.each<[string, () => FeedItem, FeedContentItem[]]>([
  ['an ad', () => sampleAd, []],
  ['a private work', () => sampleEntry('night', cardOf({ accessPolicy: 'private' })), []],
  ['a work without a preview', () => sampleEntry('night', { previewPlayback: null }), []],
  [
    'an address that ends in 5 seconds',
    () => sampleEntry('night', { previewPlayback: samplePreview('night', 1, 5000) }),
    [],
  ],
  ['an unsafe address', () => sampleEntry('night', previewFrom('http://media.tavlo.test/night.mp4')), []],
  [
    'a work that was withdrawn since',
    () => sampleEntry('night'),
    [sampleEntry('night', cardOf({ lifecycle: 'delisted' }))],
  ],
])('prepares nothing for %s', (_name, next, laterRows) => {
  const playback = openFeed({}, [sampleEntry('rain'), next()])
  // Must follow the opening of the feed, because setting the items empties these facts. In the
  // last case the list still holds a good entry, and the later row with the same id is what rules
  // it out.
  playback.setPrefetchFacts(laterRows)
  playOn(playback)
  expect(playback.nextFrameTask.value).toBeNull()
  expect(playback.prefixTask.value).toBeNull()
})

it.each<[string, (playback: HomePlayback) => void]>([
  ['the viewer pauses', ({ surface }) => surface.value?.handlers.pause()],
  ['the video waits for data', ({ surface }) => surface.value?.handlers.waiting()],
  ['a finger takes the progress bar', (playback) => void playback.beginSeekGesture()],
  ['the network becomes weak', (playback) => playback.setNetwork('weak', 'wifi')],
  ['the network becomes slow', (playback) => playback.setNetwork('online', '3g')],
  ['the phone runs out of memory', warnings.tell],
  ['the page is hidden', (playback) => playback.hide()],
  ['the app is left', () => emitAppVisibility('hidden')],
  ['the page closes', (playback) => playback.dispose()],
])('stops preparing neighbours when %s', (_name, interrupt) => {
  const playback = openFeed()
  playOn(playback)
  // Taken while the video plays, so that a higher number afterwards comes from the interruption.
  // Both signs matter: the tasks go away, and the raised number tells the view to drop what is
  // under way.
  const epoch = playback.nextVideoCancel.value
  expect(playback.prefixTask.value).not.toBeNull()
  interrupt(playback)
  expect(playback.prefixTask.value).toBeNull()
  expect(playback.nextFrameTask.value).toBeNull()
  expect(playback.nextVideoCancel.value).toBeGreaterThan(epoch)
})

it('keeps what is prepared at a swipe to a neighbour, and drops it at a jump or when the list changes under it', () => {
  const playback = openFeed({ circular: () => true })
  playOn(playback)
  const epoch = playback.nextVideoCancel.value
  // From 0 to 4 and back again crosses the ends of the ring. The distance is 4 in a list of five,
  // which counts as a neighbour and not as a jump.
  swipe(playback, 1, 0, 4, 0)
  expect(playback.nextVideoCancel.value).toBe(epoch)
  // From 0 to 2 is two steps and no wrap, so what was prepared for the neighbours is of no use.
  swipe(playback, 2)
  const afterJump = playback.nextVideoCancel.value
  expect(afterJump).toBeGreaterThan(epoch)
  // Without rain the list moves up by one: index 2 held harbour and now holds dawn, which counts
  // as a change under the viewer.
  playback.setItems(NAMES.slice(1).map((name) => sampleEntry(name)))
  expect(playback.nextVideoCancel.value).toBeGreaterThan(afterJump)
})

it('prepares again a minute after the phone ran out of memory', async () => {
  const playback = openFeed()
  playOn(playback)
  warnings.tell()
  // One second short of the minute. The video plays on here to show that progress alone does not
  // open the budget again.
  await pass(59_000)
  playOn(playback, 30)
  expect(playback.canPrepareAdjacent()).toBe(false)
  expect(playback.prefixTask.value).toBeNull()
  // Completes the 60 seconds. The next time update brings the task back, without any other call.
  await pass(1000)
  playOn(playback, 31)
  expect(playback.canPrepareAdjacent()).toBe(true)
  expect(playback.prefixTask.value).not.toBeNull()
})

it('holds no video while the app is in the background, and plays again when the page is shown', async () => {
  const playback = openFeed()
  emitAppVisibility('hidden')
  expect(playback.surface.value).toBeNull()
  emitAppVisibility('visible')
  // Coming back to the app is not enough; the video returns with the show of the page.
  expect(playback.surface.value).toBeNull()
  playback.show()
  await pass(0)
  expect(playback.surface.value?.sourceUrl).toBe('https://media.tavlo.test/rain-1.mp4')
  expect(playback.command.value).toMatchObject({ type: 'play', surfaceId: playback.surface.value?.surfaceId })
})

/** What a view tells when the first picture of the present video can be seen. */
function showFirstPicture({ surface }: HomePlayback, boundAtMs = surface.value?.boundAtMs ?? 0): void {
  if (!surface.value) return
  const { surfaceId, mediaId, generation, boundAtUnixMs, timeOriginMs, handlers } = surface.value
  const now = performance.now()
  handlers.firstVisibleFrame({
    surfaceId,
    mediaId,
    generation,
    boundAtMs,
    boundAtUnixMs,
    logicTimeOriginMs: timeOriginMs,
    renderTimeOriginMs: timeOriginMs,
    surfaceReceivedAtMs: now - 80,
    surfaceReceivedAtUnixMs: Date.now() - 80,
    srcSetAtMs: now - 70,
    metadataAtMs: now - 30,
    playingAtMs: now - 10,
    firstVisibleAtMs: now,
    firstVisibleAtUnixMs: Date.now(),
    revealConfirmedAtMs: now,
    frameSignal: 'video-frame-callback',
  })
}

/** Gives what the server hears of each viewing's end. */
function openCountedFeed(items: FeedItem[]) {
  // Collects what would be sent instead of sending it, in the order it was made.
  const uploaded: AnalyticsSnapshot[] = []
  const analytics = createPlaybackAnalytics('home', { enqueue: (_actor, sent) => void uploaded.push(sent) })
  const playback = openFeed({ analytics, analyticsVisible: () => true }, items)
  // Several snapshots belong to one viewing; those with an end reason mark where it stopped.
  const ends = () => uploaded.filter(({ end_reason }) => end_reason).map((end) => [end.release_id, end.end_reason])
  return { playback, uploaded, ends }
}

it('counts how dramas are watched, from the first picture that can be seen', async () => {
  const card = { ...sampleEntry('harbour').publicContentCard, contentKind: 'promo_video' }
  const { playback, uploaded, ends } = openCountedFeed([
    sampleEntry('rain', { homePreviewSource: 'trailer' }),
    sampleEntry('night'),
    sampleEntry('harbour', { publicContentCard: card }),
  ])
  playOn(playback)
  await pass(100)
  // Playing has begun, but no picture was reported yet, so the time to the first one is still
  // null.
  expect(uploaded.at(-1)).toMatchObject({ release_id: 'rain', home_preview_source: 'trailer', first_frame_ms: null })
  showFirstPicture(playback)
  // Exactly the 100 milliseconds that were let pass between opening the feed and the picture.
  expect(uploaded.at(-1)?.first_frame_ms).toBe(100)
  playback.activate(1)
  // The promo video is passed in both directions and leaves no end in the list: dramas alone are
  // counted here. Night is seen twice and so ends twice, once by a swipe and once by leaving.
  playback.activate(2)
  playback.activate(1)
  playback.hide()
  expect(ends()).toEqual([
    ['rain', 'swipe'],
    ['night', 'swipe'],
    ['night', 'exit'],
  ])
})

it('counts a viewing as one when the app was in the background meanwhile', () => {
  const { playback, uploaded, ends } = openCountedFeed([sampleEntry('rain')])
  // The document must read as hidden before the page is hidden. Otherwise hiding looks like
  // leaving the page and ends the viewing with exit.
  const isHidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  playback.hide()
  emitAppVisibility('hidden')
  isHidden.mockReturnValue(false)
  emitAppVisibility('visible')
  playback.show()
  playOn(playback)
  expect(ends()).toEqual([])
  // One session id across the break shows that the viewing went on and was not begun anew.
  expect(new Set(uploaded.map(({ session_id }) => session_id)).size).toBe(1)
})

it('writes down how long a first picture took, in builds that are made to be measured', async () => {
  const lines: string[] = []
  vi.spyOn(console, 'info').mockImplementation((line: string) => void lines.push(line))
  const playback = openFeed()
  await pass(5000)
  playOn(playback)
  showFirstPicture(playback)
  expect(lines).toEqual([])
  // A moment before the next activation, used below for a report whose binding time does not
  // belong to the second video.
  const earlierMs = performance.now() - 1
  Object.assign(BUILD_SETTINGS, { LUMO_DIAGNOSTICS: '1' })
  try {
    playback.activate(1)
    await pass(120)
    // Two reports follow each other for one video, the first with the wrong binding time; a single
    // line may come of them.
    showFirstPicture(playback, earlierMs)
    showFirstPicture(playback)
  } finally {
    // The settings are one object shared by the cases, so the switch goes back even when an
    // expectation fails.
    Object.assign(BUILD_SETTINGS, { LUMO_DIAGNOSTICS: '' })
  }
  const breakdowns = lines.filter((line) => line.includes('ttff-breakdown'))
  expect(breakdowns).toHaveLength(1)
  // The feed's opening was the first activation and the swipe the second, hence the 2.
  expect(breakdowns[0]).toMatch(/^LUMO_HOME_VIDEO {"type":"ttff-breakdown","atUnixMs":\d+,"activationSequence":2,/)
  expect(breakdowns[0]).toContain('"wallTotalMs":120,"quality":"540p"')
})
