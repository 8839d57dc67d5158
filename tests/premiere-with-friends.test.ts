/*
 * Plays whole evenings with several people, each in an app of their own that meets the author's on
 * one service. In the first test `apply` yields the link, `support` turns it into a ticket for
 * each friend, and the author then enters the hall. In the second the link travels through a talk
 * inside the app. Both use `prove` wherever a phone number has to be confirmed by a code.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { tapAfterSheet } from './support/after-sheet'
import { openApp, originOf, type OpenedApp } from './support/app'
import { seeInPassing } from './support/passing-words'
import { beginEvening, openVisitor } from './support/premiere-room'

const DRAMA = 'finished-well-water-asset'
const FRIENDS = ['13900030001', '13900030002', '13900030003']

/** One step's button often lies where that of the last one was. */
const tap = (page: Page, name: string) => tapAfterSheet(page.getByRole('button', { name, exact: true }))

/** The author speaks, writes, picks an evening, and starts the app anew when no answer comes. Then they copy the link for friends. */
async function apply({ page, service }: OpenedApp): Promise<URL> {
  await tap(page, '保存并继续')
  await page.getByRole('textbox').first().fill('谢谢你们今晚来。')
  await page.getByRole('textbox').last().fill('我们下次再见。')
  await page.getByRole('checkbox', { name: '使用平台默认音色' }).tap()
  await tap(page, '开始录音')
  await tap(page, '同意')
  await tap(page, '停止录音')
  await tap(page, '保存并继续')
  await page.locator('[aria-pressed]:enabled').first().tap()
  // The fault has no limit of times, so it lasts until `clearFaults`. The order matters: the
  // application is sent while answers are lost, and the next tap must work although the app was
  // never told of its success.
  await service.fail({ method: 'POST', path: '/api/v1/premieres', does: 'drop-answer' })
  await tap(page, '申请首映礼')
  // It is looked up whether that has arrived.
  await tap(page, '发给好友')
  await service.clearFaults()
  await seeInPassing(page, '链接已复制', () => tap(page, '复制链接'))
  // Returned as a URL because the callers need its path and query apart from its origin.
  return new URL(await page.evaluate(() => navigator.clipboard.readText()))
}

/**
 * Confirms a phone number: asks for a code, reads it from the service and ends with the button
 * named by `purpose`, which differs from screen to screen. It returns after that tap, so the
 * caller has to wait for the outcome.
 */
async function prove({ page, service }: OpenedApp, phone: string, purpose: string, isOldPhone = false): Promise<void> {
  await page.getByRole('textbox', { name: '手机号' }).fill(phone)
  await tap(page, '发送验证码')
  const field = page.getByRole('textbox', { name: '验证码' })
  await field.waitFor()
  // It drops the page while the friend reads the message in another app.
  if (isOldPhone) await page.reload()
  // After a reload the same locator finds the field anew. The page must have kept both the step
  // and the number, as no second code is asked for here.
  await field.fill(await service.readSmsCode(phone))
  await tap(page, purpose)
}

/** A friend opens the link in a browser, as chats hand it over, and comes out of it with a ticket. */
async function support(author: OpenedApp, link: URL, phone: string): Promise<string | null> {
  const friend = await openApp({ build: 'web', meets: author, origin: originOf('web') })
  const { page, origin } = friend
  // Path and query are the author's, but the origin is that of the friend's web build. The
  // additions start with `&` because the link already has a query, and they must not disturb the
  // reading of it.
  await page.goto(`${origin}${link.pathname}${link.search}&from=singlemessage&isappinstalled=0`)
  await tap(page, '验证手机号后助力')
  await prove(friend, phone, '验证并助力', true)
  await tapAfterSheet(page.getByRole('button', { name: '查看入场票券' }))
  // The ticket page already knows the number from the support before it, yet it asks for a new
  // proof.
  expect(await page.getByRole('textbox', { name: '手机号' }).inputValue()).toBe(phone)
  await prove(friend, phone, '验证并读取票券')
  const ticket = await page.getByText(/^票券 /).textContent()
  await page.goBack()
  await page.getByRole('heading', { name: '助力成功' }).first().waitFor()
  // Only what was just done is told as done.
  await page.reload()
  await page.getByRole('heading', { name: '尚未确认' }).waitFor()
  await tap(page, '返回邀请页')
  await page.getByRole('button', { name: '验证手机号后助力' }).waitFor()
  return ticket
}

it('brings an author and three friends together for an evening', async () => {
  const author = await openApp({ as: 'heqingshan', path: `/pages/launch/conference-apply?dramaId=${DRAMA}` })
  const link = await apply(author)
  // The friends act at the same time, each with their own number and app, so their codes and
  // supports may arrive in any order.
  const tickets = await Promise.all(FRIENDS.map((phone) => support(author, link, phone)))
  // Three different texts are needed. A ticket given twice would leave 2 in the set, and texts
  // that were missing would count as one `null`.
  expect(new Set(tickets).size).toBe(FRIENDS.length)

  const premiereId = link.searchParams.get('premiereId')
  const own = `/pages/me/my-launch-detail?premiereId=${premiereId}`
  const { page } = await openApp({ as: 'heqingshan', meets: author, path: own })
  await page.getByText('预约成功', { exact: true }).waitFor()

  // Nobody has given the author a ticket, but the evening is theirs.
  const tab = await openApp({ as: 'heqingshan', meets: author, path: '/pages/launch/conference' })
  await tap(tab.page, '检票入场')
  await tab.page.getByRole('button', { name: '签到进入首映礼放映厅' }).waitFor()
  await tab.page.close()
  // Naming the premiere moves the existing one to a second ago, so the tickets and the author's
  // check-in belong to the evening that now begins.
  await author.service.call('POST', '/dev/premieres', { premiereId, inSeconds: -1 })
  await page.reload()
  await tap(page, '进入放映厅')
  await tap(page, '签到进入首映礼放映厅')
  await page.getByText('首映礼现场').waitFor({ timeout: 60_000 })
})

it('lets an author invite a friend in a talk, and the friend tap, take a ticket and watch', async () => {
  const author = await openVisitor({ as: 'linwan' })
  const evening = await beginEvening(author, { tickets: 'none', inSeconds: 600, pace: 0.5 })
  // Changing the hash moves within the running app without loading it again. `void` keeps the
  // assigned text from being handed back.
  const open = (path: string) => author.page.evaluate((hash) => void (location.hash = hash), `#${path}`)
  await open(`/pages/launch/my-launch-invite-watch?premiereId=${evening.premiereId}`)
  await tap(author.page, '发给好友')
  await seeInPassing(author.page, '链接已复制', () => tap(author.page, '复制链接'))
  const link = await author.page.evaluate(() => navigator.clipboard.readText())
  // The friend's list of messages is open before anything is sent, and it is not reloaded later,
  // so the invitation has to arrive in the open page.
  const friend = await openApp({ as: 'chenmo', meets: author, path: '/pages/social/messages' })
  const { page } = friend
  await open('/pages/social/messages')
  await author.page.getByRole('button', { name: '与陈默聊天' }).tap()
  await author.page.getByLabel('消息内容').fill(link)
  await tap(author.page, '发送消息')
  await author.page.getByText('邀请已发送', { exact: true }).waitFor()

  const talk = page.getByRole('button', { name: /^林晚.*首映邀请/ })
  // The list must name the invitation in words and not show the raw link that was typed.
  expect(await talk.textContent()).not.toContain('http')
  await talk.tap()
  await tap(page, '查看邀请')
  await tap(page, '接受邀请')
  await prove(friend, '13800010002', '验证并预约')
  await page.getByRole('heading', { name: '预约成功' }).first().waitFor()
  // The card leads to the ticket from now on.
  await page.goBack()
  await page.getByRole('button', { name: '已预约' }).waitFor()
  // The first step back led from the ticket to the invitation, and this one leads to the talk with
  // its card.
  await page.goBack()
  await tap(page, '查看邀请')
  await page.getByRole('button', { name: '跳过红毯，进入放映厅' }).tap()
  await page.getByRole('heading', { name: '首映礼放映厅' }).waitFor()
  // The friend already waits in the hall, so the new beginning has to reach an open page.
  await evening.change({ inSeconds: 3 })
  await page.getByText('首映礼现场').waitFor({ timeout: 60_000 })
})
