/*
 * Runs the recorder manager on a fake Android recorder, and once on a recorder passed in by the
 * test. Each opened manager collects its files and errors in one list, in the order they were
 * told, and most checks compare that list. Time is faked, so durations are exact.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { AndroidMediaRecorder } from '../shell'
import { createRecorderManager } from './recorder-manager'

/**
 * The peak is half of the loudest value: 16,383 / 32,767 gives about 0.5.
 */
const phone = { refuses: false, isAnswering: true, released: 0, peak: 16_383 }

beforeEach(() => {
  vi.useFakeTimers()
  Object.assign(phone, { refuses: false, isAnswering: true, released: 0 })
  const set = (): void => undefined
  const create = (): AndroidMediaRecorder => ({
    setAudioSource: set,
    setOutputFormat: set,
    setAudioEncoder: set,
    setAudioSamplingRate: set,
    setAudioChannels: set,
    setAudioEncodingBitRate: set,
    setOutputFile: set,
    prepare: set,
    onError: set,
    start() {
      if (phone.refuses) throw new Error('busy')
    },
    stop: set,
    release: () => void (phone.released += 1),
    getMaxAmplitude: () => phone.peak,
  })
  window.tavloShell = { ready: Promise.resolve(), modules: { androidMediaRecorder: { create } } }
})
afterEach(() => {
  vi.useRealTimers()
  delete window.tavloShell
})

function open(manager = createRecorderManager()) {
  const told: unknown[] = []
  // File names hold the clock and a running number, so both become zeros before they are compared.
  manager.onStop(({ tempFilePath, duration }) => told.push([tempFilePath.replace(/\d{3,}-\d+/, '0-0'), duration]))
  manager.onError((error) => told.push(error instanceof Error ? error.message : error))
  return {
    ...manager,
    told,
    start: (duration = 180_000) => manager.start({ format: 'aac', sampleRate: 16_000, duration }),
  }
}

it('records one file at a time in the whole app', () => {
  const [chat, library] = [open(), open()]
  chat.start()
  expect([chat.getAmplitude().toFixed(1), library.getAmplitude()]).toEqual(['0.5', 0])
  // Both starts are refused while chat records, each in its own list. The refused start must not
  // disturb the running one, which still ends at 1200 ms, and the second stop adds nothing.
  chat.start()
  library.start()
  vi.advanceTimersByTime(1200)
  chat.stop()
  chat.stop()
  library.start()
  library.stop()
  expect(chat.told).toEqual(['录音正在进行中', ['_doc/lumo-recording-0-0.m4a', 1200]])
  expect(library.told).toEqual(['录音正在进行中', ['_doc/lumo-recording-0-0.m4a', 0]])
})

it.each([
  [180_000, 180_000],
  [900_000, 600_000],
])('stops by itself when it may take %i ms', (wanted, taken) => {
  const { start, told } = open()
  start(wanted)
  // Long enough for both rows: the second asks for 900,000 ms and must already have ended at
  // 600,000.
  vi.advanceTimersByTime(900_000)
  expect(told).toEqual([['_doc/lumo-recording-0-0.m4a', taken]])
})

it('frees the microphone when Android refuses', () => {
  const { start, stop, told } = open()
  phone.refuses = true
  start()
  phone.refuses = false
  start()
  stop()
  expect(told).toEqual([{ code: 3, message: 'Android 录音失败' }, expect.anything()])
  // One release follows the refused start and one the normal stop. Without the first, the
  // microphone would still count as taken and the second start would fail.
  expect(phone.released).toBe(2)
})

it('never tells what became of a recording that another one has replaced', () => {
  const answers: Array<(path: string) => void> = []
  const { start, stop, told } = open(
    createRecorderManager(() => ({ record: (_options, done) => void answers.push(done), stop: () => undefined })),
  )
  start()
  stop()
  start()
  // The first recording answers only after the second has begun, so its file must be ignored.
  answers[0]?.('/first.aac')
  answers[1]?.('/second.aac')
  expect(told).toEqual([['/second.aac', 0]])
})
