import type { Locator } from 'playwright-core'
import { developmentOrigin, openApp, type OpenAppOptions } from './app'
import { createFinger } from './finger'

/** The chat's screen alone, with a talk that needs no server. */
export async function openChatScreen({ pose = {}, ...options }: OpenAppOptions = {}) {
  const origin = developmentOrigin()
  const { page } = await openApp({ origin, file: 'dev/chat/index.html', pose, ...options })
  const stream = page.getByLabel('对话', { exact: true })
  await page.waitForFunction(() => window.chatProbe?.events.some(({ name }) => name === 'historyPositioned'))
  // A page that is just opening takes no touches.
  await page.waitForSelector('.page-stack:not(.is-changing)')
  return {
    page,
    stream,
    finger: await createFinger(page),
    field: page.getByRole('textbox', { name: '输入消息' }),
    /** How far it is to the newest row. */
    distanceToEnd: () => stream.evaluate((one) => one.scrollHeight - one.scrollTop - one.clientHeight),
    answer: (everyMs: number) => page.evaluate((pause) => void window.chatProbe.answer(pause), everyMs),
  }
}

/**
 * From now on notes in every frame where the row stands that somebody reads. Gives how far it has strayed from its first
 * place at most.
 */
export async function watchReadRow(stream: Locator): Promise<() => Promise<number>> {
  const watched = await stream.evaluateHandle((area) => {
    const { top } = area.getBoundingClientRect()
    const rows = [...area.querySelectorAll('.create-chat-row')]
    const row = rows.find((one) => one.getBoundingClientRect().bottom > top + 40)
    if (!row) throw new Error('No row is to be seen')
    const place = row.getBoundingClientRect().top
    const seen = { farthest: 0, frames: 0 }
    const look = (): void => {
      const now = row.isConnected ? row.getBoundingClientRect().top : Number.POSITIVE_INFINITY
      seen.farthest = Math.max(seen.farthest, Math.abs(now - place))
      seen.frames += 1
      requestAnimationFrame(look)
    }
    requestAnimationFrame(look)
    return seen
  })
  return () =>
    watched.evaluate(async (seen) => {
      while (seen.frames <= 3) await new Promise(requestAnimationFrame)
      return seen.farthest
    })
}
