/*
 * Drives the probe with two clips on a fake clock and judges it by the lines it logs. The console
 * is replaced by a parser that collects each line as an object in `lines`, and `told` picks them
 * by type. The tests play the part of the video: they call the handlers of the current surface to
 * report a picture, readiness or an error, or let time run out. Every bind should end in one
 * sample, whatever its outcome.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { useStage0PlayerProbe } from './use-stage0-player-probe'

const clips = ['a', 'b'].map((name) => ({ mediaId: name, sourceUrl: `https://media.test/${name}.mp4` }))

let lines: Record<string, unknown>[]
beforeEach(() => {
  vi.useFakeTimers()
  lines = []
  vi.spyOn(console, 'info').mockImplementation((text: string) => {
    // The pattern spans the whole line, with its prefix and place. A line of another form is kept
    // as an empty object, so it still shows up when all lines are compared.
    const [, json] = /^LUMO_STAGE0 (.*) at features\/consume\/use-stage0-player-probe:76$/.exec(text) ?? []
    lines.push(JSON.parse(json ?? '{}'))
  })
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const told = (type: string) => lines.filter((line) => line.type === type)

function openProbe(given = clips) {
  const probe = useStage0PlayerProbe(given, { buildSha: '' })
  // A time update with a position of 0.25 s stands for the first picture. The surface is read on
  // each call, so after a switch this speaks for the new clip.
  const showPicture = () => probe.surface.value?.handlers.timeUpdate({ detail: { currentTime: 0.25, duration: 6 } })
  return { ...probe, showPicture }
}

it('measures a clip from its bind to its first picture, once', () => {
  const probe = openProbe()
  probe.bindClip(1, 'initial')
  vi.advanceTimersByTime(120)
  probe.showPicture()
  // Neither a second picture nor the 20 seconds after which a clip counts as failed may add
  // another sample. The first picture came after 120 ms, hence `ttffMs` 120.
  probe.showPicture()
  vi.advanceTimersByTime(20_000)
  const bind = { sampleId: 'stage0-1', reason: 'initial', mediaId: 'b', generation: 1 }
  const result = { ttffMs: 120, firstFramePositionSeconds: 0.25, outcome: 'first-frame', failureCode: null }
  expect(lines).toEqual([
    { type: 'bind', buildSha: 'unknown', atUnixMs: expect.any(Number), ...bind },
    {
      type: 'sample',
      buildSha: 'unknown',
      atUnixMs: expect.any(Number),
      startedAtUnixMs: expect.any(Number),
      ...bind,
      ...result,
    },
  ])
  expect(probe.activeClip.value).toBe(1)
})

it('gives up the first of two clips that are bound at once, and plays only the second', async () => {
  const probe = openProbe()
  probe.rapidSwitch()
  // The sample of the first clip is closed before the second one is bound, so two measurements do
  // not overlap. It had no picture, so its time is null; the second gets its picture with no time
  // passed, which gives 0.
  expect(lines.map(({ type, mediaId, outcome }) => [type, mediaId, outcome])).toEqual([
    ['bind', 'a', undefined],
    ['sample', 'a', 'superseded'],
    ['bind', 'b', undefined],
  ])
  await nextTick()
  probe.showPicture()
  expect(probe.samples.value.map(({ ttffMs }) => ttffMs)).toEqual([null, 0])
})

it('switches fifty times between its clips, and only once at a time', async () => {
  const probe = openProbe()
  // Not awaited, because the run needs the pictures from the loop below. The second call comes
  // while it is under way and is refused without logging another start.
  const run = probe.runSwitchSequence()
  expect(await probe.runSwitchSequence()).toBe(false)
  for (let index = 0; index < 50; index += 1) {
    probe.showPicture()
    // oxlint-disable-next-line no-await-in-loop -- the next clip comes after this one's picture
    await vi.advanceTimersByTimeAsync(1)
  }
  expect(await run).toBe(true)
  // Even turns bind a and odd turns bind b, so 0, 1, 2 give a, b, a, and each clip is bound 25
  // times.
  const order = Array.from({ length: 50 }, (_, index) => (index % 2 ? 'b' : 'a'))
  expect(told('bind').map(({ mediaId }) => mediaId)).toEqual(order)
  expect(told('sample').map(({ mediaId }) => mediaId)).toEqual(order)
  expect(told('sequence-start')).toHaveLength(1)
  expect(told('sequence-finish')).toMatchObject([{ count: 50, completed: 50, outcome: 'passed' }])
  expect([probe.sequenceState.value, probe.sequenceCompleted.value]).toEqual(['passed', 50])
})

type Probe = ReturnType<typeof openProbe>

it.each<[name: string, failureCode: string, stop: (probe: Probe) => void]>([
  ['shows nothing', 'first_frame_timeout', () => vi.advanceTimersByTime(20_000)],
  ['is refused', 'http_403', (probe) => probe.surface.value?.handlers.error({ detail: { errCode: 'http_403' } })],
  ['is left', 'disposed', (probe) => probe.dispose()],
])('ends a run when a clip %s', async (_name, failureCode, stop) => {
  const probe = openProbe()
  // Three clips are planned. The first gets its picture and counts as completed; the second is
  // stopped in one of the three ways, so the run ends at 1 of 3.
  const run = probe.runSwitchSequence(3)
  probe.showPicture()
  await vi.advanceTimersByTimeAsync(1)
  stop(probe)
  expect(await run).toBe(false)
  expect(told('sequence-finish')).toMatchObject([{ count: 3, completed: 1, outcome: 'failed', failureCode }])
})

it('ends a run when the player takes no clip at all', async () => {
  // The address is blank, so the run fails at its first clip, with 0 completed, and does not wait
  // for a timeout.
  const probe = openProbe([{ mediaId: 'a', sourceUrl: ' ' }])
  expect(await probe.runSwitchSequence()).toBe(false)
  expect(told('sequence-finish')).toMatchObject([{ completed: 0, failureCode: 'player_failed' }])
})

it('tells which commands the player took', () => {
  const probe = openProbe()
  probe.bindClip(0)
  // Bound but not ready, the player refuses both the seek and the play; after `ready` it takes
  // both. A command given after the end is still logged, as not accepted.
  probe.restart()
  probe.surface.value?.handlers.ready()
  probe.restart()
  probe.dispose()
  probe.pause()
  expect(told('command')).toMatchObject([
    { command: 'restart', seekAccepted: false, playAccepted: false },
    { command: 'restart', seekAccepted: true, playAccepted: true },
    { command: 'pause', accepted: false },
  ])
})

it('ends once, and takes no clip afterwards', () => {
  const probe = openProbe()
  probe.bindClip(0)
  probe.dispose()
  // The second call must add neither a lifecycle line nor a sample. The clip was not ready yet, so
  // the state logged is "preparing", and its open measurement is closed as "disposed".
  probe.dispose()
  expect(told('lifecycle')).toMatchObject([{ event: 'unload', mediaId: 'a', generation: 1, state: 'preparing' }])
  expect(told('sample')).toMatchObject([{ outcome: 'disposed' }])
  expect(() => probe.bindClip(0)).toThrow('stage0 probe is disposed')
})
