import type { BrowserContext, Page } from 'playwright-core'
import { median } from './median'

const ROUNDS = 9
const SLOWDOWN = 6

/** A microphone that hears one steady tone, so that the first sound is there at once. */
const HUM = `let context
navigator.mediaDevices.getUserMedia = async () => {
  context ??= new AudioContext()
  const air = context.createMediaStreamDestination()
  const voice = context.createOscillator()
  voice.connect(air)
  voice.start()
  return air.stream
}`

const BUTTON = `const find = (name) => [...document.querySelectorAll('.recording-controls button')].find((one) => one.textContent.includes(name))
const until = async (isSo) => { while (!isSo()) await new Promise((resolve) => setTimeout(resolve, 4)) }`

/** From a tap on "record" to the first level that is seen, then without the recording. */
const FIRST_LEVEL = `(async () => {
  ${BUTTON}
  await until(() => find('录音讲述')?.ariaDisabled === 'false')
  const startedAt = performance.now()
  find('录音讲述').click()
  await until(() => [...document.querySelectorAll('.recording__wave i')].some((bar) => parseFloat(bar.style.height) > 6))
  const seenMs = performance.now() - startedAt
  find('取消').click()
  await until(() => find('录音讲述'))
  return seenMs
})()`

/** From the wish for sound to a tenth of a second of it. */
const BARE_MICROPHONE = `(async () => {
  const startedAt = performance.now()
  const context = new AudioContext({ sampleRate: 16000 })
  const code = 'registerProcessor("tenth", class extends AudioWorkletProcessor {' +
    'heard = 0; process([[samples] = []]) { this.heard += samples?.length ?? 0; if (this.heard >= 1600) this.port.postMessage(0); return this.heard < 1600 } })'
  const [stream] = await Promise.all([
    navigator.mediaDevices.getUserMedia({ audio: true }),
    context.audioWorklet.addModule(URL.createObjectURL(new Blob([code], { type: 'text/javascript' }))),
  ])
  const ear = new AudioWorkletNode(context, 'tenth', { numberOfOutputs: 0 })
  const heard = new Promise((resolve) => (ear.port.onmessage = resolve))
  context.createMediaStreamSource(stream).connect(ear)
  await heard
  await context.close()
  return performance.now() - startedAt
})()`

async function openTab(context: BrowserContext, app: string, pose: string): Promise<Page> {
  const page = await context.newPage()
  await page.addInitScript(HUM)
  await page.goto(`${app}/?as=linwan&${pose}#/pages/create/create-entry`)
  const record = page.locator('.recording-controls__record[aria-disabled=false]')
  // Whoever records for the first time is asked first.
  await record.click()
  await page.getByRole('button', { name: '继续', exact: true }).click()
  await page.getByRole('button', { name: '取消本次录音' }).click()
  await record.waitFor()
  return page
}

/** How long it takes until somebody who begins to talk sees that they are heard, against a bare microphone. */
export async function measureFirstLevel(context: BrowserContext, app: string): Promise<number> {
  const page = await openTab(context, app, 'phone=android')
  const [seen, bare]: [number[], number[]] = [[], []]
  for (let round = 0; round < ROUNDS; round += 1) {
    bare.push(await page.evaluate(BARE_MICROPHONE))
    seen.push(await page.evaluate(FIRST_LEVEL))
  }
  await page.close()
  return median(seen) / median(bare)
}

/** Sends a story of three minutes; gives the longest time for which nothing else can happen until it is stored. */
const STORE = `(async () => {
  ${BUTTON}
  let longest = 0
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) longest = Math.max(longest, duration)
  }).observe({ type: 'longtask' })
  const isStored = () => performance.getEntriesByType('resource').some(({ name }) => name.endsWith('/archive'))
  find('发送讲述').click()
  await until(isStored)
  await new Promise((resolve) => setTimeout(resolve, 500))
  return longest
})()`

/** How long keeping and uploading three minutes occupies a slow phone at most, in milliseconds. */
export async function measureStoring(context: BrowserContext, app: string): Promise<number> {
  const page = await openTab(context, app, 'phone=harmony&take=180')
  await page.locator('.recording-controls__record').click()
  await page.waitForTimeout(1500)
  const devTools = await context.newCDPSession(page)
  await devTools.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN })
  const longest = await page.evaluate<number>(STORE)
  await page.close()
  return longest
}
