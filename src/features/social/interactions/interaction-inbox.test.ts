import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { tellPersonBlocked } from '@/features/support/blocked-people'
import { messages } from '@/platform/messages/message-state'
import { signOut } from '../../../../tests/support/account-app'
import { openInboxPhone, type InboxPhone } from '../../../../tests/support/inbox-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { knownReads } from '../inbox/known-reads'
import type { InteractionItem } from './interaction-records'
import { useInteractionInbox } from './use-interaction-inbox'

let phone: InboxPhone
beforeEach(async () => {
  phone = await openInboxPhone()
})
afterEach(async () => {
  closePageSetups()
  messages.hideToast()
  await phone.clearFaults()
  phone.close()
})

async function open() {
  const page = openPageSetup(useInteractionInbox)
  const { lists } = page.result
  // Looks up the selected tab anew at each try, so it also serves after `select`.
  const settled = () => vi.waitFor(() => expect(lists.pages.value[lists.tab.value].loading).toBe(false))
  await settled()
  return {
    ...page.result,
    show: page.show,
    hide: page.hide,
    settled,
    rows: () => lists.pages.value[lists.tab.value].items,
  }
}
/**
 * Throws when no row fits, so a test stops with the missing action's name and not at a later line.
 */
const find = (rows: readonly InteractionItem[], action: InteractionItem['action']): InteractionItem => {
  const row = rows.find((item) => item.action === action)
  if (!row) throw new Error(`nobody did: ${action}`)
  return row
}
/**
 * Counts requests for interaction pages of both tabs, so tests compare it with an earlier count.
 */
const reads = (): number => phone.sent.filter((call) => call.endsWith('/notifications/interactions')).length

it('has both lists, page by page, and asks again only for what is old', async () => {
  const { lists, settled, rows } = await open()
  const first = rows().length
  lists.ask('loadMore')
  await vi.waitFor(() => expect(rows().length).toBeGreaterThan(first))
  lists.select('followers')
  await settled()
  expect(new Set(rows().map(({ action }) => action))).toEqual(new Set(['follow']))
  const before = reads()
  lists.select('feed')
  await settled()
  // The feed was loaded less than a minute ago, so coming back to it sends nothing.
  expect(reads()).toBe(before)
  // Exactly 60 seconds later counts as old already, because `select` compares with `>=`.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  lists.select('followers')
  await vi.waitFor(() => expect(reads()).toBe(before + 1))
})

it('shows no news of a follower who was blocked, also when the list was being read then', async () => {
  const { lists, settled, rows } = await open()
  lists.select('followers')
  await settled()
  const userId = rows()[0]?.actor?.userId ?? ''
  const before = rows().length
  lists.ask('refresh')
  // The block comes while the refresh is still under way, so neither the rows on show nor the
  // answer to come may bring the person back.
  tellPersonBlocked({ userId })
  await settled()
  expect([rows().length, rows().some(({ actor }) => actor?.userId === userId)]).toEqual([before - 1, false])
})

it('leads to what a row is about, and counts it as read then, whatever a later answer says', async () => {
  const { actions, rows, lists, settled } = await open()
  const row = find(rows(), 'like')
  const isUnread = () => rows().find(({ notificationId }) => notificationId === row.notificationId)?.readAt === null
  // Confirming another row must leave this one unread, which `wasUnread` shows further down.
  knownReads.confirmNotification('another', '2026-12-24T12:00:00Z')
  // The server never hears that the row was read, so the refresh below can still bring it as
  // unread. The row has to stay read by what `knownReads` remembers.
  await phone.fault({ does: 'drop-request', path: '/api/v1/notifications/*/read' })
  const wasUnread = isUnread()
  actions.openWork(row)
  await vi.waitFor(() => expect(isUnread()).toBe(false))
  lists.ask('refresh')
  await settled()
  expect([wasUnread, isUnread(), phone.opened]).toEqual([
    true,
    false,
    [expect.stringContaining(`releaseId=${row.content?.releaseId}`)],
  ])
})

it('leaves a row unread whose page did not open', async () => {
  const { actions, rows } = await open()
  const row = find(rows(), 'like')
  // With the reason `failed`, `open` shows the toast and doesn't reach `see`, so `readAt` stays
  // null.
  phone.road.outcome = { ok: false, reason: 'failed' }
  actions.openDetail(row)
  await vi.waitFor(() => expect(messages.state.toast?.text).toBe('暂时无法打开，请重试'))
  expect(find(rows(), 'like').readAt).toBeNull()
})

it('keeps an answer until it has arrived, and sends it once', async () => {
  const { actions, reply, rows, hide, show } = await open()
  const row = find(rows(), 'comment')
  actions.reply(row)
  reply.draft.value = '谢谢'
  // Hiding the page closes the reply but leaves its draft. Choosing the same comment again brings
  // the words back.
  hide()
  show()
  expect(reply.target.value).toBeNull()
  actions.reply(row)
  expect(reply.draft.value).toBe('谢谢')
  // The comment gets through and only its first answer is lost. The person must still hear of
  // success, and the server's own list must hold the comment once.
  await phone.fault({ does: 'drop-answer', path: '/api/v1/comments', method: 'POST', times: 1 })
  await reply.submit('谢谢')
  expect([reply.target.value, messages.state.toast?.text]).toEqual([null, '回复已发送'])
  const { items } = await phone.call<{ items: { body: string }[] }>('/api/v1/comments/mine?limit=100')
  expect(items.filter(({ body }) => body === '谢谢')).toHaveLength(1)
})

it('opens one conversation, however often it is asked for', async () => {
  const { actions, lists, rows, settled } = await open()
  lists.select('followers')
  await settled()
  const row = find(rows(), 'follow')
  actions.message(row)
  // The second call follows in the same tick, before the first can have found a conversation. One
  // request and one opened page are expected from both.
  actions.message(row)
  await vi.waitFor(() =>
    expect(phone.opened).toEqual([expect.stringContaining('/pages/social/chat-thread?conversationId=')]),
  )
  expect(phone.sent.filter((call) => call === 'POST /api/v1/conversations')).toHaveLength(1)
})

it('asks to sign in when the server no longer answers, and lets a reply wait for its writer', async () => {
  const { lists, rows, reply, actions, settled } = await open()
  actions.reply(find(rows(), 'comment'))
  reply.draft.value = '只给他看'
  // A 403 ends as `forbidden`, which empties the list and makes `isSignedOut` true.
  await phone.fault({ does: 'refuse', path: '/api/v1/notifications/interactions', status: 403, code: 'forbidden' })
  lists.ask('refresh')
  await vi.waitFor(() => expect(lists.isSignedOut.value).toBe(true))
  expect(rows()).toEqual([])
  await phone.clearFaults()
  // The same person signs in again. The open reply is gone and the rows are back, but the draft
  // still belongs to them and returns with the comment.
  signOut()
  await phone.signIn('linwan')
  await settled()
  expect([lists.isSignedOut.value, reply.target.value, rows().length > 0]).toEqual([false, null, true])
  actions.reply(find(rows(), 'comment'))
  expect(reply.draft.value).toBe('只给他看')
})
