/*
 * Measures how promptly a message is read aloud, as multiples of what a bare audio element needs
 * for the same sound. WATCH notes the moments in `window.speech`, and READ resets these notes,
 * plays two sentences and then the bare element, and divides. Both share that object, so they need
 * the same page, without a reload between rounds.
 */
import type { BrowserContext } from 'playwright-core'
import { median } from './median'
import { controlNetwork } from './network'

const ROUNDS = 12

/** Notes when the page hears of the first sentence, and when sounds begin and end. */
const WATCH = `
  const speech = (window.speech = { toldAt: 0, url: '', began: [], ended: [] })
  const { open } = XMLHttpRequest.prototype
  XMLHttpRequest.prototype.open = function (method, url) {
    if (url.endsWith('/read-aloud/stream')) this.addEventListener('progress', () => {
      speech.toldAt ||= performance.now()
      speech.url = /"audioUrl":"([^"]+)"/.exec(this.responseText)?.[1] ?? ''
    })
    return open.apply(this, arguments)
  }
  const { play } = HTMLMediaElement.prototype
  HTMLMediaElement.prototype.play = function () {
    // It plays anew after every jump, too.
    this.onplaying = () => (this.onplaying = null, speech.began.push(performance.now()))
    this.onended = () => speech.ended.push(performance.now())
    return play.apply(this, arguments)
  }`

/** Reads the newest message aloud, until its second sentence has begun. */
const READ = `(async () => {
  Object.assign(speech, { toldAt: 0, began: [], ended: [] })
  const until = async (isSo) => { while (!isSo()) await new Promise((resolve) => setTimeout(resolve, 5)) }
  const speaker = [...document.querySelectorAll('.read-button')].at(-1)
  speaker.click()
  await until(() => speech.began.length === 1)
  await new Promise((resolve) => setTimeout(resolve, 500))
  posedPhone.readerVoice.skipTo(1e6)
  await until(() => speech.began.length === 2)
  speaker.click()
  const bare = new Audio(speech.url)
  const startedAt = performance.now()
  await bare.play()
  await until(() => speech.began.length === 3)
  bare.pause()
  const bareMs = speech.began[2] - startedAt
  return { first: (speech.began[0] - speech.toldAt) / bareMs, next: (speech.began[1] - speech.ended[0]) / bareMs }
})()`

/** How long the first sentence of a message takes to be heard, and the next one after it, against a bare audio element. */
export async function measureSpeech(context: BrowserContext, app: string): Promise<{ first: number; next: number }> {
  const page = await context.newPage()
  // Init scripts only run on navigations that follow, so this has to precede `goto`. It then
  // replaces `open` and `play` before the app's own scripts can use them.
  await page.addInitScript(WATCH)
  await page.goto(`${app}/?as=linwan#/pages/create/create-entry`)
  await page.locator('.read-button:enabled').last().waitFor()
  // Awaits the reply before the network is limited.
  await page.evaluate(`fetch('/dev/interviewer', { method: 'POST', body: '{"pace":0}' })`)
  const setNetwork = await controlNetwork(page)
  await setNetwork('limited')
  const rounds: { first: number; next: number }[] = []
  // One round at a time: READ counts the sounds that began, from zero to three, and the third is
  // the bare element's.
  for (let round = 0; round < ROUNDS; round += 1) rounds.push(await page.evaluate(READ))
  await page.close()
  // If the page hears of the sentence at 1000 ms, its sound begins at 1300 and the bare element
  // takes 200, `first` is 1.5. The two medians are taken apart, so they may stem from different
  // rounds.
  return { first: median(rounds.map(({ first }) => first)), next: median(rounds.map(({ next }) => next)) }
}
