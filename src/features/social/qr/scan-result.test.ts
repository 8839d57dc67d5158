/*
 * Tests what the page after a scan does with the person found: it sends a friend request, explains
 * the outcome, and hides the person from other accounts. Each test stashes a person for an account
 * and then mounts `useScanResult`, in that order. The server's answers come from `reply` and
 * `relation`, read at each request, and `app.sent` shows what was really asked.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { stashScannedUser } from './scanned-user'
import { useScanResult } from './use-scan-result'

const linwan = {
  userId: 'linwan',
  name: '林晚',
  gender: 'female',
  region: '',
  avatarInitial: '林',
  serverConfirmed: true,
  avatarUrl: null,
} as const

let app: AccountApp
let reply: { data?: object; status?: number; error?: string }
/**
 * What the profile says about the two people. Null leaves the page no way to find out what became
 * of an unanswered request.
 */
let relation: object | null
beforeEach(() => {
  relation = null
  reply = { data: { requestId: 'r', state: 'pending' } }
  app = openAccountApp({
    '/api/v1/friend-requests': () => reply,
    '/api/v1/profiles/linwan': () => ({
      data: { userId: 'linwan', publicUserId: '218604913', displayName: '林晚', viewerRelationship: relation },
    }),
  })
  signIn('chenmo')
})
afterEach(() => {
  closePageSetups()
  app.close()
})

function signIn(userId: string): void {
  signInAs(userId)
  getAccountState().login(userId)
}

// An undefined label means the button keeps its usual text. `relation` is null in all these rows,
// so a failed or empty reply stays unconfirmed.
it.each<[string, typeof reply, string | undefined, string]>([
  ['a request that waits', { data: { requestId: 'r', state: 'pending' } }, undefined, '好友申请已发送，等待对方确认'],
  ['friends already', { data: { requestId: 'r', state: 'accepted' } }, '暂不可申请', '你们已经是好友'],
  ['no answer', { status: 500, error: 'boom' }, '申请待确认', '申请结果待确认，请到“我的申请”查看'],
  ['a reply that says nothing', { data: {} }, '申请待确认', '申请结果待确认，请到“我的申请”查看'],
  ['somebody who is gone', { status: 404, error: 'public_user_id_not_found' }, undefined, '未找到对应的Tavlo号'],
])('asks once, and tells of %s', async (_name, answer, label, message) => {
  reply = answer
  stashScannedUser('chenmo', linwan)
  const { result } = openPageSetup(useScanResult)
  // Two presses at once, the second before the first has an answer, must make a single request.
  await Promise.all([result.add(), result.add()])
  expect([result.actionLabel.value, result.statusMessage.value]).toEqual([label, message])
  expect(app.sent.filter(({ path }) => path === '/api/v1/friend-requests')).toHaveLength(1)
})

// The request always fails with 500 here, and the relation in the profile decides. `calls` counts
// requests after a second press: with `outgoingPending` false the first never arrived, so asking
// again is right and makes 2. In the other rows the second press must send nothing.
it.each([
  ['has not arrived', { outgoingPending: false }, undefined, '好友申请结果未知，请重试', 2],
  ['has arrived', { outgoingPending: true }, undefined, '好友申请已发送，等待对方确认', 1],
  ['made them friends', { friend: true }, '暂不可申请', '你们已经是好友', 1],
])('finds out that a request of which nothing was heard %s', async (_name, known, label, message, calls) => {
  // Everything is false except what the row names.
  relation = { self: false, following: false, friend: false, outgoingPending: false, ...known }
  reply = { status: 500, error: 'boom' }
  stashScannedUser('chenmo', linwan)
  const { result } = openPageSetup(useScanResult)
  await result.add()
  expect([result.actionLabel.value, result.statusMessage.value]).toEqual([label, message])
  await result.add()
  expect(app.sent.filter(({ path }) => path === '/api/v1/friend-requests')).toHaveLength(calls)
})

it('asks nobody to be their own friend', async () => {
  stashScannedUser('chenmo', { ...linwan, userId: 'chenmo' })
  const { result } = openPageSetup(useScanResult)
  await result.add()
  // `sent` is empty altogether: the page knows from the ids alone and asks the server nothing.
  expect([result.actionLabel.value, app.sent]).toEqual(['这是我自己', []])
})

it('shows nobody whom another user has scanned', () => {
  // Stashed for linwan while chenmo is signed in, so the page must not show it.
  stashScannedUser('linwan', linwan)
  expect(openPageSetup(useScanResult).result.profile.value).toBeNull()
  stashScannedUser('chenmo', linwan)
  const { result } = openPageSetup(useScanResult)
  expect(result.profile.value).toEqual(linwan)
  // The account changes while the page is open. The person has to vanish at once, without a new
  // mount.
  signIn('linwan')
  expect([result.profile.value, result.statusMessage.value]).toEqual([null, '账号已切换，请重新扫码'])
})
