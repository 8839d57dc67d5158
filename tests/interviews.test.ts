/*
 * Takes an invited interview from the author's link to a guest's answer and back to the author's
 * list, and checks the pages on which authors answer themselves. `invite` yields the author's app
 * and the link, and `accept` opens that link beside the author's app, so that a fault set through
 * the author also strikes the guest. The keyboard tests share one window size and compare the
 * lower edge of an element with what the keyboard leaves free.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp, originOf, type OpenedApp } from './support/app'
import { poseIphoneBrowser } from './support/iphone-browser'
import { seeInPassing } from './support/passing-words'

const ANSWERS = '/api/v1/invites/interviews/answers'
const QUESTION = '第一次上夜车，您多大？'
const TOLD = '十九岁。师傅说，夜车上的人都不爱说话，你别多问。'
/**
 * Height in pixels. In a window 640 high, an element may reach down to 340 at most.
 */
const KEYBOARD = 300

const bottomOf = async (element: Locator): Promise<number> => {
  // An element without a box gives NaN, which is never less than or equal to a limit, so a poll
  // goes on instead of passing for something that isn't there.
  const { y = Number.NaN, height = 0 } = (await element.boundingBox()) ?? {}
  return y + height
}

const tap = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).tap()

/** The author makes an invitation and copies its link. */
async function invite(realLife?: number): Promise<{ author: OpenedApp; link: URL }> {
  const path = '/pages/h5/h5-invite?interviewId=interview-night-train'
  const author = await openApp({ realLife, as: 'linwan', path })
  await author.page.getByText(QUESTION).waitFor()
  await tap(author.page, '发送采访邀请')
  await seeInPassing(author.page, '链接已复制', () => tap(author.page, '复制链接'))
  // The link is read back from the clipboard, so the guest gets exactly what the author would
  // paste.
  return { author, link: new URL(await author.page.evaluate(() => navigator.clipboard.readText())) }
}

/** Somebody without an account taps the link in a phone's browser. */
async function accept(author: OpenedApp, { pathname, search }: URL): Promise<Page> {
  // Just the path and the query of the link are used. Its origin gives way to that of the web
  // build under test.
  const { page, origin } = await openApp({ sameAs: author, build: 'web', origin: originOf('web') })
  await page.goto(origin + pathname + search)
  await page.getByText('爸爸跑夜车的那些年').waitFor()
  await tap(page, '接受采访')
  return page
}

it.each([
  {
    what: 'her answer',
    lose: ({ context }: OpenedApp) => context.setOffline(true),
    reconnect: ({ context }: OpenedApp) => context.setOffline(false),
  },
  {
    what: 'the reply to it',
    lose: async ({ service }: OpenedApp) => {
      // A browser may send once more by itself what got no reply.
      await service.fail({ path: ANSWERS, does: 'drop-answer' })
      // The look-up of an earlier request is cut as well, or the page could learn that the answer
      // had arrived after all.
      await service.fail({ path: `${ANSWERS}/requests/*`, does: 'drop-request' })
    },
    reconnect: ({ service }: OpenedApp) => service.clearFaults(),
  },
])("brings a grandmother's answer to the author once, though $what gets lost", async ({ lose, reconnect }) => {
  const { author, link } = await invite(1)
  const guest = await accept(author, link)
  const question = guest.locator('.chat__text', { hasText: QUESTION })
  const fontSize = await question.evaluate((element) => Number.parseFloat(getComputedStyle(element).fontSize))
  expect(fontSize).toBeGreaterThanOrEqual(26)

  const field = guest.getByRole('textbox', { name: '采访回答' })
  // A first draft has to survive a reload before the full answer replaces it.
  await field.fill('十九岁。')
  await guest.reload()
  await expect.poll(() => field.inputValue()).toBe('十九岁。')
  await field.fill(TOLD)
  // The connection breaks after the page and its question are there, so the submission is what
  // gets lost.
  await lose(author)
  await tap(guest, '提交回答')
  await guest.getByText('回答提交结果待核验，请查询原回答').waitFor()
  await reconnect(author)
  await guest.reload()
  // `openApp` taps "重试原回答", as the server is far away. The receipt may need a second look.
  const again = guest.getByRole('button', { name: '重新核验' })
  const isFiled = async (): Promise<boolean> => {
    // The button may go between the look and the tap. A tap that fails within its second is
    // therefore ignored, and the heading alone decides whether the poll is done.
    if (await again.isVisible()) await again.tap({ timeout: 1000 }).catch(() => undefined)
    return guest.getByRole('heading', { name: '本次回答已提交' }).isVisible()
  }
  await expect.poll(isFiled, { interval: 500, timeout: 30_000 }).toBe(true)

  const { page } = await openApp({ as: 'linwan', sameAs: author, path: '/pages/me/my-interviews?tab=ongoing' })
  await page.getByText('已回答 1/3 个问题').waitFor()
  await tap(page, '查看：爸爸跑夜车的那些年')
  await page.getByText(TOLD).waitFor()
  // The answer was sent more than once at most on the way; the author must find it a single time.
  expect(await page.getByText(TOLD).count()).toBe(1)
})

it("keeps an answer and its button in sight above the keyboard of an iPhone's browser", async () => {
  const size = { width: 360, height: 640 }
  const { page, context, origin } = await openApp({ build: 'web', size })
  // The pose belongs to the context and is set before the page under test is loaded.
  await poseIphoneBrowser(context, KEYBOARD)
  await page.goto(`${origin}/pages/h5/h5-accept?inviteId=invite-open`)
  await tap(page, '接受采访')
  const field = page.getByRole('textbox', { name: '采访回答' })
  await field.tap()
  await field.fill(TOLD)
  const send = page.getByRole('button', { name: '提交回答' })
  // The button is measured rather than the field, since the guest has to reach it while the
  // keyboard is open: 640 - 300 leaves 340.
  await expect.poll(() => bottomOf(send)).toBeLessThanOrEqual(size.height - KEYBOARD)
  await send.tap()
  await page.getByRole('heading', { name: '本次回答已提交' }).waitFor()
})

it.each(['ios', 'android'] as const)('lets authors answer themselves above the keyboard (%s)', async (phone) => {
  const size = { width: 360, height: 640 }
  const path = '/pages/create/interview'
  const { page } = await openApp({ phone, as: 'linwan', size, path, pose: { keyboard: 'touch' } })
  // The consent is asked for on the iOS phone here, and it would cover the list of interviews.
  if (phone === 'ios') await tap(page, '同意并继续')
  await page.getByText('爸爸跑夜车的那些年').tap()
  const field = page.getByRole('textbox', { name: '本人的文字回答' })
  await field.tap()
  await field.fill(TOLD)
  await expect.poll(() => bottomOf(field)).toBeLessThanOrEqual(size.height - KEYBOARD)
  await page.getByRole('checkbox').tap()
  await tap(page, '提交这一题的回答')
  await page.getByText('这一题的回答已提交。').waitFor()
  await page.getByText('当前已提交的本人回答').waitFor()
})

it('leads to the list of interviews from a summary that the chat has opened without one', async () => {
  const { page } = await openApp({ as: 'linwan', path: '/pages/create/interview' })
  await page.getByText('选择一份已有采访').waitFor()
  // Setting the hash changes the page without loading the app anew, and the address names no
  // interview. `void` keeps the assigned text from being returned.
  await page.evaluate(() => void (location.hash = '#/pages/create/interview-summary'))
  await tap(page, '返回采访列表')
  await page.getByRole('heading', { name: '采访回流' }).waitFor()
  expect(page.url()).toContain('#/pages/create/invite-manage')
})
