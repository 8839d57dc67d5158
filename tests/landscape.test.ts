import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openFeed, waitForSecond, WATCHED } from './support/watching'

const CARD = '.page:not([inert]) .card-frame:not([inert])'

async function findLandscapeVideo(page: Page): Promise<void> {
  await waitForSecond(page, 0)
  while (!(await page.locator(CARD).getByRole('article', { name: '老莫的渡口' }).count())) {
    await page.keyboard.press('ArrowDown')
    await page.waitForTimeout(300)
  }
  await waitForSecond(page, 0)
}

const isPaused = (page: Page) => page.locator(WATCHED).evaluate((video: HTMLVideoElement) => video.paused)

it('has everything within reach when the phone is turned in the feed', async () => {
  const { page } = await openFeed()
  await findLandscapeVideo(page)
  await page.getByRole('button', { name: '全屏观看' }).tap()
  await page.getByRole('button', { name: '显示或收起播放控件' }).tap()
  // A tap that something else would take fails the test.
  await page.getByRole('button', { name: '选集', exact: true }).tap()
  await page.getByRole('button', { name: '关闭选集' }).tap()
  await page.getByRole('button', { name: '退出横屏' }).tap()
  await expect.poll(() => page.getByRole('navigation', { name: '产品主导航' }).isVisible()).toBe(true)
})

it('pauses a landscape episode with a tap on it, also while it offers to turn the phone', async () => {
  const { page } = await openFeed()
  await findLandscapeVideo(page)
  await page.locator(CARD).getByRole('button', { name: '观看完整剧情' }).tap()
  await page.getByRole('button', { name: '全屏观看' }).waitFor()
  await waitForSecond(page, 0)
  await page.locator(CARD).getByRole('button', { name: '暂停播放' }).tap()
  await expect.poll(() => isPaused(page)).toBe(true)
})
