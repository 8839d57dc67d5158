/*
 * Runs the voice recorder against a posed phone and a posed browser under fake timers. Each test
 * drives `start`, `stop`, `interrupt` or `dispose`, lets time pass, and then compares `told`,
 * where phases, the notice, takes and errors land in one list, so their order is checked as well.
 * `beforeEach` builds everything anew, and a test may change `delayMs` or the answers midway.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { setFallbackPresenter } from '@/platform/permission-notice'
import { setPermissionForeground } from '@/platform/permissions'
import { poseCeremonyPhone } from '../../../../tests/support/ceremony-phone'
import { createAssetVoiceRecorder } from './asset-voice-recorder'

const FAILED = '录音失败或麦克风权限未允许，请重试'

/** What the page heard, in order. */
let told: string[]
let isNoticeAccepted: boolean
/** How long the phone takes for anything. */
let delayMs: number
let posed: ReturnType<typeof poseCeremonyPhone>
let recorder: ReturnType<typeof createAssetVoiceRecorder>

/**
 * The async variant also lets promises settle between timers; the recorder waits for both in turn.
 */
const pass = (ms = 100) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => {
  vi.useFakeTimers()
  told = []
  isNoticeAccepted = true
  delayMs = 0
  // `delayMs` is read at each wait, so a test can start at once and slow down only what follows.
  posed = poseCeremonyPhone(() => new Promise((resolve) => setTimeout(resolve, delayMs)))
  setPermissionForeground(true)
  setFallbackPresenter(({ title, success }) => {
    told.push(title)
    success(isNoticeAccepted)
  })
  recorder = createAssetVoiceRecorder({
    purpose: 'microphone-asset-library',
    onPhase: (phase) => told.push(phase),
    onTake: ({ filePath, file }) => told.push(file ? `${file.name} ${file.type}` : filePath),
    onError: (message) => told.push(message),
  })
})
afterEach(() => {
  // Disposal comes first, while the fake timers and stubs that the recorder works with are still
  // in place.
  recorder.dispose()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

const NOTICE = '麦克风权限使用说明'

it('hands over what was said until it was stopped', async () => {
  void recorder.start()
  await pass()
  // A second start during a recording is ignored: "requesting" appears only once below.
  void recorder.start()
  await pass(3000)
  recorder.stop()
  await pass()
  expect(told).toEqual(['requesting', NOTICE, 'recording', 'stopping', 'idle', '_doc/1.m4a'])
  // The file still exists, since it belongs to the listener after `onTake`.
  expect(posed.temporary.size).toBe(1)
})

it('stops by itself after a minute', async () => {
  void recorder.start()
  // The limit is 60,000 ms; the extra 200 leave room for starting and for the file to arrive.
  await pass(60_200)
  expect(told.at(-1)).toBe('_doc/1.m4a')
})

it('fails once when no file comes within 5 s, and deletes the late one', async () => {
  void recorder.start()
  await pass()
  // Set only after the recording runs, so it delays the file and not the start. At 4900 ms the
  // recorder still waits, at 5000 it fails, and the file due at 6000 finds its attempt outdated
  // and is removed.
  delayMs = 6000
  recorder.stop()
  await pass(4900)
  expect(told.at(-1)).toBe('stopping')
  await pass(5000)
  expect(told.slice(-3)).toEqual(['stopping', 'idle', FAILED])
  expect(posed.temporary.size).toBe(0)
})

it('says nothing of a recording that was given up, and keeps nothing of it', async () => {
  void recorder.start()
  await pass()
  recorder.interrupt()
  await pass()
  expect(told).toEqual(['requesting', NOTICE, 'recording', 'idle'])
  expect(posed.temporary.size).toBe(0)
})

it('is ready again at once when somebody turns away from the question for the microphone', async () => {
  // The question stays open for 9 s, but the interruption after 100 ms makes the recorder idle
  // immediately. The late answer must then open nothing.
  delayMs = 9000
  void recorder.start()
  await pass()
  recorder.interrupt()
  await pass(9000)
  expect(told).toEqual(['requesting', NOTICE, 'idle'])
  expect(posed.phone.listeningSince).toBeUndefined()
})

// The table is built before `beforeEach` runs, so `posed` and `recorder` are read inside
// functions.
it.each([
  ['a call', () => posed.phone.endByCall(), [FAILED]],
  ['the end of the page', () => recorder.dispose(), []],
])('is ended by %s', async (_case, disturb, heard) => {
  void recorder.start()
  await pass()
  told = []
  disturb()
  await pass()
  // "idle" is filtered out because only the call announces it; after disposal no phase is
  // reported.
  expect(told.filter((text) => text !== 'idle')).toEqual(heard)
  expect(posed.phone.listeningSince).toBeUndefined()
})

it.each([
  ['refuses', 'denied-present', []],
  ["doesn't answer", 'unknown', [FAILED]],
] as const)('is idle again when the system %s', async (_case, answer, heard) => {
  posed.phone.microphone = answer
  // Both must run together: `start` waits for fake timers that only `pass` moves on, so awaiting
  // it alone would never end.
  await Promise.all([recorder.start(), pass()])
  expect(told).toEqual(['requesting', NOTICE, 'idle', ...heard])
})

/** A browser's microphone. */
function poseBrowser(formats: string[], heard: string): { isOpen: boolean } {
  const stream = { isOpen: false }
  vi.stubGlobal('tavloShell', { modules: {} })
  vi.stubGlobal('navigator', {
    mediaDevices: {
      async getUserMedia() {
        stream.isOpen = true
        // Stopping the track is the only thing that closes the stream, so `isOpen` shows whether
        // the recorder let go of the microphone.
        return { getTracks: () => [{ stop: () => void (stream.isOpen = false) }] }
      },
    },
  })
  class Recorder extends EventTarget {
    static isTypeSupported = (type: string): boolean => formats.includes(type)
    readonly mimeType: string
    state = 'recording'
    constructor(_stream: unknown, options: { mimeType: string }) {
      super()
      this.mimeType = options.mimeType
    }
    start(): void {}
    stop(): void {
      this.state = 'inactive'
      // Data comes before "stop", as with a real `MediaRecorder`. An empty `heard` gives a blob of
      // 0 bytes, the case of a recording without sound.
      this.dispatchEvent(Object.assign(new Event('dataavailable'), { data: new Blob([heard]) }))
      this.dispatchEvent(new Event('stop'))
    }
  }
  vi.stubGlobal('MediaRecorder', Recorder)
  vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:taken')
  return stream
}

const WEBM = 'audio/webm;codecs=opus'

// `formats` is what the browser claims to support. With both on offer MP4 wins over WebM, and the
// file name follows the format. In the last row recording never begins, so the later `stop` has no
// effect and the last three entries start with the notice.
it.each([
  [
    'takes the best format that it knows',
    [WEBM, 'audio/mp4'],
    'hello',
    ['stopping', 'idle', 'self-voice.m4a audio/mp4'],
  ],
  ['takes what it can', [WEBM], 'hello', ['stopping', 'idle', `self-voice.webm ${WEBM}`]],
  ['fails when it has heard nothing', [WEBM], '', ['stopping', 'idle', FAILED]],
  ['opens no microphone without a format', [], 'hello', [NOTICE, 'idle', FAILED]],
])('in a browser %s', async (_case, formats, heard, ending) => {
  const microphone = poseBrowser(formats, heard)
  await Promise.all([recorder.start(), pass()])
  recorder.stop()
  await pass()
  expect(told.slice(-3)).toEqual(ending)
  expect(microphone.isOpen).toBe(false)
})

it('asks for no microphone when its use was declined', async () => {
  const microphone = poseBrowser([WEBM], 'hello')
  isNoticeAccepted = false
  await Promise.all([recorder.start(), pass()])
  // Declining is a choice and no failure, so no error message follows "idle".
  expect([told, microphone.isOpen]).toEqual([['requesting', NOTICE, 'idle'], false])
})
