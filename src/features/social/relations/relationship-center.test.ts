/*
 * Drives the relationship page through its composable, against a service opened for each test.
 * `openCenter` mounts the page and waits for the first read, and `openFans` adds the people who
 * can be followed back. The tests then tap, search, load, hide and show, often with one call lost
 * or refused, and compare the rows and the message with the calls that were sent. They await
 * `settled` before looking at rows, except where something must show at once.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { blockUser } from '@/features/support/block-user'
import { messages } from '@/platform/messages/message-state'
import { samplePeople } from '../../../../service/people'
import { neighbourhood } from '../../../../service/social/neighbourhood'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { unfollowUser } from './follows'
import { useRelationshipCenter } from './use-relationship-center'

let phone: CreationPhone
beforeEach(async () => {
  phone = await openCreationPhone('talk', 'linwan')
})
afterEach(() => {
  closePageSetups()
  messages.hideToast()
  phone.close()
})

/**
 * The fault works once, for the next call that fits the path. A narrow path keeps it from hitting
 * some other read of the page.
 */
const fail = (does: string, path = '/api/v1/*', more: object = {}) =>
  phone.call('/dev/faults', { path, does, times: 1, ...more })

async function openCenter(options: Record<string, string> = {}) {
  const view = openPageSetup(useRelationshipCenter, options)
  const { result: center } = view
  // Polls until no read is running. It doesn't cover taps on a row, which show in `asking`
  // instead.
  const settled = () => vi.waitFor(() => expect(center.view.value.loading).toBe(false))
  await settled()
  const names = () => center.view.value.items.map(({ name }) => name)
  return { ...view, center, settled, names, message: () => center.view.value.statusMessage }
}
/** Fans whom one could follow back. */
async function openFans() {
  const page = await openCenter({ tab: 'fans' })
  // Computed at each call, so it follows the list as it changes.
  const unfollowed = () => page.center.view.value.items.filter(({ action }) => action === 'follow-back')
  return { ...page, unfollowed }
}
/**
 * Counts the calls that left the client, also those whose answer was lost.
 */
const follows = (): number => phone.sent.filter(({ path }) => path === '/api/v1/relationships/follow').length

// An unknown tab falls back to 'mutual'. For somebody else 'friends' isn't offered, and the page
// opens on 'following'.
it.each([
  [{ tab: 'friends' }, 'friends', '我的关系'],
  [{ tab: 'everybody' }, 'mutual', '我的关系'],
  [{ tab: 'friends', userId: neighbourhood[3]?.userId ?? '' }, 'following', `${neighbourhood[3]?.name}的关系`],
])('opens the list that it was asked for: %o', async (options, tab, title) => {
  const { center } = await openCenter(options)
  expect([center.tab.value, center.title.value]).toEqual([tab, title])
})

it('follows two people who are tapped together, each once, and goes on from there', async () => {
  const { center, unfollowed, settled, message } = await openFans()
  const [one, other] = unfollowed()
  if (!one || !other) throw new Error('too few fans')
  // The third tap hits the first person again while that call is still running, so it gives the
  // message and no third call.
  for (const item of [one, other, one]) center.act(item)
  expect(message()).toBe('关注请求正在处理中')
  await vi.waitFor(() => expect(center.asking.value).toEqual([]))
  await settled()
  // Two calls for three taps, and the message about the running request is gone once both are
  // answered.
  expect([follows(), message()]).toEqual([2, ''])
  expect(unfollowed().some(({ userId }) => [one.userId, other.userId].includes(userId))).toBe(false)
})

// Both cases look alike to the client at first. After the lost answer the server holds the follow,
// so the page has to end without a message and without the offer.
it.each([
  ['drop-request', '关注结果未知，请重试', true],
  ['drop-answer', '', false],
])('offers to follow back as long as the server holds nothing of it: %s', async (does, said, isOffered) => {
  const { center, unfollowed, settled, message } = await openFans()
  const [fan] = unfollowed()
  if (!fan) throw new Error('no fan')
  await fail(does, '/api/v1/relationships/follow')
  center.act(fan)
  await vi.waitFor(() => expect(center.asking.value).toEqual([]))
  await settled()
  expect([message(), unfollowed().some(({ userId }) => userId === fan.userId)]).toEqual([said, isOffered])
})

it('shows nobody any more who was blocked on the page above', async () => {
  const { center, names, settled, hide, show } = await openCenter({ tab: 'friends' })
  const [friend] = center.view.value.items
  if (!friend) throw new Error('no friend')
  hide()
  await blockUser({ source: 'profile', targetId: friend.userId, userId: friend.userId })
  show()
  // Looked at before `settled`, so the row has to be gone without waiting for a new read.
  expect(names()).not.toContain(friend.name)
  await settled()
  // The block moves everybody below up by one. The next page would then skip the person who slid
  // from the second page to the first, so the count of names shows whether the list was read from
  // its top.
  center.loadMore()
  await settled()
  expect(new Set(names()).size).toBe(26)
})

it('follows somebody again whom one has stopped following since', async () => {
  const { center, unfollowed, settled } = await openFans()
  const [fan] = unfollowed()
  if (!fan) throw new Error('no fan')
  // In the second round the page has already seen a confirmed follow of this person. That must not
  // stop the tap from sending a new call.
  for (const round of [1, 2]) {
    center.act(fan)
    await vi.waitFor(() => expect(unfollowed()).not.toContainEqual(fan))
    expect(follows()).toBe(round)
    // Done behind the page's back. The search then reads the list again and brings the offer back.
    await unfollowUser(fan.userId)
    center.search()
    await settled()
  }
})

it('asks for the next page again when it was lost, and shows nobody twice', async () => {
  const { center, settled, names, message } = await openFans()
  await fail('drop-request', '/api/v1/relationships')
  center.loadMore()
  await settled()
  // A lost page leaves the 20 rows that were there, and `retry` asks for the same page, so 20 + 20
  // makes 40.
  expect([message(), names().length]).toEqual(['关系列表读取失败，请重试', 20])
  center.retry()
  await settled()
  expect([message(), names().length]).toEqual(['', 40])
})

it('keeps to what was looked for', async () => {
  const { center, settled, names } = await openFans()
  const [name = ''] = names()
  center.text.value = name
  // The text has changed without a call of `search`. Loading more must not add the next page of
  // all fans to it.
  center.loadMore()
  await settled()
  expect(names()).toEqual([name])
})

const creator = samplePeople.find(({ signInName }) => signInName === 'suye')?.userId ?? ''
const hiding = neighbourhood.find(({ bio }) => bio.includes('只给自己看'))?.userId ?? ''

it.each([
  [hiding, 'fans', '对方的粉丝列表不可见'],
  [hiding, 'following', '对方的关注列表不可见'],
  ['nobody', 'fans', '对方的资料暂不可查看'],
])('says why there is nothing to see: %s, %s', async (userId, tab, said) => {
  const { center, message } = await openCenter({ userId, tab })
  // All three reasons, even the person who doesn't exist, use the private view with its own words.
  expect([message(), center.view.value.privateList]).toEqual([said, true])
})

it('reads the lists of others anew at each show, in their place, and one’s own never', async () => {
  const [own, others] = [await openFans(), await openCenter({ userId: creator, tab: 'fans' })]
  const shown = [own.names(), others.names()]
  for (const page of [own, others]) page.hide()
  const before = phone.sent.length
  for (const page of [own, others]) page.show()
  // Compared straight after `show`, so the old rows stay in their place while the new read runs.
  expect([own.names(), others.names()]).toEqual(shown)
  await others.settled()
  // Two pages were shown but only one call went out, the one for the other person's list.
  expect([others.names(), phone.sent.length - before]).toEqual([shown[1], 1])
  others.hide()
  await fail('drop-request', '/api/v1/profiles/*')
  others.show()
  await others.settled()
  // When that read fails, the old rows go. They might no longer be meant for this viewer's eyes.
  expect([others.names(), others.message()]).toEqual([[], '关系列表读取失败，请重试'])
})

it('opens one conversation, and none for somebody who has left', async () => {
  const { center, hide, show } = await openCenter({ tab: 'following' })
  const person = center.view.value.items.find(({ action }) => action === 'message')
  if (!person) throw new Error('nobody followed')
  center.act(person)
  // Leaves while the first tap is still asking for a conversation, so its answer must not open
  // anything later.
  hide()
  show()
  center.act(person)
  center.act(person)
  await vi.waitFor(() => expect(phone.opened).toHaveLength(1))
  // The first and the second tap each send a call. The third meets the second one still running
  // and sends none, and of the two answers only the latter opens a conversation.
  expect(phone.sent.filter(({ path }) => path === '/api/v1/conversations')).toHaveLength(2)
})

it('leaves nothing to the next person', async () => {
  const { center, hide, show, names, settled } = await openFans()
  center.text.value = '林'
  hide()
  await phone.signInAs('suye')
  show()
  // Read without waiting after `show`: the rows and the search text of the first person must be
  // gone, and the page asks before it loads for the new one.
  expect([center.obstacle.value, names(), center.text.value]).toEqual([
    '登录状态已变化，请验证登录后重新查看。',
    [],
    '',
  ])
  // Confirms the change of account. Only then does the page read again and lift the obstacle.
  center.admit()
  await settled()
  expect(center.obstacle.value).toBeNull()
})

it('asks to sign in again when the server shows nothing', async () => {
  // A refusal with 403 is shown as an obstacle to sign in, unlike a lost call, which gives a
  // message in the list.
  await fail('refuse', '/api/v1/relationships', { status: 403 })
  const { center } = await openCenter()
  expect(center.obstacle.value).toBe('当前无法查看关系列表，请验证登录后重试。')
})
