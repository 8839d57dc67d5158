import { expect, it } from 'vitest'
import { openApp } from './support/app'

const MY_STORIES = '/pages/create/my-stories'

async function openMyStories(order: object) {
  const app = await openApp({ as: 'linwan', path: '/pages/consume/home' })
  await app.service.call('POST', '/dev/interviewer', order)
  const { page } = await openApp({ as: 'linwan', path: MY_STORIES, sameAs: app })
  const named = (name: string) => page.getByRole('button', { name, exact: true })
  return { ...app, page, named, cards: page.locator('.story-card') }
}

it('lists all stories page by page, and keeps its place while one of them is read', async () => {
  const { page, cards } = await openMyStories({ sampleStories: 42 })
  const oldest = cards.nth(44)
  await expect
    .poll(async () => {
      await cards.last().scrollIntoViewIfNeeded()
      return cards.count()
    })
    .toBe(45)
  await oldest.scrollIntoViewIfNeeded()
  const place = await oldest.boundingBox()
  await oldest.getByText('开始阅读').tap()
  await page.getByText('我是在一个普通的下午').first().waitFor()
  await page.goBack()
  await page.waitForSelector('.page-stack:not(.is-changing)')
  await expect.poll(() => oldest.boundingBox()).toEqual(place)
})

it('goes on with halted work once points were bought, after a way back or a restart', async () => {
  const app = await openMyStories({ sampleStories: 2, points: 0 })
  await app.named('继续').tap()
  await app.named('去购买积分').tap()
  await expect.poll(() => app.page.url()).toContain('/pages/me/points-buy?continuationId=')
  await app.page.goBack()
  // There are still none: the question comes again.
  await app.named('关闭积分不足弹窗').tap()
  await app.page.close()
  await app.service.call('POST', '/dev/interviewer', { points: 300 })
  const { page } = await openApp({ as: 'linwan', path: MY_STORIES, sameAs: app })
  await page.getByText('已受理继续创作，请查看最新进度').waitFor()
  await expect.poll(() => page.getByText('查看进度').count()).toBe(2)
})
