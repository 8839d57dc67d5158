/*
 * Checks `useStrangerMessages` in a page setup against the test phone, whose faults delay or
 * refuse the answers. The tests follow what may stay on screen when the sign-in changes, a refresh
 * fails or a person is blocked. Most of them compare the three values of `shown`: whether the list
 * is allowed, how many rows it has, and the text that asks for a new check.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { signOut } from '../../../../tests/support/account-app'
import { openInboxPhone, type InboxPhone } from '../../../../tests/support/inbox-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { tellPersonBlocked } from '@/features/support/blocked-people'
import { decodeConversationPage } from '../inbox/inbox-pages'
import { useStrangerMessages } from './use-stranger-messages'

let phone: InboxPhone
beforeEach(async () => {
  phone = await openInboxPhone()
})
afterEach(async () => {
  // Setups close before the phone that they talk to, and faults are cleared while it is still
  // open.
  closePageSetups()
  await phone.clearFaults()
  phone.close()
})

/**
 * Waits for the first load, so that each test starts from a settled list.
 */
async function open() {
  const { result } = openPageSetup(useStrangerMessages)
  await vi.waitFor(() => expect(result.loading.value).toBe(false))
  return result
}
type Shown = Awaited<ReturnType<typeof open>>
const shown = ({ isAllowed, rows, recovery }: Shown) => [isAllowed.value, rows.value.length, recovery.value]

it('takes the list off the screen with the sign-in that it was read for, and reads it again when asked to', async () => {
  const page = await open()
  expect(shown(page)).toEqual([true, 1, ''])
  expect(page.rows.value[0]?.target).toMatch(/^chat-thread\?conversationId=./)
  // The same user, in a new session.
  await phone.signIn('linwan')
  expect(shown(page)).toEqual([false, 0, '登录状态已变化，请验证登录后重新查看。'])
  page.verify()
  await vi.waitFor(() => expect(shown(page)).toEqual([true, 1, '']))
})

it('shows nobody an answer that was asked for by somebody else', async () => {
  const page = await open()
  // The 30 ms leave time to sign out while the refresh is still waiting for its answer.
  await phone.fault({ does: 'answer-late', path: '/api/v1/conversations', delayMs: 30 })
  const refreshing = page.refresh(true)
  expect(page.refreshing.value).toBe(true)
  signOut()
  await refreshing
  expect([...shown(page), page.refreshing.value]).toEqual([false, 0, '登录状态已变化，请验证登录后重新查看。', false])
  // Nobody is signed in now, so `verify` changes the text and opens the login page instead of
  // reading.
  page.verify()
  expect([page.recovery.value, phone.opened.at(-1)]).toEqual([
    '请验证登录后查看陌生人私信。',
    expect.stringContaining('/pages/auth/login'),
  ])
})

// A 503 leaves the one row and fills `error`; a 403 takes the row away and speaks through
// `recovery`, with `error` empty.
it.each([
  [503, 'boom', [true, 1, ''], '会话列表加载结果未知，请重试'],
  [403, 'permission_denied', [false, 0, '当前无法查看陌生人私信，请验证登录后重试。'], ''],
])('keeps the rows when a refresh fails, unless they may not be seen: %i', async (status, code, left, error) => {
  const page = await open()
  await phone.fault({ does: 'refuse', path: '/api/v1/conversations', status, code })
  await page.refresh(false)
  expect([shown(page), page.error.value]).toEqual([left, error])
})

it('lets somebody who was blocked leave at once, also from a list that was under way', async () => {
  const page = await open()
  const listed = decodeConversationPage(await phone.call('/api/v1/conversations'))
  const userId = (listed.ok && listed.data.strangerItems[0]?.peer?.userId) || ''
  // Begun before the block, so its answer may still contain the person.
  const refreshing = page.refresh(true)
  await getConsumerApiClient().request(`/api/v1/privacy/blacklist/${userId}`, { method: 'PUT' })
  tellPersonBlocked({ userId })
  // Nothing is awaited after the telling: the row has to go in the same step.
  expect(page.rows.value).toEqual([])
  await refreshing
  // Waits until no refresh is running, so that the last check sees the final list and not a gap
  // before a late answer.
  await vi.waitFor(() => expect(page.refreshing.value).toBe(false))
  expect(page.rows.value).toEqual([])
})
