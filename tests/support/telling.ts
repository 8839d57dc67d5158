/*
 * Opens the create tab for somebody who speaks, and works its recording buttons. `tellingOn` does
 * this for any opened app, and `openTelling` adds the set-up before it. `tell` leaves the
 * recording running, so the test itself taps `send` afterwards. What came of it can be read from
 * two sides: `rows` from the page, `heard` from the service.
 */
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { tapAfterSheet } from './after-sheet'
import { openApp, type OpenAppOptions, type OpenedApp } from './app'
import { CREATE_TAB } from './create-tab'

/** The create tab of somebody who would rather talk than type. */
export async function openTelling(options: OpenAppOptions) {
  // `options` come last, so a test can choose another person or path.
  const app = await openApp({ as: 'linwan', path: CREATE_TAB, isHurried: true, ...options })
  await app.service.call('POST', '/dev/interviewer', { pace: 0.1 })
  if (options.phone === 'ios') await app.page.getByRole('button', { name: '同意并继续' }).tap()
  return { ...app, ...tellingOn(app) }
}

export type Telling = Awaited<ReturnType<typeof openTelling>>

interface ToldMessage {
  state: string
  transcript: string
}

export function tellingOn({ page, service }: Pick<OpenedApp, 'page' | 'service'>) {
  const record = page.getByRole('button', { name: '录音讲述' })
  const send = page.getByRole('button', { name: '发送讲述' })

  return {
    record,
    send,
    /** Taps once and talks for two seconds. */
    async tell(meanwhile?: () => Promise<unknown>): Promise<void> {
      // A missing attribute reads as null and doesn't pass; the button has to say 'false'.
      await expect.poll(() => record.getAttribute('aria-disabled'), { timeout: 20_000 }).toBe('false')
      await tapAfterSheet(record)
      const permission = page.getByRole('button', { name: '继续', exact: true })
      // The question may or may not come, so this waits for whichever button is there first.
      // `isVisible` doesn't wait by itself. `exact` keeps '同意并继续' from matching too.
      await permission.or(send).first().waitFor()
      if (await permission.isVisible()) await permission.tap()
      await meanwhile?.()
      // Matches 00:02 to 00:09 only, so `meanwhile` has to be done before the timer shows 00:10.
      await expect.poll(() => page.getByRole('timer').textContent(), { timeout: 10_000 }).toMatch(/00:0[2-9]/)
    },
    /** The newest rows; of a spoken one, what can be done with it. */
    rows: (count: number): Promise<string[]> => readRows(page, count),
    /** What has arrived of everything that was told. */
    async heard(): Promise<string[]> {
      const { messages } = (await service.call('GET', '/dev/voice')) as { messages: ToldMessage[] }
      return messages.filter(({ state }) => state === 'delivered').map(({ transcript }) => transcript)
    },
  }
}

/**
 * The callback runs in the page and can't see variables from here, which is why `count` is handed
 * over as an argument.
 */
const readRows = (page: Page, count: number): Promise<string[]> =>
  page.locator('.chat-row').evaluateAll(
    (rows, newest) =>
      rows.slice(rows.length - newest).map((row) => {
        const told = row.querySelector('.voice-bubble')
        const feedback = told?.querySelector('.voice-bubble__feedback')?.textContent.replace(/\s+/g, ' ').trim()
        if (told) return `讲述${feedback ? ` [${feedback}]` : ''}`
        const isOwn = row.classList.contains('chat-row--user')
        // A row without a message text shows as '…', so it differs from one whose text is empty.
        const text = row.querySelector('.message-text')?.textContent ?? '…'
        return `${isOwn ? '我' : '记者'}：${text}`
      }),
    count,
  )
