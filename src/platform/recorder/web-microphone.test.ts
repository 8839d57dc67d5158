/*
 * Checks the microphone against a posed browser, whose recorder, stream and audio context are
 * stubbed globals. Each test calls `poseBrowser` first, because `webMicrophone` looks for
 * `MediaRecorder` at the moment it is called. All streams share `endTrack`, so its count is
 * cleared after each test.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { webMicrophone } from './web-microphone'

class Recorder extends EventTarget {
  static isTypeSupported = () => true
  /**
   * Static, because the code under test makes the instance itself.
   */
  static isBroken = false
  state = 'inactive'
  readonly mimeType = 'audio/webm'
  start(): void {
    if (Recorder.isBroken) throw new DOMException('no encoder', 'NotSupportedError')
    this.state = 'recording'
  }
  stop(): void {
    this.state = 'inactive'
    // The sound has to come before the stop event: `audio` settles on that event with the pieces
    // gathered until then.
    this.dispatchEvent(Object.assign(new Event('dataavailable'), { data: new Blob(['sound']) }))
    this.dispatchEvent(new Event('stop'))
  }
}

const endTrack = vi.fn()
function poseBrowser(isBroken: boolean): void {
  Recorder.isBroken = isBroken
  vi.stubGlobal('MediaRecorder', Recorder)
  const stream = { getTracks: () => [{ stop: endTrack }] }
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: async () => stream } })
  const refuse = () => {
    throw new DOMException('too many contexts', 'NotSupportedError')
  }
  vi.stubGlobal('AudioContext', refuse)
}
afterEach(() => {
  endTrack.mockClear()
  vi.unstubAllGlobals()
})

it('records without a waveform where the browser can’t draw one', async () => {
  poseBrowser(false)
  const recording = await webMicrophone()?.open()
  recording?.stop()
  expect([await recording?.audio, recording?.readSpectrum]).toEqual([expect.any(Blob), undefined])
  // Stopping ends the track only indirectly, through the `finally` of `audio`.
  expect(endTrack).toHaveBeenCalledTimes(1)
})

it('listens no longer when it can’t record', async () => {
  poseBrowser(true)
  await expect(webMicrophone()?.open()).rejects.toThrow('no encoder')
  // `start` throws before `record` has returned anything to close, so `open` itself ends the
  // stream.
  expect(endTrack).toHaveBeenCalledTimes(1)
})

it.each([
  ['was stopped', (recorder: Recorder) => recorder.stop()],
  ['has failed', (recorder: Recorder) => recorder.dispatchEvent(new Event('error'))],
])('asks before the page is closed, until the recording %s', async (_how, end) => {
  poseBrowser(false)
  const begin = vi.spyOn(Recorder.prototype, 'start')
  const recording = await webMicrophone()?.open()
  expect(window.onbeforeunload).not.toBeNull()
  end(begin.mock.contexts[0] as Recorder)
  // A failed recording rejects here. Waiting for it lets the handler be taken away before the
  // check.
  await recording?.audio.catch(() => undefined)
  expect(window.onbeforeunload).toBeNull()
})
