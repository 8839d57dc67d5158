/*
 * Compares how soon the app's recorder shows a moving level with how soon a bare audio worklet
 * hears a tenth of a second. A generated tone stands in for a voice, in a browser launched just
 * for this. Both scripts run in turn on the same page, and the result is the fastest of one over
 * the fastest of the other.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type LaunchOptions } from 'playwright-core'
import { createWav } from '../dev/wav-file'

const ROUNDS = 12
const SAMPLE_RATE = 48_000

/** From a tap on record until the levels move, in milliseconds. */
const RECORD = `(async () => {
  const levels = () => [...document.querySelectorAll('.recording__wave i')].map(({ style }) => parseFloat(style.height))
  const startedAt = performance.now()
  document.querySelector('.recording-controls__record').click()
  while (!levels().some((height) => height > 6)) await new Promise((resolve) => setTimeout(resolve, 4))
  const passedMs = performance.now() - startedAt
  document.querySelector('.recording-controls__cancel').click()
  await new Promise((resolve) => setTimeout(resolve, 300))
  return passedMs
})()`

/** The same for a bare microphone that hears a tenth of a second. */
const LISTEN = `(async () => {
  const startedAt = performance.now()
  const context = new AudioContext({ sampleRate: 16000 })
  const code = \`registerProcessor('ear', class extends AudioWorkletProcessor {
    heard = 0
    process([[samples] = []]) {
      this.heard += samples?.length ?? 0
      if (this.heard >= 1600) this.port.postMessage(0)
      return this.heard < 1600
    }
  })\`
  const module = URL.createObjectURL(new Blob([code], { type: 'text/javascript' }))
  const audio = { echoCancellation: false, noiseSuppression: false, autoGainControl: false }
  const opening = [navigator.mediaDevices.getUserMedia({ audio }), context.audioWorklet.addModule(module)]
  const [stream] = await Promise.all(opening)
  const ear = new AudioWorkletNode(context, 'ear', { numberOfOutputs: 0 })
  const heard = new Promise((resolve) => (ear.port.onmessage = resolve))
  context.createMediaStreamSource(stream).connect(ear)
  await heard
  const passedMs = performance.now() - startedAt
  for (const track of stream.getTracks()) track.stop()
  await context.close()
  await new Promise((resolve) => setTimeout(resolve, 300))
  return passedMs
})()`

/** How soon somebody who begins to talk sees that they are heard, against a bare microphone. */
export async function measureFirstLevel(options: LaunchOptions, app: string): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), 'tavlo-voice-'))
  // One second of a sine of about 382 Hz: 48,000 / (20 × 2π). Its peak of 12,000 stays well inside
  // the 32,767 that 16 bits can hold.
  const tone = Int16Array.from({ length: SAMPLE_RATE }, (_, index) => Math.sin(index / 20) * 12_000)
  await writeFile(join(folder, 'tone.wav'), createWav([tone], SAMPLE_RATE))
  // The second switch answers the question for the microphone, which would otherwise wait for a
  // person.
  const microphone = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream']
  const sound = `--use-file-for-fake-audio-capture=${join(folder, 'tone.wav')}`
  // Chromium reads these switches at launch, so a browser that already runs couldn't be used. The
  // caller's own arguments are kept.
  const browser = await chromium.launch({ ...options, args: [...(options.args ?? []), ...microphone, sound] })
  const page = await browser.newPage({ viewport: { width: 390, height: 844 } })
  await page.goto(`${app}/?as=linwan#/pages/create/create-entry`)
  await page.getByRole('button', { name: '录音讲述' }).click()
  await page.getByRole('button', { name: '继续' }).click()
  // A first take is called off before the rounds, because RECORD clicks the record button at once
  // and would throw if it weren't there.
  await page.getByRole('button', { name: '取消本次录音' }).click()
  const taps: number[] = []
  const bare: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    taps.push(await page.evaluate(RECORD))
    bare.push(await page.evaluate(LISTEN))
  }
  await browser.close()
  // Comes after the browser has closed, since its microphone plays from this folder.
  await rm(folder, { recursive: true })
  // The fastest of many: other work of the machine only adds to it.
  return Math.min(...taps) / Math.min(...bare)
}
