/*
 * Drives `useVoiceCapture` through whole takes on fake timers, with a recorder posed by
 * `openCapture` or with phone modules stubbed on `tavloShell`. A case speaks for some
 * milliseconds, then stops, leaves, cancels or breaks off, and checks the returned answer, `told`
 * (the results that reached `onVoiceResult`) or both. These can differ: a start that fails is
 * answered but not told. Many lengths lie around the 800 ms minimum, the 3 second wait for a
 * stopped recorder and the 180 second limit. One case looks at `downsampleWaveform` alone.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createRecorderManager } from '@/platform/recorder/recorder-manager'
import { downsampleWaveform } from '../waveform'
import { useVoiceCapture, type VoiceCaptureOptions } from './use-voice-capture'
import type { RecorderReport, VoiceRecorder, VoiceResult } from './voice-capture-types'

// The clock stands still until a case moves it, so a length such as 700 or 5000 ms is exact.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

interface PosedRecorder {
  /** It reports nothing by itself. */
  isMute?: boolean
  /**
   * False for one that may still report an earlier recording.
   */
  isScoped?: boolean
  refuses?: boolean
}

/**
 * Poses a recorder whose listeners are caught in `report` and `fail`, so that a case can make it
 * speak at a chosen moment. `options` is spread last and can replace the recorder itself.
 */
function openCapture({ isMute, isScoped = true, refuses }: PosedRecorder = {}, options: VoiceCaptureOptions = {}) {
  const told: VoiceResult[] = []
  const deleted = vi.fn()
  let startedAt = 0
  let report: (report: RecorderReport) => void = () => undefined
  let fail: (error: unknown) => void = () => undefined
  // The length is the time since the latest `start`, also when the report is meant for an earlier
  // take.
  const end = () => report({ tempFilePath: '/take.wav', duration: Date.now() - startedAt, cleanup: deleted })
  const recorder: VoiceRecorder = {
    scopedCallbacks: isScoped,
    start() {
      startedAt = Date.now()
      if (refuses) fail('refused')
    },
    stop: vi.fn(() => void (isMute || end())),
    cancel: vi.fn(),
    getAmplitude: () => 0.5,
    onStop: (listener) => void (report = listener),
    onError: (listener) => void (fail = listener),
  }
  const capture = useVoiceCapture({
    recorder,
    deferRecognition: true,
    requestPermission: async () => true,
    onVoiceResult: (result) => void told.push(result),
    ...options,
  })
  // Moves the time on while the start is under way, then gives back the start's answer, which can
  // be a failure.
  const speak = async (durationMs: number) => {
    const start = capture.startVoice()
    await vi.advanceTimersByTimeAsync(durationMs)
    return start
  }
  return { capture, told, deleted, recorder, speak, end, breakOff: () => fail('interrupted') }
}
const failure = (reason: string) => expect.objectContaining({ ok: false, reason })

it('deletes the file of a dropped take where the recorder leaves that to others', async () => {
  const remove = vi.fn(async () => undefined)
  vi.stubGlobal('tavloShell', { modules: { nativeFiles: { remove } } })
  // `finish` is declared one line below; that works because `record` runs later, once a take
  // starts.
  const record = (_options: object, done: (path: string) => void) => void (finish = () => done('_doc/take.m4a'))
  let finish = (): void => undefined
  const recorder = createRecorderManager(() => ({ record, stop: () => finish() }))
  const { capture, speak } = openCapture({}, { recorder })
  // 700 ms is under the minimum of 800, so the take is refused and its file has to go.
  await speak(700)
  expect(await capture.stopVoice()).toEqual(failure('too_short'))
  expect(remove).toHaveBeenCalledExactlyOnceWith('_doc/take.m4a')
})

it('keeps what was said until the page takes it, once', async () => {
  const { capture, told, speak } = openCapture()
  expect(await speak(5000)).toEqual({ ok: true })
  expect([capture.isRecording.value, capture.elapsedSeconds.value, capture.waveform.value.at(-1)]).toEqual([
    true,
    5,
    0.5,
  ])
  const [first, second] = [capture.stopVoice(), capture.stopVoice()]
  expect(await first).toEqual({ ok: true })
  expect(await second).toEqual({ ok: true })
  expect(told).toEqual([{ ok: true }])
  expect(capture.takeRecordedSegment()).toMatchObject({
    filePath: '/take.wav',
    durationMs: 5000,
    recordedAt: Date.now(),
  })
  expect(capture.takeRecordedSegment()).toBeUndefined()
  expect(capture.canStartVoice()).toBe(true)
})

it('sends by itself after three minutes, and nothing takes that back', async () => {
  const { capture, told, speak } = openCapture()
  // After 170,250 ms the meter shows 170 whole seconds, which leaves 180 - 170 = 10, the first
  // number the countdown shows.
  await speak(170_250)
  expect([capture.recordingCountdownVisible.value, capture.recordingCountdownSeconds.value]).toEqual([true, 10])
  // This passes 180 seconds, so the meter stops the take without a call from here. `cancelVoice`
  // then drops nothing, because the limit was reached.
  await vi.advanceTimersByTimeAsync(10_000)
  await capture.cancelVoice()
  expect([capture.limitReached.value, capture.recordingCountdownVisible.value]).toEqual([true, false])
  expect(told).toEqual([{ ok: true }])
})

it('keeps a take that the locked screen has ended', async () => {
  const { capture, told, speak, deleted } = openCapture()
  await speak(5000)
  capture.leaveVoice()
  await vi.advanceTimersByTimeAsync(0)
  expect(told).toEqual([{ ok: true }])
  // The second time a segment is waiting, and leaving must not delete it.
  capture.leaveVoice()
  expect(capture.takeRecordedSegment()?.durationMs).toBe(5000)
  expect(deleted).not.toHaveBeenCalled()
})

it('deletes what is too short to mean anything, and what was cancelled', async () => {
  const { capture, speak, deleted } = openCapture()
  await speak(700)
  expect(await capture.stopVoice()).toEqual(failure('too_short'))
  expect(deleted).toHaveBeenCalledTimes(1)
  await speak(5000)
  await capture.stopVoice()
  // The take is already over, so this deletes the waiting segment: the second deletion after the
  // short take's.
  await capture.cancelVoice()
  expect(deleted).toHaveBeenCalledTimes(2)
  expect(capture.takeRecordedSegment()).toBeUndefined()
})

it('tells at once that a recording is lost', async () => {
  const { capture, told, speak, breakOff } = openCapture()
  await speak(60_000)
  // The start was answered long ago, so the failure is told without waiting for a stop. The stop
  // below returns the same failure and doesn't tell it again.
  breakOff()
  expect(told).toEqual([failure('record_failed')])
  expect(await capture.stopVoice()).toEqual(failure('record_failed'))
  expect(told).toHaveLength(1)
})

/** As when a call comes in: it says so, and what it has recorded is there once it is stopped. */
function breakingPhone(system: 'ios' | 'harmony', hasFile = true) {
  let [done, fail] = [(_path: string): void => undefined, (): void => undefined]
  const tellFile = () => hasFile && done('_doc/take.aac')
  // The file comes 60 ms after the stop, or not at all without `hasFile`.
  const stop = vi.fn(() => void setTimeout(tellFile, 60))
  const appAudioRecorder = {
    create: () => ({
      stop,
      record: (_options: object, ...told: [typeof done, typeof fail]) => void ([done, fail] = told),
    }),
  }
  const recorderManager = {
    stop,
    start: vi.fn(),
    onStop: (listener: (report: RecorderReport) => void) =>
      void (done = (tempFilePath) => listener({ tempFilePath, duration: 60_000 })),
    onError: (listener: typeof fail) => void (fail = listener),
  }
  vi.stubGlobal('tavloShell', { modules: system === 'ios' ? { appAudioRecorder } : { recorderManager } })
  // An undefined recorder overrides the posed one, so that the route takes the stubbed phone
  // module.
  return { ...openCapture({}, { recorder: undefined }), breakOff: () => fail() }
}

describe.each(['ios', 'harmony'] as const)('when a call comes in on %s', (system) => {
  it.each([
    ['the phone breaks off', () => undefined],
    ['the app is hidden first', (capture: ReturnType<typeof useVoiceCapture>) => capture.leaveVoice()],
  ])('sends what was told until then, also if %s', async (_case, before) => {
    const { capture, told, speak, breakOff } = breakingPhone(system)
    await speak(60_000)
    before(capture)
    breakOff()
    await vi.advanceTimersByTimeAsync(60)
    expect(told).toEqual([{ ok: true }])
    expect(capture.takeRecordedSegment()).toMatchObject({ filePath: '_doc/take.aac' })
  })

  it('says that nothing was recorded when there is no file', async () => {
    const { told, speak, breakOff } = breakingPhone(system, false)
    await speak(60_000)
    breakOff()
    // 2900 ms is still within the default wait of 3000; the next 100 use it up.
    await vi.advanceTimersByTimeAsync(2900)
    expect(told).toEqual([])
    await vi.advanceTimersByTimeAsync(100)
    expect(told).toEqual([failure('record_failed')])
  })

  it('says at once that a recording has hardly begun', async () => {
    const { told, speak, breakOff, capture } = breakingPhone(system)
    await speak(700)
    breakOff()
    expect([told, capture.canStartVoice()]).toEqual([[failure('record_failed')], true])
  })
})

it.each<[string, PosedRecorder, VoiceCaptureOptions, string]>([
  ['the recorder refuses', { refuses: true }, {}, 'record_failed'],
  ['the user refuses', {}, { requestPermission: async () => false }, 'permission_denied'],
  ['nobody can be asked', {}, { requestPermission: () => Promise.reject(new Error('late')) }, 'record_failed'],
])('says so when %s, and can start again', async (_name, recorder, options, reason) => {
  const { capture, told, speak } = openCapture(recorder, options)
  expect(await speak(0)).toEqual(failure(reason))
  // The answer of `startVoice` carries the failure, so `told` stays empty.
  expect([told, capture.canStartVoice()]).toEqual([[], true])
})

it('waits for a lost recorder, but not for ever', async () => {
  const { capture, told, speak, end, recorder } = openCapture({ isMute: true, isScoped: false })
  await speak(5000)
  const stopped = capture.stopVoice()
  await vi.advanceTimersByTimeAsync(3000)
  expect(await stopped).toEqual(failure('record_failed'))
  expect(recorder.cancel).toHaveBeenCalledOnce()
  // The recorder that was given up is still recovering; after the next 3 seconds a take can start
  // again.
  expect(await capture.startVoice()).toEqual(failure('busy'))
  await vi.advanceTimersByTimeAsync(3000)
  await speak(2000)
  // What it has to say of the first take comes now, and changes nothing.
  end()
  expect(capture.isRecording.value).toBe(true)
  void capture.stopVoice()
  end()
  expect(told.at(-1)).toEqual({ ok: true })
})

it('writes what it has understood behind the draft', async () => {
  const { capture, speak, deleted } = openCapture({}, { deferRecognition: false, recognizeFile: async () => hear() })
  const hear = vi.fn<() => Promise<{ ok: true; text: string }>>(async () => ({ ok: true, text: '下雪了' }))
  capture.replaceDraft('那年')
  await speak(2000)
  await capture.stopVoice()
  // One revision for `replaceDraft` and one for the recognized text make 2.
  expect([capture.draft.value, capture.inputMode.value, capture.draftRevision.value]).toEqual([
    '那年 下雪了',
    'text',
    2,
  ])
  expect(deleted).toHaveBeenCalledOnce()

  hear.mockReturnValue(new Promise(() => undefined))
  await speak(2000)
  const late = capture.stopVoice()
  // 2000 ms of speech plus the default 20,000 make up the limit for a recognition that never
  // answers.
  await vi.advanceTimersByTimeAsync(22_000)
  expect(await late).toMatchObject({ reason: 'failed', message: '语音识别超时，请稍后重试' })
})

// Ten levels are stretched over four steps each, so the fifth step shows the second level, 0.1. Of
// 3600 levels each step covers 90, and 89 / 3600 is the last and highest of the first 90.
it.each([
  [10, [0, 0, 0, 0, 0.1]],
  [3600, [89 / 3600, 179 / 3600]],
])('draws %i levels in forty steps', (count, first) => {
  const levels = Array.from({ length: count }, (_, index) => index / count)
  const values = downsampleWaveform(levels)?.values ?? []
  expect(values).toHaveLength(40)
  expect(values.slice(0, first.length)).toEqual(first)
  expect(downsampleWaveform([])).toBeUndefined()
})

it('hears its own take on a phone whose recorder another page has used meanwhile', async () => {
  let report: (report: RecorderReport) => void = () => undefined
  const recorderManager = {
    start: vi.fn(),
    stop: () => report({ tempFilePath: '_doc/take.aac', duration: 5000 }),
    onStop: (listener: typeof report) => void (report = listener),
    onError: vi.fn(),
  }
  vi.stubGlobal('tavloShell', { modules: { recorderManager } })
  const { capture, speak } = openCapture({}, { recorder: undefined })
  for (const _take of ['first', 'second']) {
    await speak(5000)
    expect(await capture.stopVoice()).toEqual({ ok: true })
    expect(capture.takeRecordedSegment()).toMatchObject({ filePath: '_doc/take.aac' })
    // Another page takes the one listener there is. The second round passes only if the capture
    // registers its own again for the next take.
    recorderManager.onStop(vi.fn())
  }
})
