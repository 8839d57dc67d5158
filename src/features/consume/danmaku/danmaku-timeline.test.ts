/*
 * Drives the danmaku timeline through whole playbacks, with the player, the server and the
 * viewer's choice played by plain objects that a test changes between steps. What enters the
 * screen comes back through onActiveChange, questions to the server are collected in asked and
 * realtime connections in subscriptions. Playback position and the fake clock are independent:
 * play and tick move the first, advancing the timers the second. Advancing by zero milliseconds
 * lets answers that are already under way arrive.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createListeners } from '@/lib/listeners'
import type { DanmakuItem, DanmakuReceipt } from './danmaku-records'
import type { DanmakuHistoryQuery, DanmakuSubscription } from './danmaku-requests'
import { createDanmakuTimeline, type ActiveDanmaku } from './danmaku-timeline'

/**
 * The content is the id, which by default tells the position, so a text such as "d8000" says which
 * danmaku flew.
 */
const itemAt = (playbackMs: number, danmakuId = `d${playbackMs}`): DanmakuItem => ({
  danmakuId,
  playbackMs,
  content: danmakuId,
  actorRole: 'audience',
  createdAt: '2026-11-02T08:00:00Z',
})
const receiptOf = (item: DanmakuItem): DanmakuReceipt => ({ danmakuId: item.danmakuId, item, deduplicated: false })
const eventOf = (item: DanmakuItem) => ({ eventId: item.danmakuId, sequence: 1, kind: 'danmaku.created', item })

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A video whose player, server and viewer's choice the test plays. */
function openVideo({ items = [] as DanmakuItem[], atMs = 0 } = {}) {
  const asked: string[] = []
  const subscriptions: (DanmakuSubscription & { isOpen: boolean })[] = []
  const server = {
    isDown: false,
    pageSize: 100,
    delayMs: 0,
    lastPageNames: (_page: string | null | undefined) => null as string | null,
  }
  const player = { positionMs: atMs, isAdvancing: true }
  const choice = { enabled: true, hydrated: true }
  const listeners = createListeners()
  let shown: readonly ActiveDanmaku[] = []

  const timeline = createDanmakuTimeline({
    releaseId: 'r1',
    episodeId: 'e1',
    // With this fixed value the waits between retries come out at exactly 1000 and 2000 ms, which
    // tests below check to the millisecond.
    random: () => 0.5,
    positionMs: () => player.positionMs,
    clockAdvancing: () => player.isAdvancing,
    onActiveChange: (active) => (shown = active),
    preference: {
      getSnapshot: () => choice,
      subscribe: listeners.add,
    },
    transport: {
      async history({ fromMs, toMs, cursor }: DanmakuHistoryQuery) {
        asked.push(`${fromMs}-${toMs}`)
        if (server.isDown) throw new Error('down')
        if (server.delayMs) await new Promise((resolve) => setTimeout(resolve, server.delayMs))
        // A null cursor becomes 0, the first page. With three danmaku in the window and a page
        // size of 2, that page names "2" as the next one, and the second page is the last.
        const start = Number(cursor)
        const window = items.filter(({ playbackMs }) => playbackMs >= fromMs && playbackMs <= toMs)
        const end = start + server.pageSize
        return {
          items: window.slice(start, end),
          nextCursor: end < window.length ? String(end) : server.lastPageNames(cursor),
          realtime: { streamId: 's', cursorScope: 'c', afterSequence: 0 },
        }
      },
      subscribe(subscription) {
        // Closed connections stay in the list, so a test can count them and still call their
        // callbacks.
        const opened = { ...subscription, isOpen: true }
        subscriptions.push(opened)
        return () => void (opened.isOpen = false)
      },
    },
  })

  return {
    timeline,
    asked,
    subscriptions,
    server,
    player,
    texts: () => shown.map(({ content }) => content),
    shown: () => shown,
    /** Gives what is on screen after each step, in which earlier danmaku have left it. */
    play: (...positions: number[]) =>
      positions.map((positionMs) => {
        // Set before the tick, because the timeline also asks the player for its position when it
        // reloads.
        player.positionMs = positionMs
        for (const { renderId } of shown) timeline.removeActive(renderId)
        timeline.tick(positionMs)
        return shown.map(({ content }) => content).join(' ')
      }),
    choose(enabled: boolean) {
      choice.enabled = enabled
      listeners.tell()
    },
    endSubscription: () => subscriptions.at(-1)?.onDisconnect(),
  }
}

it('shows each danmaku at its second, and again after going back', async () => {
  // 3999.6 rounds to 4000, and the window runs from one second before that to 30 seconds after it.
  // The two danmaku at 5000 come in the order of their ids, not in that of the answer.
  const { timeline, asked, play } = openVideo({
    items: [itemAt(5000, 'b'), itemAt(5000, 'a'), itemAt(8000)],
    atMs: 3999.6,
  })
  await timeline.start()
  expect(asked).toEqual(['3000-34000'])
  expect(play(4500, 5250, 5500, 8000)).toEqual(['', 'a b', '', 'd8000'])
  timeline.seek(4900)
  expect(play(5100, 8100)).toEqual(['a b', 'd8000'])
  // A loop starts the video anew without a word.
  expect(play(0, 5000)).toEqual(['', 'a b'])
})

it('takes a page that names itself for the last one', async () => {
  const { timeline, asked, server, play } = openVideo({ items: [itemAt(1000), itemAt(2000)] })
  // The first page names "1", and the page asked for with "1" names "1" again. Following it would
  // load the same page without end.
  Object.assign(server, { pageSize: 1, lastPageNames: (page: string) => page })
  await timeline.start()
  expect([asked.length, play(1000, 2000)]).toEqual([2, ['d1000', 'd2000']])
})

it('has the beginning, too, when a video that was joined in the middle loops', async () => {
  const { timeline, asked, server, play } = openVideo({ items: [itemAt(2000), itemAt(41_000)], atMs: 40_000 })
  await timeline.start()
  expect(play(41_500)).toEqual(['d41000'])
  server.isDown = true
  // The jump from 41500 to 0 arrives as an ordinary tick, without a seek. The question it causes
  // fails, which starts a wait of one second.
  play(0, 250, 500)
  await vi.advanceTimersByTimeAsync(0)
  server.isDown = false
  // One question, though the clock ticks on; the next one waits.
  play(750, 1000)
  await vi.advanceTimersByTimeAsync(1000)
  // With the wait over, this tick asks for 30 seconds that begin one second back, at 250, so the
  // danmaku at 2000 is still in time.
  play(1250)
  await vi.advanceTimersByTimeAsync(0)
  expect(asked).toEqual(['39000-70000', '0-30000', '250-30250'])
  expect(play(2250)).toEqual(['d2000'])
})

it('does not bring up what was loaded too late, until the viewer goes back', async () => {
  const { timeline, subscriptions, play } = openVideo({ atMs: 8000 })
  await timeline.start()
  // Playback is at 8000, so the danmaku for 5000 is late: it is kept for a seek back, but must not
  // fly at 8500.
  subscriptions[0]?.onEvents([eventOf(itemAt(5000)), eventOf(itemAt(9000))])
  expect(play(8500, 9500)).toEqual(['', 'd9000'])
  timeline.seek(4000)
  expect(play(5000)).toEqual(['d5000'])
})

it('uses its two lanes in turn, across seeks', async () => {
  const { timeline, shown } = openVideo({ items: [1000, 1001, 1002].map((at) => itemAt(at)) })
  await timeline.start()
  const flights = () => shown().map(({ lane, durationSeconds }) => `${lane}: ${durationSeconds} s`)
  timeline.tick(2000)
  // Three danmaku in one tick take lanes 0, 1 and 0. The turn outlives the seek that clears the
  // screen, so the next one gets lane 1.
  expect(flights()).toEqual(['0: 10 s', '1: 12 s', '0: 10 s'])
  timeline.seek(0)
  expect(flights()).toEqual([])
  timeline.tick(1000)
  expect(flights()).toEqual(['1: 12 s'])
})

it('lets pass what comes due while danmaku are switched off', async () => {
  const { timeline, play, choose, texts } = openVideo({ items: [1000, 2000, 3000].map((at) => itemAt(at)) })
  await timeline.start()
  play(1500)
  // Switching off empties the screen without waiting for a tick. The tick at 2500 still moves the
  // timeline past 2000, so that danmaku is not made up for at 2600.
  choose(false)
  expect(texts()).toEqual([])
  expect(play(2500)).toEqual([''])
  choose(true)
  expect(play(2600, 3500)).toEqual(['', 'd3000'])
})

it('loads on in time, in windows of several pages', async () => {
  const { timeline, asked, server, play } = openVideo({
    items: [20_000, 21_000, 29_000, 45_000].map((at) => itemAt(at)),
  })
  server.pageSize = 2
  await timeline.start()
  expect(asked).toEqual(['0-30000', '0-30000'])
  // The next window is asked for well before the loaded one ends at 30000, and once for all of
  // these ticks.
  play(19_000, 20_000, 20_250)
  await vi.advanceTimersByTimeAsync(0)
  expect(asked.slice(2)).toEqual(['30000-60000'])
  expect(play(30_000, 45_000)).toEqual(['d21000 d29000', 'd45000'])
})

it('asks a server in trouble less and less often', async () => {
  const { timeline, asked, server, play } = openVideo()
  await timeline.start()
  server.isDown = true
  // Forty steps of 250 ms move playback and clock together. The questions fall at about 0, 1, 3
  // and 7 seconds; the next has to wait 8 more, beyond the ten seconds of this loop.
  for (let second = 0; second < 10; second += 0.25) {
    play(20_000 + second * 1000)
    await vi.advanceTimersByTimeAsync(250)
  }
  // At once, then after 1, 2 and 4 seconds.
  expect(asked.slice(1)).toEqual(Array(4).fill('30000-60000'))
  server.isDown = false
  await vi.advanceTimersByTimeAsync(8000)
  play(30_000, 30_250)
  await vi.advanceTimersByTimeAsync(0)
  expect(asked.slice(5)).toEqual(['30000-60000'])
})

it('comes back when the connection to new danmaku ends, also after a seek', async () => {
  const { timeline, subscriptions, endSubscription } = openVideo()
  await timeline.start()
  // The seek loads anew, and its answer carries a realtime cursor as well, yet the open connection
  // stays and no second one is made.
  timeline.seek(10_000)
  await vi.advanceTimersByTimeAsync(0)
  expect(subscriptions).toHaveLength(1)
  endSubscription()
  await vi.advanceTimersByTimeAsync(999)
  expect(subscriptions).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(subscriptions).toHaveLength(2)
  // The reload has finished with it, so the next wait is the shortest again.
  endSubscription()
  await vi.advanceTimersByTimeAsync(1000)
  expect(subscriptions).toHaveLength(3)
})

it('waits longer when the new connection ends before its danmaku are loaded', async () => {
  const { timeline, subscriptions, endSubscription, server } = openVideo({
    items: [1000, 2000].map((at) => itemAt(at)),
  })
  await timeline.start()
  // From here a reload takes two pages of 500 ms each. The subscription opens with the first page
  // and ends before the second has come, so it does not count as a working one: the wait grows to
  // 2000 ms, and the third subscription opens 500 ms after that.
  Object.assign(server, { pageSize: 1, delayMs: 500 })
  endSubscription()
  await vi.advanceTimersByTimeAsync(1000 + 500)
  expect(subscriptions).toHaveLength(2)
  endSubscription()
  await vi.advanceTimersByTimeAsync(2000 + 499)
  expect(subscriptions).toHaveLength(2)
  await vi.advanceTimersByTimeAsync(1)
  expect(subscriptions).toHaveLength(3)
})

it('is silent while it is hidden', async () => {
  const { timeline, asked, subscriptions, play, endSubscription } = openVideo({ items: [itemAt(1000)] })
  await timeline.start()
  play(1000)
  timeline.hide()
  // The end of a connection that hide has already closed must not start a retry, so a minute later
  // there is still just one question.
  endSubscription()
  expect(play(25_000)).toEqual([''])
  await vi.advanceTimersByTimeAsync(60_000)
  expect([asked.length, subscriptions.map(({ isOpen }) => isOpen)]).toEqual([1, [false]])
  await timeline.show()
  expect(asked[1]).toBe('24000-55000')
  expect(subscriptions[1]?.isOpen).toBe(true)
  timeline.dispose()
  expect(subscriptions[1]?.isOpen).toBe(false)
})

it('drops what arrives for a place that playback has left', async () => {
  const { timeline, subscriptions, play } = openVideo({ items: [itemAt(1000)] })
  // Not awaited yet, so that hide comes while the question is under way. The promise still
  // fulfils, but the answer opens no subscription.
  const starting = timeline.start()
  timeline.hide()
  await starting
  expect(subscriptions).toEqual([])
  expect(play(2000)).toEqual([''])
})

const own = { clientMessageId: 'cm-1', content: '我的', playbackMs: 1000 }
const stored = { ...itemAt(1000, 'stored'), content: '我的' }

it("shows the viewer's own danmaku at once, and only once when it also comes back from the server", async () => {
  const { timeline, shown, subscriptions, player } = openVideo({ atMs: 1000 })
  await timeline.start()
  player.positionMs = 1000
  timeline.addOwnPending(own)
  expect(shown()).toMatchObject([{ content: '我的', pending: true }])
  const [{ renderId } = { renderId: '' }] = shown()

  // Settling keeps the renderId, so it stays the same entry on screen, now under the server's id.
  // The receipt and the event both bring that id, and the tick must not add it again.
  timeline.settleOwnSend('cm-1', receiptOf(stored))
  expect(shown()).toMatchObject([{ renderId, danmakuId: 'stored', pending: false }])
  subscriptions[0]?.onEvents([eventOf(stored)])
  timeline.tick(1250)
  expect(shown()).toHaveLength(1)
})

it('keeps one of the two when the server was faster than its own answer', async () => {
  const { timeline, shown, subscriptions } = openVideo({ atMs: 1000 })
  await timeline.start()
  timeline.addOwnPending(own)
  // Nothing in the event links it to cm-1, so the tick shows it as a second danmaku. The receipt
  // reveals that both are one, and the viewer's own stays.
  subscriptions[0]?.onEvents([eventOf(stored)])
  timeline.tick(1250)
  expect(shown()).toHaveLength(2)
  timeline.settleOwnSend('cm-1', receiptOf(stored))
  expect(shown()).toMatchObject([{ danmakuId: 'stored', own: true, pending: false }])
})

it("brings the viewer's own danmaku as theirs once the video goes on, though it was stored before", async () => {
  const { timeline, shown, subscriptions, player } = openVideo({ atMs: 1000 })
  await timeline.start()
  // While the video is paused the own danmaku is held, and the receipt settles it there. The tick
  // releases it before showing what is due, so the event's copy does not take its place.
  player.isAdvancing = false
  timeline.addOwnPending(own)
  subscriptions[0]?.onEvents([eventOf(stored)])
  timeline.settleOwnSend('cm-1', receiptOf(stored))
  player.isAdvancing = true
  timeline.tick(1250)
  expect(shown()).toMatchObject([{ danmakuId: 'stored', own: true, pending: false }])
})

it('holds an own danmaku while the video is paused, and forgets it when it could not be sent', async () => {
  const { timeline, texts, player } = openVideo({ atMs: 1000 })
  await timeline.start()
  player.isAdvancing = false
  timeline.addOwnPending(own)
  timeline.addOwnPending({ ...own, clientMessageId: 'cm-2', content: '没发出去' })
  // A failed sending removes a danmaku that is still held, so it never flies; the same call below
  // takes one off that is already on screen.
  timeline.settleOwnSend('cm-2', null)
  expect(texts()).toEqual([])
  player.isAdvancing = true
  timeline.tick(1250)
  expect(texts()).toEqual(['我的'])
  timeline.settleOwnSend('cm-1', null)
  expect(texts()).toEqual([])
})
