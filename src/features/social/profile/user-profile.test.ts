/*
 * Runs the user page against a local sample service and checks what it says and which buttons it
 * offers. Most cases follow one path: open a profile, order a fault, act, then compare the toast
 * and the button states. Lost requests and lost answers are told apart throughout, since the
 * server has done nothing in the first case and has acted in the second. Each test gets a new
 * phone, and what outlives a page is cleared afterwards.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { invalidateProfileCache } from '@/features/consume/content/public-profile'
import { blockUser } from '@/features/support/block-user'
import { messages } from '@/platform/messages/message-state'
import { pageNavigator } from '@/platform/page-host/host'
import { findSamplePerson } from '../../../../service/people'
import { neighbourhood } from '../../../../service/social/neighbourhood'
import { accessTokenOf, signOut } from '../../../../tests/support/account-app'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { useUserProfilePage } from './use-user-profile-page'

/** Nobody knows them, and they have asked nobody. */
const userId = neighbourhood.find(({ bio }) => bio.includes('慢慢认识'))?.userId ?? ''

let phone: CreationPhone
// Opened anew for each test, so follows, blocks and ordered faults do not carry over.
beforeEach(async () => {
  phone = await openCreationPhone('talk', 'linwan')
})
// The pages are closed before the phone they talk to. The profile cache and the toast live in
// shared modules, so they would otherwise reach the next test.
afterEach(() => {
  closePageSetups()
  invalidateProfileCache(userId)
  messages.hideToast()
  phone.close()
})

/**
 * By default the fault hits one request. With drop-answer on a follow, the follow itself is hit
 * and the profile read after it gets through, which is how the page learns the truth.
 */
const lose = (does: string, path = '/api/v1/*', times = 1) => phone.call('/dev/faults', { path, does, times })
const toast = (): string | undefined => messages.state.toast?.text

/**
 * Returns only when the profile is there and the relation is unlocked. A tap before that could be
 * turned away, and the test would then fail for the wrong reason.
 */
async function openProfile(id = userId) {
  const view = openPageSetup(useUserProfilePage, { userId: id })
  const page = view.result
  const { relation } = page
  await vi.waitFor(() => expect(page.phase.value).not.toBe('loading'))
  await vi.waitFor(() => expect(relation.value.relationshipLocked).toBe(false))
  return {
    ...view,
    ...page,
    // The order is followed, requested, locked. A plain follow reads [true, false, false].
    buttons: () => [relation.value.followed, relation.value.friendRequested, relation.value.relationshipLocked],
  }
}

/**
 * For each way, the toast after doing it and the toast after undoing it.
 */
const WAYS = { follow: ['已关注', '已取消关注'], befriend: ['好友申请已发送', '已撤回申请'] } as const

it.each(['follow', 'befriend'] as const)('does and undoes it once, however often it is tapped: %s', async (way) => {
  const page = await openProfile()
  const [done, undone] = WAYS[way]
  // Both taps start before either has an answer, so the second meets an action under way. If it
  // counted as a new tap it would open the question of undoing.
  await Promise.all([page[way](), page[way]()])
  expect([toast(), page.buttons()]).toEqual([done, [way === 'follow', way === 'befriend', false]])
  // Once the relation stands, a further tap only asks whether to undo it. The undoing itself
  // begins with confirmRemoval, here called twice to show that it runs once.
  await page[way]()
  await Promise.all([page.confirmRemoval(), page.confirmRemoval()])
  expect([toast(), page.buttons()]).toEqual([undone, [false, false, false]])
})

// With drop-request nothing reached the server, so the button stays off and the toast asks to try
// again. With drop-answer the server did act, and the page must find that out and report success.
it.each([
  ['follow', 'drop-request', '关注结果未知，请重试', false],
  ['follow', 'drop-answer', '已关注', true],
  ['befriend', 'drop-request', '好友申请结果未知，请重试', false],
  ['befriend', 'drop-answer', '好友申请已发送', true],
] as const)('ends at what the server holds: %s, %s', async (way, fault, said, isDone) => {
  const page = await openProfile()
  // Ordered only after the page is open, or the one fault would be spent on a read of the opening.
  await lose(fault)
  await page[way]()
  expect([toast(), page.buttons()]).toEqual([said, [way === 'follow' && isDone, way === 'befriend' && isDone, false]])
})

it.each([
  ['follow', 'followPending'],
  ['befriend', 'friendPending'],
] as const)('offers nothing again while the server is asked what became of it: %s', async (way, pending) => {
  const page = await openProfile()
  await lose('drop-answer')
  // The profile read that checks the outcome takes 300 ms longer, which leaves time to look at the
  // state in between.
  await phone.call('/dev/faults', { path: '/api/v1/profiles/*', does: 'answer-late', delayMs: 300, times: 1 })
  // Not awaited yet, because the pending state exists only until the check has ended.
  const acting = page[way]()
  await vi.waitFor(() => expect(page.relation.value.relationshipRecoveryBusy).toBe(true))
  expect(page.relation.value[pending]).toBe(true)
  await acting
  expect(page.relation.value[pending]).toBe(false)
})

// A visitor who has left hears of failures and open doubts, with the person's name in front, since
// the toast appears over some other page. Undefined stands for silence after success.
it.each([
  ['follow', false, 'drop-request', '：关注结果未知，请重试'],
  ['follow', false, 'drop-answer', undefined],
  ['befriend', false, 'drop-answer', undefined],
  ['follow', true, 'drop-request', '：取关结果待确认'],
  ['follow', true, 'drop-answer', undefined],
  ['befriend', true, 'drop-request', '：撤回结果待确认'],
] as const)(
  'tells who has left the page only what has failed: %s, taken back: %s, %s',
  async (way, isUndone, does, said) => {
    const page = await openProfile()
    if (isUndone) {
      await page[way]()
      // The second tap opens the question that confirmRemoval answers below.
      await page[way]()
      // Removes the toast of the follow or request, which would otherwise pass for the result of
      // the undoing.
      messages.hideToast()
    }
    await lose(does)
    const doing = isUndone ? page.confirmRemoval() : page[way]()
    // Closed while the request is still under way; the action has to finish without its page.
    page.close()
    await doing
    // If said is undefined, the whole expression is undefined and no toast may be there. Otherwise
    // the name is joined to the text.
    expect(toast()).toBe(said && page.displayName.value + said)
  },
)

// Here a lost request leaves the relation standing, so isStill is true, and a lost answer means it
// is gone. The buttons end unlocked in each case, because the follow-up read answers the doubt.
it.each([
  ['follow', 'drop-request', '取关结果待确认', true],
  ['follow', 'drop-answer', '已取消关注', false],
  ['befriend', 'drop-request', '撤回结果待确认', true],
  ['befriend', 'drop-answer', '好友申请状态已更新', false],
] as const)('ends there, too, when it is taken back: %s, %s', async (way, fault, said, isStill) => {
  const page = await openProfile()
  await page[way]()
  await page[way]()
  await lose(fault)
  await Promise.all([page.confirmRemoval(), page.confirmRemoval()])
  const buttons = [way === 'follow' && isStill, way === 'befriend' && isStill, false]
  expect([toast(), page.buttons()]).toEqual([said, buttons])
})

/** The question is answered before the test goes on. */
function unblock({ unblock: ask }: Awaited<ReturnType<typeof openProfile>>): Promise<void> {
  // The question has to count as drawn while it is asked and answered. ask() opens it before its
  // first wait, so it can be answered on the next line.
  messages.setDrawn(true)
  const unblocking = ask()
  messages.state.modals[0]?.answer('confirmed')
  // Set back at once, so that later messages in the test are not treated as drawn.
  messages.setDrawn(false)
  return unblocking
}

// Only a request that never arrives leaves the person blocked. An empty fault means that none is
// ordered.
it.each([
  ['nothing is lost', '', '已解除拉黑', false],
  ['the answer is lost', 'drop-answer', '已解除拉黑', false],
  ['it never arrives', 'drop-request', '解除黑名单失败，请稍后重试', true],
])('lets somebody back who was blocked, as far as the server knows: %s', async (_name, fault, said, isStill) => {
  await blockUser({ source: 'profile', targetId: userId, userId })
  const page = await openProfile()
  // The block is read separately from the profile, so openProfile returning does not mean that it
  // is known.
  await vi.waitFor(() => expect(page.relation.value.isBlocked).toBe(true))
  // The path is limited to this one blacklist entry, so no other request can use up the fault.
  if (fault) await lose(fault, `/api/v1/privacy/blacklist/${userId}`)
  await unblock(page)
  expect([toast(), page.relation.value.isBlocked]).toEqual([said, isStill])
})

it.each([
  ['the answer is lost', 'drop-answer', undefined],
  ['it never arrives', 'drop-request', '：解除黑名单失败，请稍后重试'],
])('tells who has left the page only what has failed: %s', async (_name, fault, said) => {
  await blockUser({ source: 'profile', targetId: userId, userId })
  const page = await openProfile()
  await vi.waitFor(() => expect(page.relation.value.isBlocked).toBe(true))
  await lose(fault, `/api/v1/privacy/blacklist/${userId}`)
  const unblocking = unblock(page)
  // Lets the confirmed answer reach the code that waits for it; only then does the unblocking
  // start.
  await nextTick()
  expect(page.relation.value.isUnblocking).toBe(true)
  // As with follows, the rest runs without the page: success stays silent and failure is told with
  // the name.
  page.close()
  await unblocking
  expect(toast()).toBe(said && page.displayName.value + said)
})

it('locks both buttons while nobody knows whether it was undone, until that is found out', async () => {
  const page = await openProfile()
  await page.follow()
  await page.follow()
  // The undoing happens on the server, but its answer is lost.
  await lose('drop-answer', '/api/v1/relationships/follow/*')
  // The read that should clear this up is refused once, so the doubt stays and the buttons remain
  // locked.
  await phone.call('/dev/faults', { path: '/api/v1/profiles/*', does: 'refuse', status: 500, times: 1 })
  await page.confirmRemoval()
  expect([page.relation.value.relationshipRecovery, page.buttons()[2]]).toEqual(['取关结果待确认', true])
  // Both faults are used up by now, so this check gets through and finds the follow gone.
  await page.recheck()
  expect([page.relation.value.relationshipRecovery, page.buttons()]).toEqual(['', [false, false, false]])
})

it('tells that both have asked each other', async () => {
  // Looks for somebody who has already asked the signed-in person. Asking them in turn makes the
  // two friends at once, instead of leaving a request pending.
  const { items } = (await phone.call('/api/v1/friend-requests?state=pending&direction=incoming')) as {
    items?: { userId: string }[]
  }
  const page = await openProfile(items?.[0]?.userId)
  await page.befriend()
  expect([toast(), page.relation.value.isFriend]).toEqual(['你们已经是好友', true])
})

/** Another page covers the profile, which stays open. */
const goOn = () => vi.spyOn(pageNavigator, 'isLoading').mockReturnValue(true)

it('tells nobody who has gone on to another page that both have asked each other: that is no failure', async () => {
  const { items } = (await phone.call('/api/v1/friend-requests?state=pending&direction=incoming')) as {
    items?: { userId: string }[]
  }
  const page = await openProfile(items?.[0]?.userId)
  // The request is started first and the page covered afterwards, so the answer arrives when the
  // user is already elsewhere.
  const asking = page.befriend()
  goOn()
  await asking
  // No toast, yet the covered page itself must show the friendship when the user comes back.
  expect([toast(), page.relation.value.isFriend]).toEqual([undefined, true])
})

it('tells who has gone on to another page that their request was accepted before they took it back', async () => {
  const page = await openProfile()
  await page.befriend()
  // Opens the question of taking the request back.
  await page.befriend()
  messages.hideToast()
  const code = 'friend_request_already_accepted'
  // Stands for the other person accepting first: the server refuses the withdrawal with 409 and
  // this code, which the page must report as an acceptance and not as a general failure.
  await phone.call('/dev/faults', { path: '/api/v1/friend-requests/*', does: 'refuse', status: 409, code, times: 1 })
  const undoing = page.confirmRemoval()
  goOn()
  await undoing
  expect(toast()).toBe(`${page.displayName.value}：对方已通过好友申请`)
})

it('tells who has gone on to another page that nobody knows whether somebody is still followed', async () => {
  const page = await openProfile()
  await page.follow()
  await page.follow()
  messages.hideToast()
  // The undoing is lost on its way and the check after it is refused, so the result stays unknown
  // and the user must hear of it.
  await lose('drop-request', '/api/v1/relationships/follow/*')
  await phone.call('/dev/faults', { path: '/api/v1/profiles/*', does: 'refuse', status: 500, times: 1 })
  const undoing = page.confirmRemoval()
  goOn()
  await undoing
  expect(toast()).toBe(`${page.displayName.value}：取关结果待确认`)
})

it('shows nothing of the first viewer to the next one', async () => {
  const page = await openProfile()
  await page.follow()
  await page.follow()
  // Makes sure that the first viewer really has an open question; without it the null further down
  // would prove nothing.
  expect(page.removal.value).not.toBeNull()
  page.hide()
  // The account changes while the page is hidden, so the change is taken up with the page out of
  // sight.
  getConsumerSession().setSession({ accessToken: accessTokenOf('ana'), refreshToken: 'other' })
  page.show()
  // Looked at directly after show, without waiting: the old relation must be gone before the new
  // one is read.
  expect([page.phase.value, page.removal.value, page.relation.value.followed]).toEqual(['loading', null, false])
})

it('tells a guest who becomes known how they stand, and takes nothing away meanwhile', async () => {
  signOut()
  const page = await openProfile()
  // Opens the share panel as a guest, to see whether signing in closes it.
  page.share()
  expect(page.relation.value.relationshipKnown).toBe(false)
  await phone.signInAs('xiaoman')
  // The profile stays on screen during the new read. Falling back to loading would blank the page
  // and close the panel.
  expect([page.phase.value, page.sharing.payload.value !== null]).toEqual(['ready', true])
  await vi.waitFor(() => expect(page.relation.value.relationshipKnown).toBe(true))
  expect(page.sharing.payload.value).not.toBeNull()
})

it('lists the premieres also to somebody who has signed in while they came', async () => {
  const page = await openProfile(findSamplePerson('heqingshan')?.userId)
  // Left running on purpose, so that the sign-in falls between the request and its answer.
  const older = page.loadPremieres()
  await phone.signInAs('xiaoman')
  // If the first read is still running, this call returns at once, so both are awaited before the
  // list is looked at.
  const newer = page.loadPremieres()
  await Promise.all([older, newer])
  expect(page.premieres.value.items.length).toBeGreaterThan(0)
})

it('shows nobody who is gone', async () => {
  // Opened without openProfile, which waits for the relation to be unlocked; here the page is to
  // end in an error.
  const page = openPageSetup(useUserProfilePage, { userId: 'nobody' }).result
  await vi.waitFor(() => expect(page.phase.value).toBe('error'))
  expect(page.errorMessage.value).toBe('用户不存在或资料不可用，请返回重试')
})

it('leads others to a work itself, and its author to its page', async () => {
  // The signed-in person serves as the author, so the first profile is their own and the second is
  // somebody else's.
  const { userId: author } = (await phone.call('/api/v1/auth/me')) as { userId?: string }
  const [own, other] = [await openProfile(author), await openProfile('6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c02')]
  for (const page of [own, other]) {
    const drama = page.profile.value?.cards.find(({ contentKind }) => contentKind === 'drama')
    // If a profile has no drama, nothing opens and the comparison below fails for want of an
    // entry.
    if (drama) await page.openWork(drama)
  }
  // The query is cut off, since only the kind of page matters. The order is that of the loop: own
  // work first.
  expect(phone.opened.map((path) => path.split('?')[0])).toEqual([
    'navigate /pages/consume/drama-detail',
    'navigate /pages/consume/player',
  ])
})
