/*
 * Tests the author's side of inviting: the page that picks a work, a role and a friend, and the
 * page that is opened for a given role. `openCreationPhone` supplies a signed-in author and a
 * service that takes ordered faults, and records each request in `phone.sent`. Most tests open a
 * page, disturb the creation of an invitation, and then compare the message, the share link and
 * the number of invitations requested. That number matters because an invitation that may already
 * exist must not be made twice.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { messages } from '@/platform/messages/message-state'
import type { FaultOrder } from '../../../../service/fault-orders'
import { accessTokenOf } from '../../../../tests/support/account-app'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { UNCONFIRMED_INVITATION } from './creation-guard'
import { useRoleInvitePage } from './use-role-invite-page'
import { useRoleSelectPage } from './use-role-select-page'

const FILM = 'asset-promo-village'
const INVITATIONS = `/api/v1/promo-videos/${FILM}/cast-invitations`

let phone: CreationPhone
beforeEach(async () => {
  phone = await openCreationPhone('talk', 'heqingshan')
})
afterEach(() => {
  closePageSetups()
  phone.close()
  // A toast belongs to the app and not to a page, so closing the pages wouldn't remove it before
  // the next test.
  messages.hideToast()
})

const order = (fault: FaultOrder) => phone.call('/dev/faults', fault)
/**
 * The list is read from the same path; a role in the body tells the requests that make an
 * invitation from those reads.
 */
const invitationsMade = () => phone.sent.filter(({ path, body }) => path === INVITATIONS && body.roleId).length

/**
 * With no options it opens the page for a known film and role. It waits for the stories to settle,
 * well or badly, and then for the role to be selected, since a tap before that would have nothing
 * to invite for.
 */
async function openPage(options: Record<string, string> = { assetId: FILM, roleId: '孙女' }) {
  const page = openPageSetup(() => useRoleInvitePage(() => undefined), options).result
  const { invitation, sharing } = page
  await vi.waitFor(() => expect(['ready', 'error']).toContain(invitation.storyPhase.value))
  await vi.waitFor(() => expect(invitation.roleId.value).toBe(options.roleId ?? ''))
  // A function, so that each call reads the link of that moment; it is empty while nothing is
  // shared.
  return { ...page, ...invitation, link: () => sharing.payload.value?.shareUrl ?? '' }
}

it('shares the same invitation however often it is asked for, and a friend can open it', async () => {
  const page = await openPage()
  expect(page.context.value.inviteCopy).toBe('邀请你参演《给孙女讲四十年》第一讲中的「孙女」角色。')
  // The second tap arrives while the first is still being sent. The one after closing gets the
  // receipt that was kept, so the link is the same and the count stays at 1.
  await Promise.all([page.inviteWechat(), page.inviteWechat()])
  const link = page.link()
  page.sharing.close()
  await page.inviteWechat()
  expect([page.link(), invitationsMade()]).toEqual([link, 1])
  const { searchParams } = new URL(link)
  // Opened with nothing but what the link carries, which proves that the id and the capability in
  // it belong together.
  const path = `/api/v1/cast-invitations/${searchParams.get('invitationId')}`
  const opened = await phone.call(`${path}?capability=${searchParams.get('capability')}`)
  expect(opened).toMatchObject({ state: 'pending', roleName: '孙女' })
})

// The last column counts requests after two taps. A lost answer or a 503 leaves it open whether
// the invitation exists, so the second tap sends nothing: 1. A 422 is a clear refusal, so it may
// be tried again: 2.
it.each([
  ['its answer is lost', { does: 'drop-answer' }, UNCONFIRMED_INVITATION, 1],
  ['the server breaks down', { does: 'refuse', status: 503 }, UNCONFIRMED_INVITATION, 1],
  ['it is refused', { does: 'refuse', status: 422 }, '邀请创建失败，请核对视频状态后重试。', 2],
] as const)('makes an invitation again only when there is none: %s', async (_name, fault, message, made) => {
  const page = await openPage()
  await order({ path: INVITATIONS, times: 1, ...fault })
  await page.inviteWechat()
  expect([page.message.value, page.link()]).toEqual([message, ''])
  await page.inviteWechat()
  expect(invitationsMade()).toBe(made)
})

it('picks a video by way of its story, and forgets everything behind a choice that changes', async () => {
  const page = await openPage({})
  const [film, of] = ['promo-told-sewing-machine-2', 'novel-sample-published']
  // The film doesn't belong to this story, so the story alone isn't enough to select it.
  await page.selectWork({ storyId: 'novel-sample-new', assetId: film })
  expect(page.promo.value).toBeNull()
  await page.selectWork({ storyId: of, assetId: film })
  // A name of 41 characters, one with a line break and a blank one are each turned down. The
  // padded name after them is trimmed, so adding it again without spaces doesn't make a second
  // role.
  for (const name of ['一'.repeat(41), '外\n婆', ' ']) page.addRole(name)
  expect(page.roles.value).toEqual([])
  page.addRole(' 外婆 ')
  page.addRole('外婆')
  expect([page.roles.value.length, page.role.value?.name, page.canInvite.value]).toEqual([1, '外婆', true])
  page.selectKind('promo')
  expect([page.story.value, page.promo.value, page.role.value, page.canInvite.value]).toEqual([null, null, null, false])
})

it('invites nobody to a video that may yet change', async () => {
  const page = await openPage({ assetId: 'promo-told-sewing-machine-4' })
  expect(page.promo.value).toMatchObject({ canInvite: false })
  // No role can be added either, so the roles stay idle and aren't even loaded.
  page.addRole('外婆')
  expect([page.roles.value, page.rolePhase.value]).toEqual([[], 'idle'])
})

it('lists friends page by page, and tells the one who is invited', async () => {
  const page = await openPage()
  page.togglePlatform()
  await vi.waitFor(() => expect(page.friendPhase.value).toBe('ready'))
  // `true` asks for the next page, which is added to the first; together they make 27 friends.
  await page.loadFriends(true)
  expect([page.friends.value.length, page.hasMoreFriends.value]).toEqual([27, false])
  page.friendId.value = page.friends.value[0]?.friendId ?? ''
  await page.invitePlatform()
  // An invitation to a friend goes to that person's account, so there is no link to share.
  expect(page.link()).toBe('')
  expect(phone.sent.at(-1)?.body).toMatchObject({ subjectUserId: page.friendId.value })
})

it('selects what it was opened for as soon as that can be read', async () => {
  await order({ path: '/api/v1/promo-videos', times: 1, does: 'refuse', status: 500 })
  await order({ path: INVITATIONS, times: 1, does: 'refuse', status: 500 })
  const page = openPageSetup(() => useRoleInvitePage(() => undefined), { assetId: FILM, roleId: '孙女' }).result
  const { kind, promoPhase, rolePhase, role } = page.invitation
  await vi.waitFor(() => expect([kind.value, promoPhase.value]).toEqual(['promo', 'error']))
  // The failures are mended one after the other: the videos load at the second try, which leads to
  // the roles, whose own fault is still waiting. The role from the address must survive both.
  await page.retryPromos()
  expect(rolePhase.value).toBe('error')
  await page.loadRoles()
  expect(role.value?.name).toBe('孙女')
})

it('says nothing on the next page of an invitation that is still being made', async () => {
  const page = await openPage()
  const creating = page.create()
  // Closed before the answer is there; the creation then has to end with null instead of a
  // receipt.
  closePageSetups()
  expect(await creating).toBeNull()
})

it('tells whoever has left the page that nobody knows of their invitation, when the answer is about another one', async () => {
  const page = await openPage()
  const answer = { data: { assetId: 'another' }, status: 200, requestId: 'r', headers: new Headers() }
  // Set after the page has loaded, so the one false answer goes to the creation. Its asset id
  // isn't the one that was ordered, so a status of 200 doesn't count as a receipt, and with the
  // page gone a toast has to tell it.
  vi.spyOn(getConsumerApiClient(), 'request').mockResolvedValueOnce(answer)
  void page.create()
  closePageSetups()
  await vi.waitFor(() => expect(messages.state.toast?.text).toBe(`「孙女」的参演邀请：${UNCONFIRMED_INVITATION}`))
})

it('leaves nothing to the next account', async () => {
  const page = await openPage()
  const creating = page.inviteWechat()
  // The account changes while the invitation is being sent. The late answer must not bring back a
  // link, and `sending` has to be free again for the new account.
  getConsumerSession().setSession({ accessToken: accessTokenOf('ana'), refreshToken: 'other' })
  await creating
  expect([page.link(), page.promos.value, page.roleId.value, page.sending.value]).toEqual(['', [], '', false])
})

const GIVEN = { assetId: FILM, roleId: '孙女', role: '孙女' }

async function openGivenRole(options: Record<string, string> = GIVEN) {
  const page = openPageSetup(useRoleSelectPage, options).result
  await vi.waitFor(() => expect(page.view.value.loading).toBe(false))
  return page
}

it('has its role also when the friends can not be read, and makes one invitation for two taps', async () => {
  // Stays in force for the whole test, so the friends fail however often they are read. The role
  // comes from the address and doesn't depend on them.
  await order({ path: '/api/v1/relationships', does: 'refuse', status: 500 })
  const page = await openGivenRole()
  expect(page.context.value).toMatchObject({ roles: [{ roleId: '孙女' }], friends: [] })
  await Promise.all([page.inviteWechat(), page.inviteWechat()])
  expect(page.sharing.payload.value?.subtitle).toBe('邀请内容以服务端作品和角色记录为准。')
  expect(invitationsMade()).toBe(1)
})

// The same rule as on the other page: an unknown outcome blocks the second attempt, a refusal
// allows it.
it.each([
  [{ does: 'drop-answer' }, UNCONFIRMED_INVITATION, 1],
  [{ does: 'refuse', status: 422 }, '邀请创建失败', 2],
] as const)('tells in Chinese what became of an invitation by name: %j', async (fault, message, made) => {
  const page = await openGivenRole()
  page.selectFriend(page.view.value.friends[0]?.friendId ?? '')
  await order({ path: INVITATIONS, times: 1, ...fault })
  await page.invitePlatform()
  expect(page.view.value.message).toBe(message)
  await page.invitePlatform()
  expect(invitationsMade()).toBe(made)
})

it('tells an author who has looked into another app meanwhile that nobody was invited', async () => {
  const { result: page, hide, show } = openPageSetup(useRoleSelectPage, GIVEN)
  await vi.waitFor(() => expect(page.view.value.loading).toBe(false))
  await order({ path: INVITATIONS, times: 1, does: 'refuse', status: 422 })
  const inviting = page.inviteWechat()
  // Hiding and showing the page while the request is under way must neither drop the outcome nor
  // clear its message.
  hide()
  show()
  await inviting
  expect(page.view.value.message).toBe('邀请创建失败')
})
