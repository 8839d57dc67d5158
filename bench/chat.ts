import type { BrowserContext } from 'playwright-core'

const ROUNDS = 60

/** To finished layout in a long talk: a piece of a streamed reply against a short talk, a key in the field against an empty one. */
export async function measureLongTalk(context: BrowserContext, chat: string) {
  const empty = await measureTalk(context, chat, 1)
  const short = await measureTalk(context, chat, 50)
  const long = await measureTalk(context, chat, 1000)
  return { pieceRatio: long.piece / short.piece, keyRatio: long.key / empty.key }
}

async function measureTalk(context: BrowserContext, chat: string, rows: number) {
  const page = await context.newPage()
  await page.goto(`${chat}?phone=android&rows=${rows}`)
  await page.waitForFunction(() => window.chatProbe?.events.some(({ name }) => name === 'historyPositioned'))
  await page.waitForSelector('.page-stack:not(.is-changing)')
  const times = await page.evaluate(async (rounds) => {
    const field = document.querySelector('textarea')
    const stream = document.querySelector('.create-chat-stream-content')
    if (!field || !stream) throw new Error('There is no chat')
    const time = async (change: () => void): Promise<number> => {
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
      const startedAt = performance.now()
      change()
      // All that follows from it runs in microtasks.
      await new Promise<void>((resolve) => {
        const { port1, port2 } = new MessageChannel()
        port1.onmessage = () => resolve()
        port2.postMessage(null)
      })
      stream.getBoundingClientRect()
      return performance.now() - startedAt
    }
    const [pieces, keys]: number[][] = [[], []]
    for (let round = 0; round < rounds; round += 1) {
      keys?.push(
        await time(() => {
          field.value += '雨'
          field.dispatchEvent(new InputEvent('input', { bubbles: true }))
        }),
      )
    }
    void window.chatProbe.answer(1e9)
    for (let round = 0; round < rounds; round += 1) pieces?.push(await time(() => window.chatProbe.write('雨会停的')))
    return { pieces: pieces ?? [], keys: keys ?? [] }
  }, ROUNDS)
  await page.close()
  // The fastest of many: whatever else the machine does only adds to it.
  return { piece: Math.min(...times.pieces), key: Math.min(...times.keys) }
}
