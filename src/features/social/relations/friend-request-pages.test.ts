/*
 * Tests the pages of incoming and sent friend requests against a simulated phone that records
 * requests and can be told to lose one. `openIncoming` opens the page and waits until it has
 * settled; the tests then act on rows and compare the page with what was sent. A new phone is
 * opened for each test, so answered requests don't carry over.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { listOutgoingFriendRequests } from './friend-request-lists'
import { acceptFriendRequest, createFriendRequest } from './friend-requests'
import { SAMPLE_REQUESTS } from './sample-requests'
import { useIncomingRequests } from './use-incoming-requests'
import { useRequestList } from './use-request-list'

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
 * Strikes one matching request only; the next goes through. With 'drop-request' the server never
 * acts, with 'drop-answer' it acts but the page doesn't hear of it.
 */
const fail = (does: string, path: string) => phone.call('/dev/faults', { path, does, times: 1 })
const sentTo = (path: string): number => phone.sent.filter((request) => request.path.endsWith(path)).length

async function openIncoming(options: Record<string, string> = {}) {
  const setup = () => useIncomingRequests({ samples: SAMPLE_REQUESTS, failedText: '朋友申请暂不可用，请重试' })
  const { result: page, ...visits } = openPageSetup(setup, options)
  // Settled means that no answer is under way and no list is loading. Both are needed, as either
  // can still change the rows.
  const settled = () => vi.waitFor(() => expect([page.asking.value, page.view.value.loading]).toEqual([[], false]))
  await settled()
  // A function, so that it reads the rows as they are now and not as they were at opening.
  const rows = () => page.view.value.items
  const has = (requestId?: string) => rows().some((row) => row.requestId === requestId)
  return { ...page, ...visits, settled, rows, has, message: () => page.view.value.statusMessage }
}

const friendsOf = async () => (await phone.call('/api/v1/relationships?tab=friends')).total

it('answers two people who are tapped together, each once', async () => {
  const page = await openIncoming()
  const [one, other] = page.rows()
  if (!one || !other) throw new Error('too few requests')
  const [total, friends] = [page.view.value.total ?? 0, Number(await friendsOf())]
  // Not awaited, so that the second tap on the same person comes while the first is still being
  // answered. The refusal is there at once, before anything settles.
  void page.accept(one)
  void page.reject(one)
  expect(page.message()).toBe('该申请正在处理')
  void page.accept(other)
  await page.settled()
  // Two accepts and no reject: the refused tap never reached the server, and two friends were
  // gained.
  expect([sentTo('/accept'), sentTo('/reject'), await friendsOf()]).toEqual([2, 0, friends + 2])
  expect([page.has(one.requestId), page.has(other.requestId), page.message()]).toEqual([false, false, ''])
  expect(page.view.value.total).toBe(total - 2)
})

// The last two columns are the message and whether the row is still offered. After a lost request
// the server still waits, so the row stays with an error; after a lost answer it has acted, so the
// row goes and nothing is said.
it.each([
  ['accept', 'drop-request', '接受好友申请结果未知，请重试', true],
  ['accept', 'drop-answer', '', false],
  ['reject', 'drop-request', '拒绝结果未知，请重试', true],
  ['reject', 'drop-answer', '', false],
] as const)('offers an answer as long as the server waits for one: %s, %s', async (way, does, said, isOffered) => {
  const page = await openIncoming()
  const [request] = page.rows()
  if (!request) throw new Error('no request')
  await fail(does, `/api/v1/friend-requests/${way}`)
  await page[way](request)
  await page.settled()
  expect([page.message(), page.has(request.requestId)]).toEqual([said, isOffered])
})

it('says in passing that a request was answered already, and offers it no more', async () => {
  const page = await openIncoming()
  const [request] = page.rows()
  if (!request) throw new Error('no request')
  // Goes past the page, whose row is now out of date when it is rejected.
  await acceptFriendRequest(request.requestId ?? '')
  await page.reject(request)
  // Told in a toast, with the page's own status left empty, since the row it would refer to is
  // gone.
  expect([messages.state.toast?.text, page.message()]).toEqual(['该好友申请已经处理', ''])
  expect(page.has(request.requestId)).toBe(false)
})

it('begins again at the first page after one that was lost', async () => {
  const page = await openIncoming()
  // Set after opening, so the fault strikes the loading of more. The 20 rows already there stay,
  // and the later `load` is no longer affected.
  await fail('drop-request', '/api/v1/friend-requests')
  page.ways.loadMore()
  await page.settled()
  expect([page.message(), page.rows().length]).toEqual(['朋友申请暂不可用，请重试', 20])
  page.load()
  await page.settled()
  expect([page.message(), page.rows().length]).toEqual(['', 20])
})

it('answers no sample, and shows real requests once somebody searches', async () => {
  const page = await openIncoming({ visualSeed: '1' })
  const [sample] = page.rows()
  if (!sample) throw new Error('no sample')
  await page.accept(sample)
  expect(page.message()).toBe('visualSeed 仅展示 Candidate 壳，不接受好友申请')
  await page.reject(sample)
  // Samples aren't on the server, so neither answer may send anything.
  expect([sentTo('/accept'), sentTo('/reject')]).toEqual([0, 0])
  page.load()
  await page.settled()
  expect([page.has(sample.requestId), page.rows().length]).toEqual([false, 20])
})

it('leaves the requests of one person unseen by the next', async () => {
  const page = await openIncoming()
  const [request] = page.rows()
  page.text.value = '林'
  page.hide()
  await phone.signInAs('suye')
  // Rows and search text are gone while the page is still hidden, before the next person can show
  // it.
  expect([page.rows(), page.text.value]).toEqual([[], ''])
  page.show()
  await page.settled()
  expect([page.isAdmitted.value, page.has(request?.requestId)]).toEqual([true, false])
})

it('keeps the requests that one has sent until somebody else comes', async () => {
  // Gives the list something to show, as the wait below needs at least one item.
  await createFriendRequest('6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c02')
  const setup = () => useRequestList({ read: listOutgoingFriendRequests, failedText: '申请记录暂不可用，请重试' })
  const { result: page, hide, show } = openPageSetup(setup)
  await vi.waitFor(() => expect(page.view.value.items.length).toBeGreaterThan(0))
  // The number of requests so far. If it is unchanged after hiding and showing, the list was kept
  // and not read again.
  const [own, before] = [page.view.value.items, phone.sent.length]
  hide()
  show()
  expect([page.view.value.items, phone.sent.length]).toEqual([own, before])
  hide()
  await phone.signInAs('suye')
  show()
  // Checked without waiting: the first person's requests must be gone before the new read has
  // answered.
  expect(page.view.value.items).toEqual([])
  // A total marks the end of the new read, so the comparison after it isn't made against the list
  // that was just emptied.
  await vi.waitFor(() => expect(page.view.value.total).not.toBeNull())
  expect(page.view.value.items).not.toEqual(own)
})
