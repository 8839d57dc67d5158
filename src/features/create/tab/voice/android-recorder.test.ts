/*
 * Drives the Android recorder through whole takes with a fake native module, a fake stream and
 * fake timers. `record` starts a take, lets two seconds pass, stops it and hands back what was
 * reported. The cases change the snapshots or the time the page stays, and tell apart takes that
 * keep their file from the one that must fail and leave the recorder free.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { StreamingRecorderModule } from '@/platform/shell'
import type { RecorderReport } from '../../chat/voice/capture/voice-capture-types'
import type { VoiceStream } from '../../chat/voice/stream/voice-stream'
import { createAndroidRecorder } from './android-recorder'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

type Snapshot = Record<string, unknown>

const FINISHED = { stopped: true, filePath: '/own/v1.wav', sha256: 'abc', pcmBytes: 64_000, durationMs: 2000 }
const identity = () => ({
  ownerId: 'ana',
  chatId: 'c1',
  clientRequestId: 'r1',
  voiceMessageId: 'v1',
  streamSessionId: 's1',
})

/** Records two seconds of a voice that gets louder. `during` and `atEnd` are what goes wrong. */
async function record(during: Snapshot = {}, atEnd: Snapshot = {}, staysFor = 2000) {
  let drains = 0
  const snapshot = (more: Snapshot) => JSON.stringify({ takeId: 'v1', ownerId: 'ana', frames: [], ...more })
  const native: StreamingRecorderModule = {
    startRecording: () => '{}',
    // Each drain gives one frame and a level 0.05 higher than the last, so the twentieth reaches
    // 1.
    drainRecording: () =>
      snapshot({ frames: [{ sequence: (drains += 1), base64: '' }], amplitude: drains / 20, ...during }),
    stopRecording: vi.fn(() => snapshot({ ...FINISHED, amplitude: 1, ...atEnd })),
    cancelRecording: vi.fn(),
    ownsRecording: (owner, path) => owner === 'ana' && path.startsWith('/own/'),
    readRecordingBase64: () => '',
    readRecordingRangeBase64: () => '',
    deleteRecording: vi.fn(),
  }
  const stream = { push: vi.fn(), finish: vi.fn(), cancel: vi.fn(), abandon: vi.fn() } satisfies VoiceStream
  const reports: RecorderReport[] = []
  const errors: unknown[] = []
  const startedAt = Date.now()
  const recorder = createAndroidRecorder({
    native,
    captureIdentity: identity,
    openStream: () => stream,
    onCaptureMetrics: () => undefined,
    // The fake timers move `Date.now()` too. With 900, the ticks from 20 to 820 ms still drain,
    // and the one at 920 ms stops the take.
    isActive: () => Date.now() - startedAt <= staysFor,
  })
  recorder.onStop?.((report) => void reports.push(report))
  recorder.onError?.((error) => void errors.push(error instanceof Error && error.message))
  recorder.start({ format: 'aac', sampleRate: 16_000, duration: 180_000 })
  await vi.advanceTimersByTimeAsync(2000)
  // If the take has ended before, this finds none and does nothing, so there is still only one
  // report.
  recorder.stop()
  return { native, stream, reports, errors, recorder }
}

const kept = expect.objectContaining({
  tempFilePath: '/own/v1.wav',
  duration: 2000,
  capture: expect.objectContaining({ voiceMessageId: 'v1', waveform: { version: 1, values: expect.any(Array) } }),
})

it('hands out the sound while it records, then the file', async () => {
  const { stream, reports, native } = await record()
  expect(reports).toEqual([kept])
  // One drain at 20 ms, 19 more from 120 to 1920 ms, and the snapshot of the stop itself: 1 + 19 +
  // 1 = 21.
  expect(stream.push).toHaveBeenCalledTimes(21)
  expect(stream.finish).toHaveBeenCalledExactlyOnceWith(64_000)
  reports[0]?.cleanup?.()
  expect(native.deleteRecording).toHaveBeenCalledExactlyOnceWith('ana', '/own/v1.wav')
})

it.each<[string, ...Parameters<typeof record>]>([
  ['some of it was lost on the way', { overflow: true }],
  ['a call breaks it off', { error: 'interrupted' }, { error: 'interrupted', frames: [{ sequence: 1, base64: '' }] }],
  ['the chat is left in the middle', {}, {}, 900],
])('keeps the file when %s', async (_case, ...takes) => {
  const { reports, errors, native } = await record(...takes)
  // Trouble on the way must not reach the user as an error: the report is the same as after an
  // undisturbed take.
  expect([reports, errors]).toEqual([[kept], []])
  expect(native.cancelRecording).not.toHaveBeenCalled()
})

it('is free again after a take without a whole file', async () => {
  const { reports, errors, native, recorder } = await record({}, { sha256: '' })
  expect([reports, errors]).toEqual([[], ['recording_capture_failed']])
  expect(native.cancelRecording).toHaveBeenCalledExactlyOnceWith('v1')
  // The first start succeeds because the failed take was let go. The second meets the take that
  // has just begun and is refused.
  recorder.start({ format: 'aac', sampleRate: 16_000, duration: 180_000 })
  recorder.start({ format: 'aac', sampleRate: 16_000, duration: 180_000 })
  expect(errors.at(-1)).toBe('recording_already_active')
  // Ends the take still running, and its timer with it.
  recorder.cancel?.()
})
