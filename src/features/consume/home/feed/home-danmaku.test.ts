/*
 * Drives the home feed's danmaku through a whole page on fake timers, against a scripted server
 * whose pages and answers each test can replace. The setup opens an app without a session and a
 * list of three entries, where a is built without a danmaku timeline while b and c have one. Tests
 * move the stage with onActiveIndex, imitate the player through play, and read the outcome from
 * the published danmaku state, the toasts and the recorded requests. Requests and timers need pass
 * to let them run before anything is checked.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sampleEntry } from '../../../../../tests/support/home-feed'
import {
  feedPage,
  openFeedApp,
  openHomePage,
  type FeedApp,
  type FeedReply,
  type HomePage,
} from '../../../../../tests/support/home-page'
import { getDanmakuPreferenceStore } from '../../danmaku/danmaku-preference'

const TIMELINE = '/api/v1/releases/b/episodes/b-episode/danmaku'
/**
 * The preview begins here within the episode. Items are placed in episode time, so the one at 39
 * 500 ms is due when the player stands at 9.5 s.
 */
const START_MS = 30_000

let app: FeedApp
let page: HomePage

/**
 * Raising bindingRevision alone gives the same video under a new binding, which the sign-in test
 * uses for a video cut anew.
 */
const entryOf = (name: string, bindingRevision = 1) => {
  const identity = { releaseId: name, episodeId: `${name}-episode` }
  const danmakuTimeline = { bindingId: 'x', bindingRevision, ...identity, episodeStartMs: START_MS }
  return sampleEntry(name, { danmakuTimeline })
}
const itemAt = (playbackMs: number, content: string) => {
  return { danmakuId: content, playbackMs, content, actorRole: 'audience', createdAt: '2026-11-02T08:00:00Z' }
}
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(async () => {
  vi.useFakeTimers()
  app = openFeedApp()
  app.server.pages = { '': feedPage([sampleEntry('a'), entryOf('b'), entryOf('c')]) }
  const realtime = { streamId: 's', cursorScope: 'c', afterSequence: 0 }
  app.server.answers[`GET ${TIMELINE}`] = () => ({
    data: { items: [itemAt(START_MS + 9500, '高能')], nextCursor: null, realtime },
  })
  page = openHomePage()
  await pass(1000)
})
afterEach(() => {
  page.close()
  getDanmakuPreferenceStore().setEnabled(true)
  app.close()
  vi.useRealTimers()
})

const state = () => page.feed.danmakuState.value
const texts = () => state().items.map(({ content }) => content)

/**
 * Sends the player's events in the order a real start has them, with ready only while the player
 * is still preparing. Times are in seconds, out of a video of 60.
 */
async function play(currentTime: number): Promise<void> {
  const { surface, snapshot } = page.feed.playback
  const handlers = surface.value?.handlers
  if (snapshot.value.player.state === 'preparing') handlers?.ready()
  handlers?.play()
  handlers?.timeUpdate({ detail: { currentTime, duration: 60, bufferedUntil: 60 } })
  await pass(250)
}

it('flies with the video on stage, and leaves the screen with it', async () => {
  expect(state().available).toBe(false)
  page.feed.onActiveIndex(1)
  await pass(500)
  await play(9)
  // The step from 9 to 9.6 s carries the clock across the item at 9.5 s.
  await play(9.6)
  expect([state().available, texts()]).toEqual([true, ['高能']])

  // A finger on the progress bar clears the screen; what follows the new place flies again.
  page.feed.playback.beginSeekGesture()
  expect(texts()).toEqual([])
  // Ending at 9 s puts the clock before the item again, so the same text can fly a second time.
  page.feed.playback.endSeekGesture(9)
  await pass(500)
  await play(9.2)
  await play(9.7)
  expect(texts()).toEqual(['高能'])

  void page.feed.danmakuCompose('feed-b')
  page.feed.onActiveIndex(0)
  expect(state()).toMatchObject({ available: false, composerOpen: false, items: [] })
})

it('does not follow a video that arrives after the viewer has gone to another page', async () => {
  page.close()
  app.signIn('ana')
  app.server.pages = { '': feedPage([entryOf('b')]) }
  page = openHomePage()
  await pass(150)
  page.hide()
  await pass(20_000)
  // The title proves that the list did arrive, so the zero below cannot come from a missing entry.
  expect(page.titles()).toBe('b')
  const follows = () => app.server.calls.filter(({ path }) => path === '/api/v1/events').length
  expect(follows()).toBe(0)
  page.show()
  await pass(5000)
  expect(follows()).toBeGreaterThan(0)
})

it('sends a text under the same name until the server has answered for it', async () => {
  app.signIn('ana')
  page.show()
  await pass(1000)
  page.feed.onActiveIndex(1)
  await play(3)
  const sent: Record<string, unknown>[] = []
  const replies: FeedReply[] = [
    { status: 503, error: 'busy' },
    { status: 400, error: 'refused' },
    { data: { danmakuId: 'stored', item: itemAt(START_MS + 3000, '来了'), deduplicated: false } },
  ]
  app.server.answers[`POST ${TIMELINE}`] = ({ body }) => {
    sent.push(body)
    return replies.shift() ?? {}
  }
  void page.feed.danmakuCompose('feed-b')
  const toasts: unknown[] = []
  for (let count = 0; count < 3; count += 1) {
    void page.feed.danmakuSubmit('来了')
    // Dropped, because the first call has already set sending. If it went out too, it would use up
    // a reply meant for a later round.
    void page.feed.danmakuSubmit('来了')
    await pass(1000)
    toasts.push([app.toast(), state().composerOpen, state().draft])
  }
  expect(toasts).toEqual([
    ['发送结果未确认，请重试', true, '来了'],
    ['弹幕发送失败', true, '来了'],
    ['弹幕已发送', false, ''],
  ])
  const [first, second, third] = sent.map(({ clientMessageId }) => clientMessageId)
  // After the 503 the message may have arrived, so its id is used again; after the 400 it is given
  // up and the next attempt gets a new one.
  expect([second === first, third === first]).toEqual([true, false])
  // The position sent counts from the start of the preview, 3000 ms, while the stored item stands
  // at 33 000 ms in the episode.
  expect(sent[0]?.position).toEqual({
    kind: 'home_preview',
    bindingId: 'x',
    bindingRevision: 1,
    previewPositionMs: 3000,
  })
})

// Each row gives the list found after signing in, the toast and the restored draft; an empty draft
// means that the composer must stay closed. In the first row b has moved from index 1 to 2, so it
// must be found by its work and not by its place.
it.each<[string, ReturnType<typeof feedPage>, string | undefined, string]>([
  ['at the same second', feedPage([sampleEntry('a'), entryOf('c'), entryOf('b')]), undefined, '我也在看'],
  ['without it when the video was cut anew', feedPage(['a', entryOf('b', 2)]), '视频内容已更新，请重新输入弹幕', ''],
  ['without it when the video is gone', feedPage(['a', entryOf('c')]), '原视频已不可用，未恢复弹幕草稿', ''],
])('brings a writer who had to sign in back %s', async (_name, list, toast, draft) => {
  page.feed.onActiveIndex(1)
  await play(12)
  void page.feed.danmakuCompose('feed-b')
  void page.feed.danmakuSubmit('我也在看')
  expect(app.opened[0]).toMatch(/^\/pages\/auth\/login\?/)
  page.hide()
  app.signIn('ana')
  app.server.pages = { '': list }
  page.show()
  await pass(1000)
  expect([app.toast(), state().draft, state().composerOpen]).toEqual([toast, draft, draft !== ''])
  if (!draft) return
  // The seek back waits for a player with a known duration. This report supplies one, and 12 s
  // lies within its 60.
  await play(1)
  expect(page.feed.playback.command.value).toMatchObject({ positionSeconds: 12 })
  expect(page.feed.activeIndex.value).toBe(2)
})
