/*
 * Drives the runtime through an in-memory adapter under fake timers. `openRuntime` hands out a
 * `server` object whose fields later reads pick up, and keeps a log of reads and subscriptions. A
 * test connects, changes the server, then moves the clock past the next regular look, which comes
 * every 3 seconds. A full read takes snapshot, program and snapshot, so 300 ms when the two
 * snapshots agree.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sampleProgram, sampleSnapshot, START_MS } from '../../../tests/support/sample-evening'
import type { CommentAvatars } from './live/comment-avatars'
import type { LiveEventListener } from './live/event-decode'
import type { PremiereLiveAdapter } from './live/live-adapter'
import { decodeLiveSnapshot } from './live/live-decode'
import type { EventCursor } from './live/live-session'
import { decodeProgram } from './live/program-decode'
import { createPremiereLiveRuntime } from './live-runtime'

// The evening starts with the clock, so time passed since `START_MS` is also the position that
// `sampleSnapshot` is given.
beforeEach(() => vi.useFakeTimers({ now: START_MS }))
afterEach(() => vi.useRealTimers())

/**
 * The opening lasts 10 seconds, so a test that has passed 12 is in the clip.
 */
const program = sampleProgram(['opening_ceremony', 10], ['episode_clip', 600])
const eventOf = (sequence: number, changes: object = {}) => ({
  eventId: `e${sequence}`,
  premiereId: 'p1',
  sequence,
  kind: 'premiere.flower',
  projectionVersion: 'v1',
  payload: {},
  ...changes,
})

/** `server` is what the next reads find; a read takes 100 ms. */
function openRuntime(avatars?: CommentAvatars) {
  // `changes` holds for all later snapshots, while each snapshot takes one entry off
  // `nextChanges`, which wins over `changes`. Once that list is empty, `shift` gives undefined and
  // spreads to nothing.
  const server = {
    isDown: false,
    isSignedIn: true,
    changes: {} as object,
    nextChanges: [] as object[],
    events: [eventOf(0)],
  }
  const calls: string[] = []
  const subscriptions: { cursor: EventCursor; listener: LiveEventListener; isStopped: boolean }[] = []
  async function answer<T>(name: string, read: () => T): Promise<T> {
    // Logged before the wait, so a read that fails is counted too.
    calls.push(name)
    await new Promise((resolve) => setTimeout(resolve, 100))
    // Looked at after the wait: a read already under way fails as well when the server goes down.
    if (server.isDown) throw new Error('offline')
    return read()
  }
  const adapter: PremiereLiveAdapter = {
    isAuthenticated: () => server.isSignedIn,
    fetchSnapshot: (premiereId) =>
      answer('snapshot', () => {
        const changes = { premiereId, ...server.changes, ...server.nextChanges.shift() }
        return decodeLiveSnapshot(sampleSnapshot(program, (Date.now() - START_MS) / 1000, changes))
      }),
    fetchProgram: (premiereId) => answer('program', () => decodeProgram({ items: program }, premiereId)),
    pollEvents: ({ afterSequence }) =>
      answer('events', () => {
        const events = server.events.filter(({ sequence }) => sequence > afterSequence).slice(0, 100)
        return { events, lastSequence: events.at(-1)?.sequence ?? 0, isFull: events.length === 100 }
      }),
    subscribeEvents(cursor, listener) {
      const own = { cursor, listener, isStopped: false }
      subscriptions.push(own)
      // Stopping just sets a mark, which the tests read to see which subscription was given up.
      return () => void (own.isStopped = true)
    },
    resolvePlaybackDescriptor: async () => null,
    resolveStitchedManifestUrl: () => null,
    prepareStitchedManifest: async () => undefined,
    transportMode: () => 'polling',
    dispose: () => undefined,
  }
  const runtime = createPremiereLiveRuntime(adapter, avatars)
  const connect = async (premiereId = 'p1') => {
    // Not awaited: the promise can't settle until the fake clock moves, which the next line does.
    // 400 ms covers one full read.
    void runtime.connect({ premiereId })
    await vi.advanceTimersByTimeAsync(400)
  }
  return { server, calls, subscriptions, runtime, connect }
}
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)

it('counts a program only between two snapshots that agree', async () => {
  const { server, calls, runtime, connect } = openRuntime()
  // The first pair differs, so the runtime reads all three again. That second round ends at 600
  // ms, which is why it isn't connected at 400 but is at 700.
  server.nextChanges = [{ snapshotRevision: 'a' }, { snapshotRevision: 'b' }]
  await connect()
  expect(runtime.getSnapshot().connected).toBe(false)
  await pass(0.3)
  expect(runtime.getSnapshot()).toMatchObject({ connected: true, message: null, authoritativeRefreshEpoch: 1 })
  expect(calls.join(' ')).toBe('snapshot program snapshot snapshot program snapshot')
})

it('says that the server does not come to rest, and looks again', async () => {
  const { server, runtime, connect } = openRuntime()
  // Two rounds, a with b and c with d, both disagree, and then the runtime gives up until its next
  // look. By then the list is used up and the snapshots agree.
  server.nextChanges = ['a', 'b', 'c', 'd'].map((snapshotRevision) => ({ snapshotRevision }))
  await connect()
  await pass(0.6)
  expect(runtime.getSnapshot()).toMatchObject({ connected: false, message: '首映礼服务端快照在有限读取内不稳定' })
  await pass(3)
  expect(runtime.getSnapshot()).toMatchObject({ connected: true, message: null })
})

it('waits for somebody to sign in without asking the server', async () => {
  const { server, runtime, connect, calls } = openRuntime()
  server.isSignedIn = false
  await connect()
  // No visit is begun without a signed-in user, so no timer runs either; 10 seconds would
  // otherwise hold three looks.
  await pass(10)
  expect([runtime.getSnapshot().message, calls]).toEqual(['等待认证身份与服务端首映礼确认', []])
})

it('gets in by itself when the first connect was lost', async () => {
  const { server, runtime, connect } = openRuntime()
  server.isDown = true
  await connect()
  expect(runtime.getSnapshot()).toMatchObject({ connected: false, message: '首映礼服务暂不可用，未建立连接' })
  server.isDown = false
  await pass(3.5)
  expect(runtime.getSnapshot().connected).toBe(true)
})

it('keeps the film through 20 seconds without a network, and hears on where it had stopped', async () => {
  const { server, runtime, connect, subscriptions } = openRuntime()
  await connect()
  await pass(12)
  runtime.acceptEvents([eventOf(1), eventOf(2)])
  server.isDown = true
  // The subscription is older than 3 seconds, so the runtime tries a full read at once. That read
  // fails and sets the message expected after the 20 seconds.
  subscriptions[0]?.listener.onDisconnect()
  expect(runtime.getSnapshot().message).toBe('实时连接已中断，正在从服务端游标恢复')
  await pass(20)
  expect(runtime.getSnapshot()).toMatchObject({ connected: true, message: '未获得服务端首映礼恢复确认' })
  expect(runtime.getSnapshot().currentItem?.type).toBe('episode_clip')
  server.isDown = false
  await pass(3.5)
  expect(runtime.getSnapshot().message).toBeNull()
  // The second subscription goes on after event 2, the last one heard before the break.
  expect(subscriptions.map(({ cursor }) => cursor.afterSequence)).toEqual([0, 2])
})

it('hears each event once and in order, whatever is sent again', async () => {
  const { runtime, connect } = openRuntime()
  const heard: number[] = []
  runtime.subscribeEvents(({ sequence }) => heard.push(sequence))
  await connect()
  // 3 comes after 5 and is dropped for good, and 8 has a blank id. In the next batch 7 is a
  // repeat, and both 9s belong elsewhere, by version or by premiere. Refused events don't move
  // `lastSequence`, so it stays at 7.
  runtime.acceptEvents([eventOf(1), eventOf(5), eventOf(3), eventOf(7), eventOf(8, { eventId: ' ' })])
  runtime.acceptEvents([eventOf(7), eventOf(9, { projectionVersion: 'v0' }), eventOf(9, { premiereId: 'p2' })])
  expect([heard, runtime.getSnapshot().lastSequence]).toEqual([[1, 5, 7], 7])
})

it('begins to listen anew after the server was restarted', async () => {
  const { server, runtime, connect, subscriptions } = openRuntime()
  await connect()
  runtime.acceptEvents([eventOf(4)])
  // A new scope makes the next look drop the old subscription and open another, which still starts
  // from the last sequence heard, 4.
  server.changes = { cursorScope: 'next' }
  await pass(3.5)
  expect(subscriptions.map(({ cursor, isStopped }) => [cursor.cursorScope, cursor.afterSequence, isStopped])).toEqual([
    ['scope', 0, true],
    ['next', 4, false],
  ])
})

it('looks once a second, however many events come', async () => {
  const { calls, connect, subscriptions } = openRuntime()
  await connect()
  const before = calls.length
  for (let sequence = 1; sequence <= 20; sequence += 1) {
    subscriptions[0]?.listener.onEvents([eventOf(sequence)])
    await pass(0.05)
  }
  // Twenty batches arrive within one second. Reading again as soon as the last read ended would
  // make about ten reads of 100 ms.
  expect(calls.length - before).toBeLessThanOrEqual(2)
})

it('reads the program again when there is a new one', async () => {
  const { server, runtime, connect } = openRuntime()
  await connect()
  server.changes = { programRevision: 2 }
  void runtime.refreshSnapshotNow()
  // One call is enough: the snapshot shows another program revision, and the same loop goes
  // straight on to a full read, 100 + 300 ms in all. The epoch rises with full reads alone, hence
  // 2.
  await pass(0.5)
  expect(runtime.getSnapshot()).toMatchObject({ programRevision: 2, authoritativeRefreshEpoch: 2 })
})

it('drops what comes for a premiere that was left, and is silent once disposed', async () => {
  const { runtime, calls, connect } = openRuntime()
  const seen = new Set<string>()
  runtime.subscribe(({ premiereId }) => seen.add(premiereId))
  void runtime.connect({ premiereId: 'p0' })
  // Leaves p0 in the middle of its program read, whose answer then arrives after the visit has
  // ended.
  await pass(0.15)
  await connect()
  expect([...seen]).toEqual(['p1'])
  runtime.dispose()
  const before = calls.length
  // Time for ten regular looks, had the timer outlived `dispose`.
  await pass(30)
  expect(calls).toHaveLength(before)
  await expect(runtime.connect({ premiereId: 'p1' })).rejects.toThrow('premiere live runtime is disposed')
})

it('keeps a speech that ended while the state was read', async () => {
  const { server, runtime } = openRuntime()
  // The first snapshot is answered at 9.95 seconds, within the opening, and the second at 10.15,
  // when the clip is on. `nextChanges` gives the speech to the first one alone, so it is lost
  // unless the runtime carries it over from there.
  await pass(9.85)
  const stage = { audioDurationSeconds: 3, text: '你好', audioUrl: 'a' }
  server.changes = { stagePresentation: true }
  server.nextChanges = [{ stage }]
  void runtime.connect({ premiereId: 'p1' })
  await pass(1)
  const { currentItem, stageAdmission } = runtime.getSnapshot()
  expect(currentItem?.type).toBe('episode_clip')
  expect(stageAdmission).toMatchObject({ itemId: 'item-1', kind: 'opening', stage: { text: '你好' } })
})

it('brings the pictures of comments back with the line, in few reads', async () => {
  const restored: number[] = []
  const { server, calls, connect, runtime, subscriptions } = openRuntime({
    // The pictures reported as lost, out of order on purpose of the check below: they must come
    // back as 4, 7, 150. Event 152 is a comment too, but isn't among them.
    invalidate: () => [150, 7, 4],
    restore: (comments) => void restored.push(...comments.map(({ sequence }) => sequence)),
  })
  const isComment = (sequence: number) => [4, 7, 150, 152].includes(sequence)
  server.events = Array.from({ length: 160 }, (_, index) =>
    eventOf(index + 1, isComment(index + 1) ? { kind: 'premiere.comment' } : {}),
  )
  await connect()
  runtime.acceptEvents([eventOf(151)])
  // Lets the subscription grow older than 3 seconds, so that the disconnect brings an immediate
  // read instead of waiting for the regular look.
  await pass(4)
  subscriptions[0]?.listener.onDisconnect()
  await pass(1)
  expect(restored).toEqual([4, 7, 150])
  // From 4 to 150 is more than one page of 100 holds, so two reads are the fewest possible; one
  // for each comment would make three.
  expect(calls.filter((call) => call === 'events')).toHaveLength(2)
})
