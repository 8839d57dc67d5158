import type { BrowserContext } from 'playwright-core'

const SLOWDOWN = 6
const ROUNDS = 3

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

/**
 * Sends a story of three minutes. Gives the longest time for which nothing else can happen until it is stored, against
 * the time that its sound takes to be decoded.
 */
const STORE = `(async () => {
  const until = async (isSo) => { while (!isSo()) await new Promise((resolve) => setTimeout(resolve, 4)) }
  const isKept = () => Object.entries(localStorage).some(([key, value]) => key.includes('voiceOutbox') && value.includes('filePath'))
  const isStored = () => performance.getEntriesByType('resource').some(({ name }) => name.endsWith('/archive'))
  let longest = 0
  const tasks = new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) longest = Math.max(longest, duration)
  })
  performance.setResourceTimingBufferSize(1000)
  document.querySelector('.recording-controls__record').click()
  // Until then the posed phone writes the file.
  await until(isKept)
  tasks.observe({ type: 'longtask' })
  await until(isStored)
  await new Promise((resolve) => setTimeout(resolve, 500))
  tasks.disconnect()
  const text = new Uint8Array(180 * 32000).fill(7).toBase64()
  const times = Array.from({ length: 7 }, () => {
    const startedAt = performance.now()
    Uint8Array.fromBase64(text)
    return performance.now() - startedAt
  })
  return longest / times.sort((one, other) => one - other)[3]
})()`

/** How long keeping and uploading three minutes occupies a slow phone at most, against decoding them. */
export async function measureStoring(openBrowser: () => Promise<BrowserContext>, app: string): Promise<number> {
  const ratios: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) ratios.push(await tellStory(await openBrowser(), app))
  // The least of several: other work of the machine only adds to it.
  return Math.min(...ratios)
}

async function tellStory(context: BrowserContext, app: string): Promise<number> {
  const page = await context.newPage()
  await page.addInitScript(HUM)
  await page.goto(`${app}/?as=linwan&phone=harmony&take=180#/pages/create/create-entry`)
  await page.locator('.recording-controls__record[aria-disabled=false]').click()
  await page.getByRole('button', { name: '继续', exact: true }).click()
  await page.getByRole('timer').filter({ hasText: '00:02' }).waitFor()
  const devTools = await context.newCDPSession(page)
  await devTools.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN })
  const ratio = await page.evaluate<number>(STORE)
  await page.close()
  return ratio
}
