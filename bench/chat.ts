import type { BrowserContext } from 'playwright-core'
import { median } from './median'

/** A busy machine slows one of the two talks down now and then, but not in most goes. */
const GOES = 5
const ROUNDS = 25
/** One alone takes less than a clock can tell from nothing. */
const IN_ONE_GO = 20

type Task = 'pieces' | 'keys'

/** To finished layout in a long talk: pieces of a streamed reply against a short talk, keys in the field against an empty one. */
export async function measureLongTalk(context: BrowserContext, chat: string, task: Task): Promise<number> {
  const ratios: number[] = []
  for (let go = 0; go < GOES; go += 1) {
    const fewMs = await measureTalk(context, chat, task === 'keys' ? 1 : 50, task)
    ratios.push((await measureTalk(context, chat, 1000, task)) / fewMs)
  }
  return median(ratios)
}

async function measureTalk(context: BrowserContext, chat: string, rows: number, task: Task): Promise<number> {
  const page = await context.newPage()
  await page.goto(`${chat}?phone=android&rows=${rows}`)
  await page.waitForFunction(() => window.chatProbe?.events.some(({ name }) => name === 'historyPositioned'))
  await page.waitForSelector('.page-stack:not(.is-changing)')
  await page.evaluate(coverMouse)
  const times = await page.evaluate(
    async ([wanted, rounds, inOneGo]) => {
      const field = document.querySelector('textarea')
      const stream = document.querySelector('.create-chat-stream-content')
      if (!field || !stream) throw new Error('There is no chat')
      const { port1, port2 } = new MessageChannel()
      // All that follows from a change runs in microtasks.
      const settle = () =>
        new Promise((resolve) => {
          port1.onmessage = resolve
          port2.postMessage(null)
        })
      const changes = {
        pieces: () => window.chatProbe.write('雨会停的'),
        keys() {
          field.value += '雨'
          field.dispatchEvent(new InputEvent('input', { bubbles: true }))
        },
      }
      if (wanted === 'pieces') void window.chatProbe.answer(1e9)
      const goes: number[] = []
      for (let round = 0; round < rounds; round += 1) {
        await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
        const startedAt = performance.now()
        for (let count = 0; count < inOneGo; count += 1) {
          changes[wanted]()
          await settle()
          stream.getBoundingClientRect()
        }
        goes.push(performance.now() - startedAt)
      }
      return goes
    },
    [task, ROUNDS, IN_ONE_GO] as const,
  )
  await page.close()
  // The fastest of many: other work of the machine only adds to it.
  return Math.min(...times)
}

/** After each change, a browser on a desk looks for what lies under its mouse, through all rows. A phone has none. */
function coverMouse(): void {
  const cover = document.body.appendChild(document.createElement('div'))
  cover.style.cssText = 'position: fixed; z-index: 9999; inset: 0 auto auto 0; width: 4px; height: 4px'
}
