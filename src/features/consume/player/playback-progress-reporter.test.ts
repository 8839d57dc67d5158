/*
 * Checks the progress reporter against a small fake server, and the sequence store against a map
 * in place of the storage. Time is faked, so intervals and slow answers pass only through `pass`.
 * Most reporter tests track a position, flush or let time go by, then compare what was sent with
 * what the server kept.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { BEGUN_LAST_KEY } from '@/platform/sparable-keys'
import { createProgressSequenceStore } from '../content/progress-sequence-store'
import { createPlaybackProgressReporter, type PlaybackProgressReport } from './playback-progress-reporter'

/**
 * Has to match the key that the reporter builds for release `rain` and episode `e1`.
 */
const KEY = 'lumo.playback.progress.sequence.rain.e1'
let stored: Map<string, unknown>

beforeEach(() => {
  vi.useFakeTimers()
  stored = new Map()
})
afterEach(() => void vi.useRealTimers())

/**
 * Each call makes a new store over the same map, which is how a restart is imitated.
 */
const openStore = () =>
  createProgressSequenceStore({
    get: <T>(key: string) => stored.get(key) as T,
    set: (key, value) => void stored.set(key, value),
  })

/** A server that takes `delayMs` for each answer. What it accepts counts as the viewer's place. */
function watch({ answers = [] as boolean[], delayMs = 0 } = {}) {
  const sent: PlaybackProgressReport[] = []
  const server = { position: 0 }
  const reporter = createPlaybackProgressReporter({
    releaseId: 'rain',
    componentId: 'e1',
    mediaGeneration: 2,
    sequenceStore: openStore(),
    async submit(report) {
      sent.push(report)
      if (delayMs) await new Promise((resolve) => setTimeout(resolve, delayMs))
      // Answers are used up in order; once they run out, every report is accepted.
      const isAccepted = answers.shift() ?? true
      if (isAccepted) server.position = report.positionSeconds
      return isAccepted
    },
  })
  return { reporter, sent, server, positions: () => sent.map(({ positionSeconds }) => positionSeconds) }
}

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

it('reports the latest place every five seconds, and only when there is a new one', async () => {
  const { reporter, positions } = watch()
  // Position 0 equals what counts as acknowledged at the start, so this flush sends nothing.
  await reporter.flush('pause')
  for (const position of [1, 2, Number.NaN, -1, 3]) reporter.trackPosition(position)
  // The timer runs from the first tracked position, and later ones don't postpone it. NaN and -1
  // are ignored, which leaves 3 to be sent at 5000 ms.
  await pass(4999)
  expect(positions()).toEqual([])
  await pass(1)
  expect(positions()).toEqual([3])
  await pass(20_000)
  expect(positions()).toEqual([3])
  reporter.trackPosition(4)
  await reporter.flush('pause')
  expect(positions()).toEqual([3, 4])
  reporter.dispose()
})

it.each(['ended', 'dispose'] as const)(
  'leaves the last second with the server when the episode is left while a report is on its way (%s)',
  async (reason) => {
    const { reporter, server, positions } = watch({ delayMs: 300 })
    // 40 is on its way when 41 is tracked. The last flush waits 300 ms for the first answer, then
    // sends 41, although `dispose` was called in between.
    reporter.trackPosition(40)
    void reporter.flush('pause')
    reporter.trackPosition(41)
    const isDone = reporter.flush(reason)
    reporter.dispose()
    await pass(1000)
    await isDone
    expect([server.position, positions()]).toEqual([41, [40, 41]])
  },
)

it('sends a report that was made in the very moment of leaving', async () => {
  const { reporter, server } = watch()
  reporter.trackPosition(12)
  const isDone = reporter.flush('dispose')
  reporter.dispose()
  await isDone
  expect(server.position).toBe(12)
  // After `dispose` neither tracking nor flushing has an effect, so the server stays at 12.
  reporter.trackPosition(13)
  await reporter.flush('ended')
  await pass(10_000)
  expect(server.position).toBe(12)
})

it('sends the report on which the episode is left again when its answer was lost', async () => {
  const { reporter, sent } = watch({ delayMs: 300, answers: [false] })
  reporter.trackPosition(40)
  void reporter.flush('pause')
  void reporter.flush('dispose')
  reporter.dispose()
  await pass(1000)
  // Both entries are equal down to the event id and the sequence, so it is one report sent twice.
  expect(sent).toEqual([sent[0], sent[0]])
})

it('sends a refused report again as the same one, and gives a place up after three failures', async () => {
  const { reporter, sent } = watch({ answers: [false, false, false] })
  reporter.trackPosition(12)
  await pass(30_000)
  // The attempts fall at 5, 10 and 15 seconds; the remaining time up to 30 brings no fourth.
  expect(sent).toHaveLength(3)
  expect(new Set(sent.map(({ clientEventId, sequence }) => `${clientEventId} ${sequence}`)).size).toBe(1)
  // The same place again doesn't lift the giving up; only a different one, 13, does.
  reporter.trackPosition(12)
  await pass(10_000)
  expect(sent).toHaveLength(3)
  reporter.trackPosition(13)
  await pass(5000)
  // The three attempts at 12 shared sequence 1, so 13 gets 2.
  expect(sent.at(-1)).toMatchObject({ positionSeconds: 13, sequence: 2 })
  reporter.dispose()
})

it('takes a server that can not be reached for one that refused', async () => {
  const submit = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue(true)
  const ids = { releaseId: 'rain', componentId: 'e1', mediaGeneration: 2 }
  const reporter = createPlaybackProgressReporter({ ...ids, submit, sequenceStore: openStore() })
  reporter.trackPosition(5)
  // The rejection counts as a failure and keeps the report, which the flush after it sends again.
  await reporter.flush('background')
  await reporter.flush('ended')
  reporter.dispose()
  expect(submit).toHaveBeenCalledTimes(2)
  expect(reporter.playbackSessionId).toMatch(/^pb-rain-e1-g2-[\da-z]+-[\da-z]{8}$/)
})

// Each row holds the stored value and the number expected next. Text that is no number and
// negatives start at 1, and fractions are rounded down: 4.8 counts as 4 and gives 5.
it.each([
  ['7', 8],
  ['', 1],
  ['abc', 1],
  [-3, 1],
  ['4.8', 5],
])('goes on counting after a restart that left %j', (left, next) => {
  stored.set(KEY, left)
  expect(openStore().next(KEY)).toBe(next)
  // A fresh store finds the number that the one before wrote.
  expect(openStore().next(KEY)).toBe(next + 1)
})

// Storage reads 7 forever and refuses writes, so 9 can only come from what the store remembers
// itself. Adopting 41 lifts the count to 42.
it('never gives a number twice, even when the storage is full', () => {
  const store = createProgressSequenceStore({
    get: <T>() => '7' as T,
    set() {
      throw new Error('full')
    },
  })
  expect([store.next(KEY), store.next(KEY)]).toEqual([8, 9])
  store.adopt(KEY, 41)
  expect(store.next(KEY)).toBe(42)
})

it('lists the two hundred episodes that were begun last, so that a full storage keeps their numbers', () => {
  const begin = (episode: number): void => void openStore().next(`${KEY}${episode}`)
  for (let episode = 0; episode < 250; episode += 1) begin(episode)
  begin(60)
  const listed = stored.get(BEGUN_LAST_KEY) as string[]
  // Newest first: beginning 60 again moves it to the front without a second entry. With 249 down
  // to 50 behind it, 60 left out, that makes 200.
  expect([listed.length, listed[0], listed[1], listed.at(-1)]).toEqual([200, `${KEY}60`, `${KEY}249`, `${KEY}50`])
})
