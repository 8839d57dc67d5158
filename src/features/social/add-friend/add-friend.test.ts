/*
 * Runs the add-friend page against a simulated phone and counts the calls that the phone has sent.
 * Each test opens the page through openAddFriend, which waits for the own code and adds helpers to
 * search, tap and read the rows. Faults armed on a path stand for lost or late answers, and the
 * tests compare labels, messages and call counts afterwards. Closing the pages, the toast and the
 * phone after each test keeps them apart.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { samplePeople } from '../../../../service/people'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { useAddFriendPage } from './use-add-friend-page'

let phone: CreationPhone
beforeEach(async () => {
  phone = await openCreationPhone('talk', 'linwan')
})
afterEach(() => {
  closePageSetups()
  messages.hideToast()
  phone.close()
})

/** Nobody knows them, and they have asked nobody. */
const STRANGER = '隔壁班的陈同学'
const numberOf = (name: string): string => samplePeople.find((person) => person.name === name)?.publicUserId ?? ''
const callsTo = (path: string): number => phone.sent.filter((call) => call.path === path).length
/**
 * One call is hit by default, so the next attempt gets through.
 */
const lose = (does: string, path: string, times = 1) => phone.call('/dev/faults', { path, does, times })

async function openAddFriend(options: Record<string, string> = {}) {
  const { result: page, ...view } = openPageSetup(useAddFriendPage, options)
  const { controller } = page
  // The page loads the own code by itself. Waiting for it here keeps that load out of the steps
  // that follow.
  await vi.waitFor(() => expect(controller.qrState.value).toBe('ready'))
  async function find(text: string): Promise<void> {
    controller.query.value = text
    await controller.search()
  }
  // The calls start together, before the first has settled, like a quick double tap. Nothing is
  // asked when the search found nobody.
  async function ask(times = 1): Promise<void> {
    const [first] = controller.searchItems.value
    if (first) await Promise.all(Array.from({ length: times }, () => controller.add(first)))
  }
  const found = (): string[][] => controller.searchItems.value.map(({ name, requestLabel }) => [name, requestLabel])
  return { ...view, ...page, ...controller, find, ask, found }
}

it('finds whoever has sent the invitation that was opened', async () => {
  // The spaces around the number have to be trimmed: the query below holds the bare number.
  const page = await openAddFriend({ targetPublicUserId: ` ${numberOf('小满不加糖')} ` })
  await vi.waitFor(() => expect(page.found()).toEqual([['小满不加糖', '加朋友']]))
  expect(page.query.value).toBe(numberOf('小满不加糖'))
})

// Each number breaks one rule: a leading zero, eight digits, ten digits, a letter.
it.each(['012345678', '12345678', '1234567890', '12345678a'])('takes %s for no invitation', async (number) => {
  const page = await openAddFriend({ targetPublicUserId: number })
  await page.initialize()
  expect([page.query.value, page.searchState.value]).toEqual(['', 'idle'])
})

it.each([
  [0, '请输入用户名或Tavlo号', 0],
  [100, '', 1],
  [101, '搜索内容过长', 0],
])('searches for what can be a name: %i characters', async (length, said, calls) => {
  // The length counts after trimming. 100 characters and two spaces make 102 and still go out,
  // while 101 without the spaces are stopped before any call.
  const page = await openAddFriend()
  await page.find(` ${'长'.repeat(length)} `)
  expect([page.statusMessage.value, callsTo('/api/v1/profiles/search')]).toEqual([said, calls])
})

it('says that a search has failed, and tries it again', async () => {
  const page = await openAddFriend()
  await lose('drop-request', '/api/v1/profiles/search')
  await page.find(STRANGER)
  // A failed read shows in searchState alone; search() has emptied the message before it reads.
  expect([page.statusMessage.value, page.searchState.value]).toEqual(['', 'error'])
  await page.controller.search()
  expect([page.statusMessage.value, page.found()]).toEqual(['', [[STRANGER, '加朋友']]])
})

it('offers a friend no second friendship', async () => {
  const page = await openAddFriend()
  await page.find('顾云舒')
  // The label comes from the friend ids, which are read beside the search and may land after the
  // rows, hence the wait.
  await vi.waitFor(() => expect(page.found()).toEqual([['顾云舒', '已成好友']]))
  await page.ask()
  expect([callsTo('/api/v1/friend-requests'), page.statusMessage.value]).toEqual([0, ''])
})

it.each([
  [STRANGER, '已申请', '好友申请已发送，等待对方确认'],
  ['谢绝加好友', '已处理', '对方的隐私设置不允许此操作'],
  ['林晚', '本人', ''],
])('asks somebody once, however often it is tapped: %s', async (name, label, said) => {
  // Two taps, another search and a third tap still make one request. For the own account there is
  // none, because add() returns before it asks.
  const page = await openAddFriend()
  await page.find(name)
  await page.ask(2)
  expect([page.found()[0], page.statusMessage.value]).toEqual([[name, label], said])
  // This replaces the rows, so the label after the next search has to come from the kept actions
  // and not from the old row.
  await page.find('的')
  await page.find(name)
  await page.ask()
  expect(page.found()[0]).toEqual([name, label])
  expect(callsTo('/api/v1/friend-requests')).toBe(name === '林晚' ? 0 : 1)
})

it.each([
  ['drop-request', '加朋友', '好友申请结果未知，请重试'],
  ['drop-answer', '已申请', '好友申请已发送，等待对方确认'],
])('ends at what the server holds: %s', async (fault, label, said) => {
  const page = await openAddFriend()
  await page.find(STRANGER)
  // A lost request never counts, so the person can be asked again. If only the answer is lost, the
  // server holds the request and the label has to say so.
  await lose(fault, '/api/v1/friend-requests')
  await page.ask()
  expect([page.found(), page.statusMessage.value]).toEqual([[[STRANGER, label]], said])
})

it('asks nobody twice while nobody knows whether the first request has arrived', async () => {
  const page = await openAddFriend()
  await page.find(STRANGER)
  await lose('drop-answer', '/api/v1/friend-requests')
  // The profile reads that could settle the doubt are lost too, which leaves the phase at
  // 'unknown'. The second ask() then repeats the message without a call.
  await lose('drop-request', '/api/v1/profiles/*', 9)
  await page.ask()
  await page.ask()
  expect([page.found()[0]?.[1], page.statusMessage.value]).toEqual(['待确认', '申请结果待确认，请到“我的申请”查看'])
  expect(callsTo('/api/v1/friend-requests')).toBe(1)
})

it('tells who has gone on where to look up whether their request has arrived', async () => {
  const page = await openAddFriend()
  await page.find(STRANGER)
  await lose('drop-answer', '/api/v1/friend-requests')
  await lose('drop-request', '/api/v1/profiles/*', 9)
  // Not awaited, so that the page closes while the request is under way. Its own message line is
  // gone by then, and the outcome has to come as a toast that names the person.
  const asking = page.ask()
  page.close()
  await asking
  expect(messages.state.toast?.text).toBe(`${STRANGER}：申请结果待确认，请到“我的申请”查看`)
})

it('never mixes the friends of two searches', async () => {
  const page = await openAddFriend({ tab: 'friends' })
  await vi.waitFor(() => expect(page.friendsState.value).toBe('ready'))
  // Of 27 friends the first page holds 20, which leaves seven for the second.
  expect([page.friends.value.length, page.friendsTotal.value, page.friendsHasMore.value]).toEqual([20, 27, true])
  page.type('顾云舒')
  // Asks for a further page, but the text has changed since the last read. The list must start
  // anew with the new text instead of adding to the 20 rows.
  await page.loadFriends(true)
  expect(page.friends.value.map(({ name }) => name)).toEqual(['顾云舒'])
  page.type('')
  await page.loadFriends()
  await page.loadFriends(true)
  // Ids are counted as a set, so a row that came twice can't stand in for one that is missing.
  expect(new Set(page.friends.value.map(({ userId }) => userId)).size).toBe(27)
})

it('keeps both texts and lists when the tab is changed, and reads the friends only once', async () => {
  const page = await openAddFriend()
  await page.find(STRANGER)
  // Counting starts here, so calls made by the search don't matter below.
  const before = callsTo('/api/v1/relationships')
  page.selectMode('friends')
  await vi.waitFor(() => expect(page.friendsState.value).toBe('ready'))
  page.type('猫')
  page.selectMode('add')
  // On this second visit the list is no longer idle, so selectMode() starts no read.
  page.selectMode('friends')
  expect([page.query.value, page.friendsQuery.value, page.found().length]).toEqual([STRANGER, '猫', 1])
  expect(callsTo('/api/v1/relationships')).toBe(before + 1)
})

it('shows nothing of the first user to the next one', async () => {
  const page = await openAddFriend({ tab: 'friends' })
  await page.find(STRANGER)
  for (const path of ['/api/v1/friend-requests', '/api/v1/profile-qr/me']) {
    // Both answers are held back for 100 ms, so that the change of user falls between request and
    // answer.
    await phone.call('/dev/faults', { path, does: 'answer-late', delayMs: 100 })
  }
  const answers = Promise.all([page.refreshQr(), page.ask()])
  page.hide()
  await phone.signInAs('chenmo')
  await answers
  const shown = () => [page.owner.value.displayName, page.qrImageSrc.value, page.query.value, page.statusMessage.value]
  // The four empty strings are name, code, query and message. Any friend or found person left over
  // would make the array longer.
  expect([...shown(), ...page.friends.value, ...page.found()]).toEqual(['', '', '', ''])
  page.show()
  await vi.waitFor(() => expect(page.qrState.value).toBe('ready'))
  expect(page.owner.value.displayName).toBe('陈默')
  await page.find(STRANGER)
  // The first user's request must leave no label: reset() has emptied the actions.
  expect(page.found()).toEqual([[STRANGER, '加朋友']])
})

it('reads a profile again that could not be read', async () => {
  await lose('drop-request', '/api/v1/auth/me')
  const { controller } = openPageSetup(useAddFriendPage).result
  await vi.waitFor(() => expect(controller.ownerState.value).toBe('error'))
  // Both states fail together, since no code is drawn without a profile.
  expect([controller.qrState.value, controller.statusMessage.value]).toEqual(['error', ''])
  await controller.initialize()
  expect([controller.qrState.value, controller.statusMessage.value]).toEqual(['ready', ''])
})

it('shows the own code again without a moment of none', async () => {
  const page = await openAddFriend()
  const before = page.qrImageSrc.value
  page.hide()
  page.show()
  // Checked without waiting: the old picture has to be there right after show(), while the new
  // code is still on its way.
  expect([page.qrImageSrc.value, page.qrState.value]).toEqual([before, 'ready'])
  // One call came from opening the page, the other from showing it again.
  await vi.waitFor(() => expect(callsTo('/api/v1/profile-qr/me')).toBe(2))
})

it('opens one conversation, however often it is tapped', async () => {
  const page = await openAddFriend({ tab: 'friends' })
  await vi.waitFor(() => expect(page.friendsState.value).toBe('ready'))
  const [friend] = page.friends.value
  // Both taps begin before either has opened anything, yet only one navigation may follow.
  if (friend) await Promise.all([page.message(friend), page.message(friend)])
  expect(phone.opened).toEqual([expect.stringMatching(/^navigate \/pages\/social\/chat-thread\?conversationId=./)])
})

it.each([
  ['app', '已打开微信，请在微信中确认发送', 1],
  ['web', '此版本暂无法分享到微信', 0],
])('invites by WeChat where there is one: %s', async (family, said, count) => {
  const cards: object[] = []
  const share = { providers: async () => ['weixin'], share: async (card: object) => void cards.push(card) }
  // Laid over the modules of the simulated phone, so that this test sets the platform and catches
  // the cards.
  Object.assign(window.tavloShell?.modules ?? {}, { system: { read: () => ({ family, osName: 'iOS' }) }, share })
  const page = await openAddFriend()
  // Two taps at once give one card in the app and none on the web, and the busy flag has to be
  // down afterwards.
  await Promise.all([page.invite(), page.invite()])
  expect([messages.state.toast?.text, page.isInviting.value]).toEqual([said, false])
  const number = numberOf('林晚')
  // The host is left open, but the own number must stand in both parameters.
  const href = expect.stringMatching(
    `^https://[^/]+/pages/social/add-friend\\?targetPublicUserId=${number}&inv=${number}$`,
  )
  expect(cards).toEqual(
    Array.from({ length: count }, () => expect.objectContaining({ title: '添加 林晚 为好友', href })),
  )
})
