/*
 * Runs the player page inside a test app whose server, network and clock the tests control, and
 * checks what the page shows, tells the viewer and sends. A test scripts replies in `answers` by
 * method and path, opens the page, then drives it by moving the playback position, ending an
 * episode or changing session and network. Replies are looked up as requests arrive, so one
 * changed after opening affects just the requests that follow. Nothing timed happens until `pass`
 * moves the clock. Expected orders such as "e3-540p-1: play from 20" name the surface first and
 * then the command it was given.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { defineComponent, h, ref } from 'vue'
import { getHomeFeedStore } from './home/feed/home-feed-store'
import { minorMode } from '@/features/minor-mode/minor-mode-state'
import { useLayer } from '@/platform/layers'
import { signOut } from '../../../tests/support/account-app'
import { lastOrder, showFirstPicture } from '../../../tests/support/episode-playback'
import type { FeedApp, FeedReply } from '../../../tests/support/home-page'
import { samplePreview, sampleEntry } from '../../../tests/support/home-feed'
import { closePageSetups } from '../../../tests/support/page-setup'
import {
  descriptorPath,
  EPISODES,
  openPlayerApp,
  openPlayerPage as open,
  releaseOf,
} from '../../../tests/support/player-page'

/**
 * A reply that leaves the outcome open: the page offers another try after it, and a like answered
 * with it stays unconfirmed.
 */
const TROUBLE: FeedReply = { status: 503, error: 'down' }
let app: FeedApp
let answers: FeedApp['server']['answers']

beforeEach(() => {
  // The fake clock goes in before the app opens, so timers started while opening can already be
  // moved by `pass`.
  vi.useFakeTimers()
  app = openPlayerApp()
  answers = app.server.answers
})
afterEach(() => {
  // Pages are closed while their app and the fake clock still exist; the real clock comes back
  // last, so no teardown runs on it.
  closePageSetups()
  app.close()
  vi.useRealTimers()
})

/**
 * The async variant lets promises settle between timers. A plain advance would fire the timers but
 * leave chains of awaited replies half done.
 */
const pass = (ms = 1000) => vi.advanceTimersByTimeAsync(ms)
const asked = (path: string) => app.server.calls.filter((call) => call.path === path)
/**
 * Turns each report into text such as "e3 at 58", in the order of the calls, so one comparison
 * checks episode, position and order together.
 */
const reports = () =>
  asked('/api/v1/reading-progress').map(({ body }) => `${String(body.component_id)} at ${String(body.position)}`)

it('plays the episode that was asked for, or the first one', async () => {
  const page = await open()
  expect(page.shown()).toBe('雨夜归人 e3 available')
  expect(page.player.playback.surface.value?.sourceUrl).toContain('/e3-540p')
  expect((await open({ episodeId: '' })).shown()).toBe('雨夜归人 e1 available')
})

// The columns are the release reply, the descriptor reply and what the viewer is told. A null
// descriptor keeps the app's usual one. The flag next to the text is true for a server in trouble
// or an episode without a video, and false for a work that is withdrawn or forbidden.
it.each<[string, FeedReply, FeedReply | null, [string, boolean]]>([
  ['a withdrawn work', { status: 404, error: 'release_delisted' }, null, ['作品已下架', false]],
  ['a work for others', { status: 403, error: 'forbidden' }, null, ['当前剧集无法观看', false]],
  ['a server in trouble', TROUBLE, null, ['播放资源不可用', true]],
  [
    'an episode that was taken away',
    releaseOf({ consumptionCapability: { state: 'ready' } }),
    null,
    ['播放资源不可用', true],
  ],
  ['a refused address', releaseOf(), { status: 403, error: 'forbidden' }, ['当前剧集无法观看', false]],
  ['an episode that was withdrawn', releaseOf(), { status: 410, error: 'release_delisted' }, ['作品已下架', false]],
])('says so for %s', async (_name, release, descriptor, told) => {
  // Both replies have to be in place before the page opens, because opening asks for them at once.
  // The descriptor is replaced for e3, the episode that `open` asks for by default.
  answers['GET /api/v1/releases/rain'] = () => release
  if (descriptor) answers[`GET ${descriptorPath('e3')}`] = () => descriptor
  const page = await open()
  expect(page.told()).toEqual(told)
  expect(page.player.playback.surface.value).toBeNull()
})

it.each([
  ['its video was loading', 'e3'],
  ['its address was asked for', 'e5'],
])('loads an episode again that was lost with the network while %s', async (_name, episodeId) => {
  const page = await open()
  app.setNetwork('none')
  // e3 has its address already and loses the network before its video is ready. e5 is picked when
  // the network is already gone, so its address cannot be fetched.
  if (episodeId !== 'e3') page.player.pickEpisode(episodeId)
  await pass()
  expect(page.told()[0]).toBe('网络已断开，无法继续播放')
  app.setNetwork('wifi')
  await pass()
  expect([page.shown(), page.told()]).toEqual([`雨夜归人 ${episodeId} available`, [null, false]])
  // The play order is given once the new surface says it is ready. Without "from" it starts at the
  // beginning, as nothing had been watched yet.
  page.player.playback.surface.value?.handlers.ready()
  expect(lastOrder(page.player.playback)).toBe(`${episodeId}-540p-1: play`)
})

it('says nothing of a work that it could not ask for', async () => {
  // Throws what a browser's fetch rejects with when no connection comes about, so there is no
  // status to judge by.
  answers['GET /api/v1/releases/rain'] = () => {
    throw new TypeError('Failed to fetch')
  }
  const page = await open()
  // Half a minute passes first, so the message checked is the one the page settles on.
  await pass(30_000)
  expect([page.player.model.value, page.told()]).toEqual([null, ['网络不太稳定，请重试', true]])
})

it('leaves an episode alone that was seen, or stopped, before the network went', async () => {
  const page = await open()
  // Opening the page asks for the release once; a needless reload would make it two.
  const count = () => asked('/api/v1/releases/rain').length
  // First the viewer stops the episode before the network goes. The second toggle starts it again,
  // and watching to second 3 covers the case of an episode that was already seen.
  page.player.playback.togglePlayback()
  app.setNetwork('none')
  app.setNetwork('wifi')
  expect(count()).toBe(1)
  page.player.playback.togglePlayback()
  await page.watch(3)
  app.setNetwork('none')
  app.setNetwork('wifi')
  expect(count()).toBe(1)
})

it('tells the server the end of an episode before anything of the next one', async () => {
  const page = await open()
  await page.watch(58)
  // The report for e3 is made to take 4000 ms, while the latency set after the end lets e4 load in
  // 100 ms. So e4 is already playing while the server still owes the answer for e3.
  answers['POST /api/v1/reading-progress'] = () => {
    app.server.latencyMs = 4000
    return { data: { data: { revision: 1 } } }
  }
  await page.end()
  app.server.latencyMs = 100
  expect(page.player.model.value?.episodeId).toBe('e4')
  await page.watch(2)
  await pass(2000)
  // About two seconds after the end the report for e3 is still open, so the position of e4 has to
  // wait. Ten seconds later it has followed, in the right order.
  expect(reports()).toEqual(['e3 at 58'])
  await pass(10_000)
  expect(reports()).toEqual(['e3 at 58', 'e4 at 2'])
})

it('goes on with the next episode after one has ended behind a sheet, also when the list of friends closes with it', async () => {
  const isListOpen = ref(false)
  const ListOfFriends = defineComponent(() => {
    // This layer covers the page as long as the list is rendered, which needs both the share sheet
    // and the list to be open.
    useLayer({ back: () => undefined, hidesPage: true })
    return () => null
  })
  const page = await open({}, ({ isShareOpen }) => (isShareOpen.value && isListOpen.value ? h(ListOfFriends) : null))
  await page.watch(58)
  page.player.openShare()
  await page.end()
  // The list opens after the episode has ended, so two things now hold the next episode back: the
  // open sheet and the covered page.
  isListOpen.value = true
  await pass()
  expect(page.player.model.value?.episodeId).toBe('e3')
  // Closing the sheet removes the list with it. Both obstacles go in one update, and the play
  // order for e4 must not get lost between them.
  page.player.isShareOpen.value = false
  await pass()
  page.player.playback.surface.value?.handlers.ready()
  expect(lastOrder(page.player.playback)).toBe('e4-540p-1: play')
})

it('records that an episode was watched to its end when the next one follows', async () => {
  // Makes the shell report an iOS app. Without a shell the values would land in a throwaway object
  // and change nothing.
  Object.assign(window.tavloShell?.modules ?? {}, { system: { read: () => ({ family: 'app', platform: 'ios' }) } })
  const sent: Record<string, unknown>[] = []
  answers['POST /api/v1/playback-analytics/sessions'] = ({ body }) => {
    // Snapshots of all requests are gathered in order, so the last one for e3 is its final state;
    // earlier ones may still describe it as unfinished.
    sent.push(...(body.snapshots as typeof sent))
    return { data: {} }
  }
  const page = await open()
  showFirstPicture(page.player.playback)
  for (const second of [59, 59.3, 59.6, 59.9]) await page.watch(second)
  await page.end()
  expect(page.player.model.value?.episodeId).toBe('e4')
  await pass(10_000)
  expect(sent.filter(({ episode_id }) => episode_id === 'e3').at(-1)).toMatchObject({
    completed: true,
    end_reason: 'ended',
  })
})

it('goes on to the next episode only once nothing lies over the player', async () => {
  const page = await open()
  await page.watch(58)
  // The sheet is open before the end arrives, so the page must remember that e4 is due and go on
  // when the comments close.
  page.player.openComments()
  await page.end()
  expect(page.player.model.value?.episodeId).toBe('e3')
  page.player.closeComments()
  await pass()
  expect(page.shown()).toBe('雨夜归人 e4 available')
})

it('drops what an older load still answers', async () => {
  const page = await open()
  await page.watch(3)
  // The answer for e4 needs 3000 ms. e5 is asked for 500 ms later with 100 ms of latency, so it
  // arrives first and the older answer comes in afterwards, within the 5000 ms that pass. It must
  // not replace e5.
  app.server.latencyMs = 3000
  page.player.swipeTo('e4')
  await pass(500)
  app.server.latencyMs = 100
  page.player.swipeTo('e5')
  await pass(5000)
  expect(page.shown()).toBe('雨夜归人 e5 available')
  expect(page.player.playback.surface.value?.sourceUrl).toContain('/e5-540p')
})

it('plays on for a guest who becomes known, whose place and likes count from then on', async () => {
  signOut()
  const page = await open()
  await page.watch(3)
  page.player.openComments()
  // The generation of the player's binding. If it is the same after signing in, the video went on
  // without being bound again.
  const binding = () => page.player.playback.snapshot.value.player.generation
  const first = binding()
  expect([page.player.engagement.like.isOn, reports()]).toEqual([null, []])
  // Set before signing in, because that makes the page read the release again, now with the
  // viewer's own like. For the guest the like was null, which means unknown and not "off".
  answers['GET /api/v1/releases/rain'] = () => releaseOf({ viewerLiked: true })
  app.signIn('u1')
  await pass()
  await page.watch(9)
  expect(binding()).toBe(first)
  await pass(6000)
  expect([page.player.engagement.like.isOn, page.player.isCommentsOpen.value]).toEqual([true, true])
  expect(reports().length).toBeGreaterThan(0)
})

it('starts anew for the next viewer', async () => {
  const page = await open()
  await page.watch(3)
  // The slow server keeps the reload waiting, so the check right after signing out sees the moment
  // between two viewers: the old model must be gone at once.
  app.server.latencyMs = 2000
  signOut()
  expect(page.player.model.value).toBeNull()
  await pass(5000)
  expect(page.shown()).toBe('雨夜归人 e3 available')
  expect(page.player.isSignedIn.value).toBe(false)
  // Reports made for the first viewer stay in the list. Comparing with them shows that watching on
  // as a guest adds none.
  const before = reports()
  await page.watch(9)
  await pass(10_000)
  expect(reports()).toEqual(before)
})

it('stops when the viewing time is used up, and goes on at the same place', async () => {
  const page = await open()
  await page.watch(20)
  // The round has 60 000 ms left, yet `playableMs` is 0, and that is what blocks. The later update
  // changes this one value and lifts the block.
  const status = { enabled: true, roundStartedAtMs: 1, remainingMs: 60_000, serverTimeMs: Date.now(), playableMs: 0 }
  Object.assign(minorMode.state, { status, subject: 'u1' })
  // No time passes before this check: the video has to go in the same step as the status changes.
  expect(page.player.playback.surface.value).toBeNull()
  Object.assign(minorMode.state, { status: { ...status, playableMs: 60_000 } })
  await pass()
  expect(page.shown()).toBe('雨夜归人 e3 available')
  page.player.playback.surface.value?.handlers.ready()
  await pass()
  expect(page.player.playback.command.value?.positionSeconds).toBe(20)
})

it('goes on at the same place when the break was ended while something else was open', async () => {
  const page = await open()
  await page.watch(20)
  page.hide()
  const status = { enabled: true, roundStartedAtMs: 1, remainingMs: 60_000, serverTimeMs: Date.now(), playableMs: 0 }
  Object.assign(minorMode.state, { status, subject: 'u1' })
  // The block comes and goes while the page is hidden, so the page must not bind a video yet. It
  // does so after `show`, at second 20.
  Object.assign(minorMode.state, { status: { ...status, playableMs: 60_000 } })
  await pass()
  expect(page.player.playback.surface.value).toBeNull()
  page.show()
  await pass()
  page.player.playback.surface.value?.handlers.ready()
  expect(lastOrder(page.player.playback)).toBe('e3-540p-1: play from 20')
})

// 42500 ms become 42.5 s, but the position counts just when the feed sent it. Half a millisecond
// is 0.0005 s, too little to resume from, so the order has no "from".
it.each([
  ['from the feed', { source: 'home-feed', resumePositionMs: '42500' }, 'play from 42.5'],
  ['from a link', { resumePositionMs: '42500' }, 'play'],
  ['from the feed at half a millisecond', { source: 'home-feed', resumePositionMs: '0.5' }, 'play'],
])('opens where the viewer was when it is opened %s', async (_name, query, order) => {
  const { player } = await open(query)
  player.playback.surface.value?.handlers.ready()
  await pass()
  expect(lastOrder(player.playback)).toBe(`e3-540p-1: ${order}`)
})

it('shows what the feed has shown of this episode, and nothing of it while another one is on its way', async () => {
  const previewPlayback = { ...samplePreview('rain'), episodeId: 'e3', posterUrl: 'https://media.tavlo.test/e3.jpg' }
  // The preview has to be in the feed's store before the page opens, since the picture is looked
  // up on load. It belongs to e3, so opening e4 finds none.
  getHomeFeedStore().appendFeedItems([sampleEntry('rain', { previewPlayback })])
  expect((await open({ episodeId: 'e4' })).player.entryPicture.value).toBeNull()
  const { player } = await open()
  expect(player.entryPicture.value?.url).toBe('https://media.tavlo.test/e3.jpg')
  player.pickEpisode('e5')
  // Checked without passing time: the picture goes when e5 is picked, not when it has loaded.
  expect(player.entryPicture.value).toBeNull()
})

it('turns the phone once when it was opened to be watched so', async () => {
  const turns: string[] = []
  const orientation = {
    lock: async (wanted: string) => void turns.push(wanted),
    isFullScreen: () => false,
    setFullScreen: () => {},
  }
  Object.assign(window.tavloShell?.modules ?? {}, { orientation })
  const { player } = await open({ landscape: '1' })
  // The shape of the video is not known yet, so the wish for landscape still waits.
  expect(turns).not.toContain('landscape-primary')
  const tellSize = () =>
    player.presentation.readVideoSize(player.playback.surface.value?.surfaceId ?? '', { width: 960, height: 540 })
  tellSize()
  await pass(5000)
  // e4 reports the same wide size as e3. One lock in the end shows that the wish was used up by
  // the first turn.
  player.swipeTo('e4')
  await pass()
  tellSize()
  await pass(5000)
  expect(turns.filter((turn) => turn === 'landscape-primary')).toHaveLength(1)
})

it.each([
  ['wifi', ['e2', 'e4']],
  ['3g', []],
] as const)('prepares the neighbours once on %s', async (network, prepared) => {
  app.setNetwork(network)
  const page = await open()
  // Four steps of watching each give a chance to prepare e2 and e4, and the address of e4 must
  // still be asked for at most once. On 3g neither is prepared.
  for (const second of [1, 2, 3, 4]) await page.watch(second)
  expect(EPISODES.filter((episodeId) => episodeId !== 'e3' && asked(descriptorPath(episodeId)).length > 0)).toEqual(
    prepared,
  )
  expect(asked(descriptorPath('e4')).length).toBeLessThan(2)
})

it('prepares nothing for a minute after the phone has run out of memory', async () => {
  let warn: (() => void) | undefined
  const onWarning = (listener: () => void) => {
    warn = listener
    // Unsubscribing clears `warn`, which lets the last check see that closing the page removed its
    // listener.
    return () => (warn = undefined)
  }
  Object.assign(window.tavloShell?.modules ?? {}, { memory: { onWarning } })
  const page = await open()
  warn?.()
  await page.watch(1)
  // At 59 s watching still prepares nothing; one more second completes the minute, and the next
  // step of watching asks for e4.
  await pass(59_000)
  await page.watch(2)
  expect(asked(descriptorPath('e4'))).toHaveLength(0)
  await pass(1000)
  await page.watch(3)
  expect(asked(descriptorPath('e4'))).toHaveLength(1)
  closePageSetups()
  expect(warn).toBeUndefined()
})

it('leaves the clean view before the player', async () => {
  const page = await open({ clean: '1' })
  // The first step back just ends the clean view and opens no page; the second one leaves for
  // home.
  page.player.goBack()
  expect([page.player.isCleanMode.value, app.opened]).toEqual([false, []])
  page.player.goBack()
  expect(app.opened).toEqual(['/pages/consume/home'])
})

it('only finds out what became of a like that nobody confirmed', async () => {
  let viewerLiked = false
  answers['GET /api/v1/releases/rain'] = () => releaseOf({ viewerLiked })
  // The server keeps the like but answers with trouble, so the page cannot know that it counted.
  answers['POST /api/v1/likes'] = () => {
    viewerLiked = true
    return TROUBLE
  }
  const page = await open()
  // The check that follows the failed like fails as well, which leaves it unconfirmed instead of
  // on or off.
  answers['GET /api/v1/releases/rain'] = () => TROUBLE
  void page.player.like()
  await pass()
  expect([app.toast(), page.player.engagement.like.isUnconfirmed]).toEqual(['未能确认点赞，请重试', true])

  answers['GET /api/v1/releases/rain'] = () => releaseOf({ viewerLiked })
  // The second tap reads the release, finds the like there and confirms it. One call to the likes
  // path in total shows that it was not sent again.
  void page.player.like()
  await pass()
  expect([app.toast(), page.player.engagement.like]).toEqual(['已点赞', { isOn: true, isUnconfirmed: false }])
  expect(asked('/api/v1/likes')).toHaveLength(1)
})
