/*
 * Drives the HTTP adapter against a small server made of an event list and a table of answers, on
 * fake timers. `openAdapter` gives the adapter together with everything a test counts: the paths
 * asked for, the sequences heard and the disconnects. Tests that expect events fetch the snapshot
 * first, because the adapter learns from it which projection to let through.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { at, sampleProgram, sampleSnapshot, START_MS } from '../../../../tests/support/sample-evening'
import type { EventCursor } from './live-session'
import { createPremiereLiveHttpAdapter, type LiveAdapterOptions } from './live-adapter'

beforeEach(() => vi.useFakeTimers({ now: START_MS }))
afterEach(() => vi.useRealTimers())

const program = sampleProgram(['promo', 10], ['episode_clip', 60])
const cursor: EventCursor = { streamId: 'premiere:p1', cursorScope: 'scope', afterSequence: 0 }
/**
 * An event that the reader of premiere p1 accepts, unless `changes` spoils it.
 */
const eventOf = (sequence: number, changes: object = {}) => ({
  eventId: `e${sequence}`,
  premiereId: 'p1',
  sequence,
  kind: 'premiere.flower',
  projectionVersion: 'v1',
  ...changes,
})

/** A server with this many events; `answers` holds what else it says. */
function openAdapter(events: object[] = [], options: LiveAdapterOptions = {}) {
  // Every request to the client in order, snapshot and program included, so the expected lengths
  // count those too.
  const paths: string[] = []
  const answers: Record<string, unknown> = { 'live-snapshot': sampleSnapshot(program, 5), program: { items: program } }
  const client = {
    async request(path: string) {
      paths.push(path)
      const query = new URLSearchParams(path.split('?')[1])
      const after = Number(query.get('afterSequence'))
      const name = path.replace(/^.*\/p1\//, '')
      // The sequence serves as an index, which works because the lists are numbered from 1 without
      // gaps: after 100, the slice begins with event 101.
      const data = path.includes('/events') ? { items: events.slice(after, after + 100) } : answers[name]
      // Stands for a server that refuses; the adapter sees a rejected request.
      if (!data) throw new Error(`nothing at ${path}`)
      return { data, status: 200, requestId: '', headers: { get: () => null } }
    },
  }
  const adapter = createPremiereLiveHttpAdapter({ client, session: { getAccessToken: () => 't' }, ...options })
  const heard: number[] = []
  const onDisconnect = vi.fn()
  const follow = () =>
    adapter.subscribeEvents(cursor, {
      onEvents: (list) => void heard.push(...list.map(({ sequence }) => sequence)),
      onDisconnect,
    })
  return { adapter, answers, paths, heard, follow, onDisconnect }
}

it('has 250 waiting events within a second, and then asks every three', async () => {
  const { adapter, heard, follow, paths } = openAdapter(Array.from({ length: 250 }, (_, index) => eventOf(index + 1)))
  await adapter.fetchSnapshot('p1')
  follow()
  await vi.advanceTimersByTimeAsync(1000)
  // Four requests: the snapshot, then pages of 100, 100 and 50. The last page isn't full, so the
  // hurry ends there.
  expect([heard.length, heard.at(-1), paths.length]).toEqual([250, 250, 4])
  await vi.advanceTimersByTimeAsync(6000)
  // Two more, one interval and two intervals after the last page.
  expect(paths).toHaveLength(6)
})

it('gets past a hundred events of an earlier projection', async () => {
  // The first page holds nothing but events of v0. It must still move the cursor to 100, or the
  // reader would ask for the same page for ever.
  const old = Array.from({ length: 130 }, (_, index) => eventOf(index + 1, { projectionVersion: 'v0' }))
  const { adapter, heard, follow } = openAdapter([...old, eventOf(131)])
  await adapter.fetchSnapshot('p1')
  follow()
  await vi.advanceTimersByTimeAsync(100)
  expect(heard).toEqual([131])
})

it('tells once that the line broke, and nothing after it was stopped', async () => {
  // Sequence 0 is below the lowest one allowed, so the whole page fails to decode.
  const broken = openAdapter([eventOf(0)])
  broken.follow()
  const stop = broken.follow()
  stop()
  await vi.advanceTimersByTimeAsync(10_000)
  // Both subscriptions had sent their first request, but only the one that wasn't stopped tells of
  // the failure, and neither asks again.
  expect([broken.onDisconnect.mock.calls.length, broken.paths.length]).toEqual([1, 2])
  const disposed = openAdapter([eventOf(1)])
  await disposed.adapter.fetchSnapshot('p1')
  disposed.follow()
  disposed.adapter.dispose()
  await vi.advanceTimersByTimeAsync(10_000)
  // The snapshot and one poll. Its answer came after `dispose`, so the event in it is not passed
  // on.
  expect([disposed.heard, disposed.paths.length]).toEqual([[], 2])
})

// Too short a wish is raised to the lowest interval, too long a one is cut to the highest, and one
// that is no number gives the usual 3 seconds.
it.each([
  [100, 250],
  [60_000, 30_000],
  [Number.NaN, 3000],
])('asks every %s ms: in truth every %s', async (pollingIntervalMs, intervalMs) => {
  const { follow, paths } = openAdapter([], { pollingIntervalMs })
  follow()
  await vi.advanceTimersByTimeAsync(intervalMs - 1)
  // The first poll goes out at once; the interval counts only from its answer, which takes no fake
  // time here.
  expect(paths).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(paths).toHaveLength(2)
})

it('hears each event as it happens in a browser, and asks for them once the stream has broken', async () => {
  // The first chunk holds a frame without data, which is passed over, and then a whole event. The
  // second holds broken JSON, which is what ends the stream.
  const frames = [`event: x\n\ndata: ${JSON.stringify(eventOf(1))}\n\n`, 'data: {\n\n']
  const stream = new ReadableStream({
    // Once the frames are used up nothing is enqueued or closed, so the stream would otherwise
    // stay open.
    pull(controller) {
      const frame = frames.shift()
      if (frame) controller.enqueue(new TextEncoder().encode(frame))
    },
  })
  const fetchStream = vi.fn(async () => new Response(stream))
  vi.stubGlobal('fetch', fetchStream)
  const { adapter, follow, heard, onDisconnect, paths } = openAdapter([], {
    sseEnabled: true,
    baseUrl: 'https://api.test/',
  })
  await adapter.fetchSnapshot('p1')
  expect(adapter.transportMode()).toBe('sse')
  follow()
  await vi.advanceTimersByTimeAsync(100)
  expect([heard, onDisconnect.mock.calls.length, adapter.transportMode()]).toEqual([[1], 1, 'polling'])
  const address = 'https://api.test/api/v1/events/stream?streamId=premiere%3Ap1'
  expect(fetchStream).toHaveBeenCalledWith(expect.stringContaining(address), expect.anything())
  follow()
  await vi.advanceTimersByTimeAsync(100)
  // Still one fetch: the second subscription goes to the polling client. Its two paths are the
  // snapshot and the first poll.
  expect([fetchStream.mock.calls.length, paths.length]).toEqual([1, 2])
})

it('finds the film of an item that the program names, whatever the phone takes for the time', async () => {
  const { adapter, answers, paths } = openAdapter()
  const wanted = { premiereId: 'p1', programItemId: 'item-2', mediaId: 'film-2', mediaGeneration: 1, deliveryId: 'd1' }
  const sources = [{ quality: '720p', protocol: 'hls', url: 'https://media.test/a.m3u8' }]
  answers['program-items/item-2/playback-descriptor'] = {
    ...wanted,
    programItemType: 'episode_clip',
    descriptorId: 'x',
    issuedAt: at(0),
    audienceRef: 'a',
    purpose: 'premiere_program',
    expiresAt: at(60),
    defaultQuality: '720p',
    sources,
  }
  expect(await adapter.resolvePlaybackDescriptor(wanted)).toBeNull()
  // Without a program in memory the adapter answers null by itself and sends nothing.
  expect(paths).toEqual([])
  await adapter.fetchSnapshot('p1')
  await adapter.fetchProgram('p1')
  // The phone's clock is now an hour past the start, and the address must be accepted all the
  // same.
  vi.setSystemTime(START_MS + 3_600_000)
  expect(await adapter.resolvePlaybackDescriptor(wanted)).toMatchObject({ sourceUrl: sources[0]?.url })
  // The program names generation 1, so a wish for generation 2 finds no film.
  expect(await adapter.resolvePlaybackDescriptor({ ...wanted, mediaGeneration: 2 })).toBeNull()
})

it('knows where the stream of a program is', () => {
  const { adapter } = openAdapter([], { baseUrl: 'https://api.test/' })
  // The slash inside the id is encoded, and the one that ends the base address isn't doubled.
  const address = 'https://api.test/api/v1/premieres/p%2F1/stitched.m3u8'
  expect(adapter.resolveStitchedManifestUrl('p/1')).toBe(address)
  expect(adapter.resolveStitchedManifestUrl('p/1', true)).toBe(`${address}?fromStart=true`)
  expect(adapter.resolveStitchedManifestUrl(' ')).toBeNull()
})
