/*
 * Follows what blocking somebody does to messages, unread counts, profiles and the feed. Two
 * signed-in phones are used for the talk, because there must first be a follower and a message
 * that can disappear. The same person is then unblocked and blocked again from another page, so
 * the steps of the first test build on each other.
 */
import { expect, it } from 'vitest'
import { findSamplePerson } from '../service/people'
import { openApp } from './support/app'
import { seeInPassing } from './support/passing-words'
import { openOtherPhone } from './support/signed-in'
import { openFeed } from './support/watching'

const idOf = (name: string): string => findSamplePerson(name)?.userId ?? ''

it('blocks a stranger from what they wrote, says so on their page, and lets them back there', async () => {
  const own = await openApp({ phone: 'ios', as: 'linwan', path: '/pages/social/messages' })
  const { page } = own
  const stranger = await openOtherPhone(own, 'chujian')
  // Takes the last match, since a button of the same name may also be on a page or sheet further
  // down. For a pattern `exact` has no effect.
  const tap = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).last().tap()
  await stranger.make('relationships/follow', { targetUserId: idOf('linwan') })
  const { conversationId } = await stranger.make('conversations', { participantIds: [idOf('linwan')] })
  const words = { conversationId, clientMessageId: 'hello', kind: 'text', text: '在吗', mediaId: null }
  await stranger.make('messages', words)
  await tap('同意并继续')

  const unread = page.getByRole('button', { name: /^消息，\d+ 条未读消息$/ }).last()
  // The number is cut out of the spoken label: "消息，5 条未读消息" gives 5, and 3 is expected after the
  // blocking.
  const countUnread = async () => Number(/\d+/.exec((await unread.getAttribute('aria-label')) ?? '')?.[0])
  await page.getByRole('button', { name: /^初见/ }).waitFor()
  // Counted only when the stranger's talk is listed.
  const before = await countUnread()
  await tap(/^初见/)
  await tap('举报当前私信')
  await tap('拉黑该用户')
  await seeInPassing(page, '已加入黑名单', () => tap('拉黑'))
  await page.getByRole('button', { name: /^初见/ }).waitFor({ state: 'hidden' })
  // The message and the news of a follower.
  await expect.poll(countUnread).toBe(before - 2)

  const profile = `#/pages/consume/user-profile?userId=${idOf('chujian')}`
  await page.evaluate((hash) => void (location.hash = hash), profile)
  await page.getByText('你已拉黑对方').waitFor()
  expect(await page.getByRole('button', { name: '加关注' }).count()).toBe(0)
  await tap('解除拉黑')
  await tap('解除')
  await page.getByRole('button', { name: '加关注' }).waitFor()

  // Also from their page the way back leads past their talk.
  await page.goBack()
  await tap(/^初见/)
  await tap('查看初见的主页')
  await tap('更多操作')
  await tap('拉黑用户')
  await tap('拉黑')
  // The talk must be gone from the document and not just covered, or the way back would lead into
  // it.
  await page.locator('[data-route="pages/social/chat-thread"]').waitFor({ state: 'detached' })
  await expect.poll(() => page.url()).toContain('/pages/social/messages')
})

it('shows nothing more of an author whom somebody has blocked from the feed', async () => {
  const { page } = await openFeed({ phone: 'android', as: 'heqingshan' })
  const cards = page.locator('.page:not([inert]) .card-frame')
  // Cards that aren't the current one are inert, so this is the card a viewer has before them.
  const active = page.locator('.page:not([inert]) .card-frame:not([inert])')
  const theirs = cards.filter({ hasText: /雨停之前别回头|旧书店不打烊/ })
  // The first card and the third are of the same author.
  await expect.poll(() => theirs.count()).toBe(2)
  await active.getByRole('button', { name: '分享' }).tap()
  await page.getByRole('button', { name: '拉黑作者' }).tap()
  await page.getByRole('button', { name: '拉黑', exact: true }).tap()
  await active.getByText('夜车开往海边').waitFor()
  // Polled first, so that the single count after it is taken when the list has settled.
  await expect.poll(() => cards.count()).toBe(3)
  expect(await theirs.count()).toBe(0)
})
