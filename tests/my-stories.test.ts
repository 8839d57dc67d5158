/*
 * Prepares a service with sample stories, opens the list of stories on it, and checks that the
 * list keeps its place and that halted work goes on. openMyStories sets up the service through a
 * first app and shows the list in a second one, which gets the first as sameAs. What the tests
 * change on the service later goes through that same app.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { seeInPassing } from './support/passing-words'

const MY_STORIES = '/pages/create/my-stories'

async function openMyStories(order: object) {
  const app = await openApp({ as: 'linwan', path: '/pages/consume/home' })
  // The order has to be in before the list is opened, so the first app starts on another page.
  await app.service.call('POST', '/dev/interviewer', order)
  const { page } = await openApp({ as: 'linwan', path: MY_STORIES, sameAs: app })
  const named = (name: string) => page.getByRole('button', { name, exact: true })
  // The page of the second app replaces the one that came with the first.
  return { ...app, page, named, cards: page.locator('.story-card') }
}

it('lists all stories page by page, and keeps its place while one of them is read or adopted', async () => {
  const { page, cards } = await openMyStories({ sampleStories: 42 })
  await expect
    .poll(
      async () => {
        // The list grows only as its end comes into view, so each round scrolls to the last card
        // and counts again, until the 42 ordered stories and three more are there.
        await cards.last().scrollIntoViewIfNeeded()
        return cards.count()
      },
      { timeout: 60_000 },
    )
    .toBe(45)
  const draft = cards.filter({ hasText: '采用此文稿' }).last()
  await draft.scrollIntoViewIfNeeded()
  // The card is held by its position from here on: once its story is adopted, the filter by button
  // text would no longer find it. This needs a parent whose children up to this card are all story
  // cards.
  const index = await draft.evaluate((card) => [...(card.parentElement?.children ?? [])].indexOf(card))
  const story = cards.nth(index)
  // A card without a box gives NaN, which is never less than 40, so the poll in comeBack goes on
  // until the card is back.
  const topOf = async (): Promise<number> => (await story.boundingBox())?.y ?? Number.NaN
  const place = await topOf()
  const comeBack = async (): Promise<void> => {
    await page.goBack()
    await page.waitForSelector('.page-stack:not(.is-changing)')
    // A story that was adopted has one button less.
    await expect.poll(async () => Math.abs((await topOf()) - place)).toBeLessThan(40)
  }
  await story.getByText('开始阅读').tap()
  await page.getByText('我是在一个普通的下午').first().waitFor()
  await comeBack()

  await story.getByRole('button', { name: '采用此文稿' }).tap()
  await page.getByRole('button', { name: '确认', exact: true }).tap()
  await page.getByRole('textbox', { name: '故事名' }).waitFor()
  await comeBack()
  await story.getByText('版本已确认').waitFor()
})

it('goes on with halted work once points were bought, after a way back or a restart', async () => {
  const app = await openMyStories({ sampleStories: 2, points: 0 })
  await app.cards.filter({ hasText: '王婶的收音机' }).getByRole('button', { name: '继续', exact: true }).tap()
  await app.named('去购买积分').tap()
  await expect.poll(() => app.page.url()).toContain('/pages/me/points-buy?continuationId=')
  await app.page.goBack()
  // There are still none: the question comes again.
  await app.named('关闭积分不足弹窗').tap()
  // The page is closed before the points arrive, so that the work can only be taken up by the app
  // that is opened next, on a page other than the list.
  await app.page.close()
  await app.service.call('POST', '/dev/interviewer', { points: 300 })
  const { page } = await openApp({ as: 'linwan', path: '/pages/me/settings', sameAs: app })
  await page.getByRole('heading', { name: '设置' }).waitFor()
  await seeInPassing(page, '已受理继续创作，请查看最新进度', () =>
    page.evaluate((path) => void (location.hash = path), MY_STORIES),
  )
  // On a busy machine the story may be finished before anybody looks.
  const story = page.locator('.story-card', { hasText: '王婶的收音机' })
  await story.getByText(/查看进度|开始阅读/).waitFor()
})
