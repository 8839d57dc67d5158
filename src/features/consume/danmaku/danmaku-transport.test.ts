/*
 * Checks the transport from outside: which paths it asks for, what a subscriber hears and which
 * answers it refuses. connect gives it a client that hands out prepared answers in order and notes
 * each path, and listen subscribes and writes down the sequence numbers, then "end" on a
 * disconnect. Time is faked, so polling intervals can be checked to the millisecond. The stream
 * goes through the global fetch and not through the client, so its requests don't appear in asked.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DanmakuEvent } from './danmaku-records'
import { createDanmakuTransport, type DanmakuTransportOptions } from './danmaku-transport'

const item = {
  danmakuId: 'd1',
  playbackMs: 5000,
  content: '来了',
  actorRole: 'audience',
  createdAt: '2026-11-02T08:00:00Z',
}
const eventOf = (sequence: number, kind = 'danmaku.created') => ({
  eventId: `e${sequence}`,
  sequence,
  kind,
  payload: item,
})
const realtime = { streamId: 's', cursorScope: 'vod', afterSequence: 5 }
const history = { items: [item], nextCursor: null, realtime }
/**
 * The space and the slash must reach the path encoded, or the slash would split the id into two
 * segments.
 */
const episode = { releaseId: 'r 1', episodeId: 'e/1' }
const window = { fromMs: 0, toMs: 30_000, cursor: null }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A transport whose server gives these answers, one after the other. A function is called for its answer. */
function connect(answers: unknown[], options: DanmakuTransportOptions = {}) {
  const asked: string[] = []
  async function request(path: string) {
    asked.push(path)
    // Once the answers have run out this is undefined, which a poll takes as a broken answer and
    // ends the subscription.
    const answer = answers.shift()
    const data: unknown = typeof answer === 'function' ? await answer() : answer
    return { data, status: 200, requestId: '', headers: { get: () => null } }
  }
  return { asked, transport: createDanmakuTransport({ client: { request }, ...options }) }
}

function listen(transport: ReturnType<typeof createDanmakuTransport>) {
  const heard: (number | 'end')[] = []
  const stop = transport.subscribe({
    cursor: realtime,
    onEvents: (events: readonly DanmakuEvent[]) => heard.push(...events.map(({ sequence }) => sequence)),
    onDisconnect: () => heard.push('end'),
  })
  return { heard, stop }
}

it('asks for what is newer than everything it has heard', async () => {
  // The events come out of order. The next poll continues after 12, the highest sequence, and not
  // after 9, the last in the list, which would bring 12 again.
  const { asked, transport } = connect([{ items: [eventOf(7), eventOf(12), eventOf(9)] }, { items: [] }])
  const { heard, stop } = listen(transport)
  await vi.advanceTimersByTimeAsync(3000)
  stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(asked).toEqual([
    '/api/v1/events?streamId=s&afterSequence=5&cursorScope=vod&limit=100',
    '/api/v1/events?streamId=s&afterSequence=12&cursorScope=vod&limit=100',
  ])
  expect(heard).toEqual([7, 12, 9])
})

it('never has two polls under way, and hears nothing after it was stopped', async () => {
  // The answer takes 5000 ms, longer than the interval of 3000. The wait begins when it has
  // arrived, so the second poll starts at 8000: one question at 7900, two at 8100. Its answer
  // would come at 13000, after the stop, so 6 is heard once.
  const slowly = () => new Promise((resolve) => setTimeout(resolve, 5000, { items: [eventOf(6)] }))
  const { asked, transport } = connect([slowly, slowly])
  const { heard, stop } = listen(transport)
  await vi.advanceTimersByTimeAsync(7900)
  expect(asked).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(200)
  expect(asked).toHaveLength(2)
  stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(heard).toEqual([6])
})

// A list that is no list, an event with a field that was not agreed on, and no answer at all. None
// of them is tried again, even after a minute.
it.each([{ items: 'none' }, { items: [{ ...eventOf(6), payload: { ...item, userId: 'u' } }] }, undefined])(
  'ends at an answer like %j, and says so once',
  async (answer) => {
    const { asked, transport } = connect([answer])
    const { heard } = listen(transport)
    await vi.advanceTimersByTimeAsync(60_000)
    expect(heard).toEqual(['end'])
    expect(asked).toHaveLength(1)
  },
)

// Too short and too long intervals are moved to the limits of 250 and 30000 ms, fractions are cut
// off, and what is not a number gives the default of 3000.
it.each([
  [100, 250],
  [60_000, 30_000],
  [1234.9, 1234],
  [Number.NaN, 3000],
])('polls every %d ms as every %d ms', async (pollingIntervalMs, intervalMs) => {
  const { asked, transport } = connect([{ items: [] }, { items: [] }], { pollingIntervalMs })
  const { stop } = listen(transport)
  await vi.advanceTimersByTimeAsync(intervalMs - 1)
  expect(asked).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(asked).toHaveLength(2)
  stop()
})

it('reads a stream, however it is cut into pieces, and polls once it has ended', async () => {
  // A comment line, both kinds of line ending, and an event whose JSON is spread over two data
  // lines, which the reader has to join again.
  const sent =
    `: hello\n\ndata: ${JSON.stringify(eventOf(6))}\r\n\r\n` +
    `event: message\ndata:  {"eventId": "e7", "sequence": 7,\ndata: "kind": "danmaku.deleted😭"}\n\n`
  // Single bytes cut the four bytes of the emoji and the line endings apart, so the reader must
  // keep an unfinished character or line until the rest arrives.
  const pieces = Array.from(new TextEncoder().encode(sent), (byte) => Uint8Array.of(byte))
  const body = new ReadableStream({
    pull: (controller) => {
      const piece = pieces.shift()
      if (piece) controller.enqueue(piece)
      else controller.close()
    },
  })
  const fetcher = vi.fn(async () => new Response(body))
  vi.stubGlobal('fetch', fetcher)
  const { asked, transport } = connect([{ items: [] }], {
    sseEnabled: true,
    baseUrl: 'https://api.test/',
    session: { getAccessToken: () => 'token' },
  })
  const { heard } = listen(transport)
  await vi.waitFor(() => expect(heard).toEqual([6, 7, 'end']))
  expect(fetcher).toHaveBeenCalledWith(
    'https://api.test/api/v1/events/stream?streamId=s&afterSequence=5&cursorScope=vod&live=true',
    expect.objectContaining({ headers: { Accept: 'text/event-stream', Authorization: 'Bearer token' } }),
  )
  expect(asked).toEqual([])
  // The first stream has ended, so this second subscription goes to the client at once, though
  // streaming is still switched on.
  listen(transport).stop()
  expect(asked).toHaveLength(1)
})

it('reads the danmaku of a window', async () => {
  const { asked, transport } = connect([history])
  expect(await transport.history({ ...episode, ...window })).toEqual(history)
  // The null cursor of a first page is left out of the query.
  expect(asked).toEqual(['/api/v1/releases/r%201/episodes/e%2F1/danmaku?fromMs=0&toMs=30000'])
})

it('asks nothing when it is not clear which video is meant', async () => {
  const { asked, transport } = connect([])
  const query = { ...window, releaseId: 'r1' }
  // First neither id, then both; each is refused before a request is made.
  for (const video of [{}, { episodeId: 'e1', videoMediaId: 'm1' }]) {
    await expect(transport.history({ ...query, ...video })).rejects.toThrow('one danmaku timeline identity is required')
  }
  expect(asked).toEqual([])
})

it.each([
  [{ ...history, total: 1 }, 'danmaku history unexpected field: total'],
  [{ items: [], realtime }, 'danmaku history.nextCursor is missing'],
  [{ ...history, nextCursor: 5 }, 'danmaku history.nextCursor must be a string or null'],
  [
    { ...history, items: [item, { ...item, actorRole: 'admin' }] },
    'danmaku history.items[1].actorRole must be audience|creator',
  ],
  [
    { ...history, items: [{ ...item, createdAt: '2026-11-02' }] },
    'danmaku history.items[0].createdAt must be an ISO instant',
  ],
])('takes no history that is not as agreed: %j', async (answer, message) => {
  await expect(connect([answer]).transport.history({ ...episode, ...window })).rejects.toThrow(message)
})
