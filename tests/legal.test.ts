/*
 * Checks how the app deals with its legal documents: a changed agreement that must be accepted or
 * refused, a policy opened through a plain path, and the layout of a long document. The tests that
 * depend on the date go through reloadLater, which moves the page's clock before loading again.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp } from './support/app'

const DRAMA = '/pages/consume/drama-detail?id=7'
const POLICY = '/pages/me/privacy-policy'

/** The built-in documents hold from November 2026 on, and the test may run earlier. */
async function reloadLater(page: Page): Promise<void> {
  // The date has to be set first, so that the reloaded app starts with it. Timers keep running
  // under a fixed time.
  await page.clock.setFixedTime('2026-12-24T12:00:00Z')
  await page.reload()
}

it('asks for a new agreement before the user goes on, and once only', async () => {
  const { page, service } = await openApp({ as: 'linwan', path: DRAMA })
  await service.call('POST', '/dev/new-agreement')
  await reloadLater(page)
  await page.getByRole('tab', { name: '用户协议' }).click()
  await page.getByText('更新日期：2026年12月1日').waitFor()
  await page.getByRole('button', { name: '同意并继续' }).click()
  await expect.poll(() => page.url()).toContain(`#${DRAMA}`)

  await page.reload()
  // The address is right straight after a reload. Waiting for the network to rest gives a second
  // question the time to appear.
  await page.waitForLoadState('networkidle')
  expect(page.url()).toContain(`#${DRAMA}`)
})

it('shows a guest the document that an older app has sent them to', async () => {
  const { page, origin } = await openApp({ build: 'web' })
  // POLICY follows the origin without a hash, unlike the addresses that the app makes itself.
  await page.goto(origin + POLICY)
  await page.getByRole('heading', { name: '隐私政策' }).first().waitFor()
  expect(page.url()).toContain(POLICY)
})

it('signs out whoever does not agree', async () => {
  const { page, service } = await openApp({ as: 'linwan', path: DRAMA })
  await service.call('POST', '/dev/new-agreement')
  await reloadLater(page)
  // Listening starts before the tap, or the request could be gone before anybody waits for it.
  const signOut = page.waitForRequest(
    (request) => request.method() === 'DELETE' && /auth\/session$/.test(request.url()),
  )
  await page.getByRole('button', { name: '暂不同意' }).click()
  await signOut
  await expect.poll(() => page.url()).toContain('#/pages/consume/home')
})

it('jumps to a chapter each time its line is tapped, and keeps tables inside the page', async () => {
  const { page } = await openApp({ path: POLICY, size: { width: 360, height: 740 } })
  // A second tap during a smooth scroll would be lost.
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await reloadLater(page)
  const line = page.getByRole('button', { name: /^六、/ })
  const chapter = page.getByRole('heading', { name: /^六、/ })
  // Both places move together as the page scrolls, so their difference stays the same: a heading
  // at 150 and a line at -900 are 1050 apart. More than 740, the height of the screen, means that
  // the two can't be seen together.
  const distance = async () => ((await chapter.boundingBox())?.y ?? 0) - ((await line.boundingBox())?.y ?? 0)
  const isOnTop = async () => ((await chapter.boundingBox())?.y ?? 0) < 200
  for (const _tap of [1, 2]) {
    // Playwright scrolls the line back into view before it clicks, so the second round has to jump
    // again.
    await line.click()
    await expect.poll(isOnTop).toBe(true)
    expect(await distance()).toBeGreaterThan(740)
  }
  const [pageWidth, tableWidth] = await page.evaluate(() => [
    document.querySelector('.frame__body')?.scrollWidth,
    document.querySelector('.legal-table')?.scrollWidth,
  ])
  // The page is as wide as the screen although the table needs at least 640, so the table must
  // scroll within itself.
  expect(pageWidth).toBe(360)
  expect(tableWidth).toBeGreaterThanOrEqual(640)
})
