import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { OpenedApp, OpenAppOptions } from './app'
import { openApp } from './app'

interface EveningRow {
  item: { programItemId: string }
  startMs: number
  endMs: number
}

/** An evening that begins in so many seconds; a negative number began so long ago. */
export async function beginEvening({ service }: OpenedApp, order: object) {
  const { premiereId } = (await service.call('POST', '/dev/premieres', order)) as { premiereId: string }
  const change = (changes: object) => service.call('POST', '/dev/premieres', { premiereId, ...changes })
  /** What is on, by the server's own clock. */
  async function rowOn(): Promise<EveningRow | undefined> {
    const evenings = (await service.call('GET', '/dev/premieres')) as { premiereId: string; row?: EveningRow }[]
    return evenings.find((one) => one.premiereId === premiereId)?.row
  }
  return {
    premiereId,
    change,
    rowOn,
    /** Lets what is on end in a few seconds. */
    async skipToEnd(): Promise<void> {
      const { endMs = 0 } = (await rowOn()) ?? {}
      await change({ skipSeconds: Math.max(0, (endMs - Date.now()) / 1000 - 5) })
    },
  }
}
export type RoomEvening = Awaited<ReturnType<typeof beginEvening>>

/** Somebody at home, before there is an evening. On an iPhone they agree to what the app asks at its start. */
export async function openVisitor(options: OpenAppOptions): Promise<OpenedApp> {
  const app = await openApp({ path: '/pages/launch/conference', ...options })
  if (options.phone === 'ios') await app.page.getByRole('button', { name: '同意并继续' }).tap()
  await app.page.getByRole('heading', { name: '首映礼', exact: true }).waitFor()
  await app.page.locator('.page-stack:not(.is-changing)').waitFor()
  return app
}

/** As a link does that is opened in the running app. */
export async function enterRoom({ page }: OpenedApp, { premiereId }: RoomEvening, role = 'viewer'): Promise<void> {
  const query = new URLSearchParams({ premiereId, role })
  await page.evaluate((hash) => void (location.hash = hash), `#/pages/launch/conference-room?${query}`)
}

/** How many seconds a phone's film is from the second that all should see, which is the first clip's so far. */
async function latenessOf(page: Page, evening: RoomEvening): Promise<number> {
  const row = await evening.rowOn()
  const position = await page
    .locator('video')
    .evaluate((video: HTMLVideoElement) => (video.paused ? NaN : video.currentTime))
  return (Date.now() - (row?.startMs ?? NaN)) / 1000 - 3 - position
}

export const expectTogether = (page: Page, evening: RoomEvening, withinMs = 40_000): Promise<void> =>
  expect.poll(async () => Math.abs(await latenessOf(page, evening)), { timeout: withinMs }).toBeLessThan(2)
