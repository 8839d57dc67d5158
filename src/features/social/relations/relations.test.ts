/*
 * Runs the relation calls against a service opened for each test, signed in as one sample person.
 * Its core is the table `writes`, whose entries prepare a situation and return the write, a look
 * at its effect and the expected answer to a repetition. Three tests run over that table: with
 * lost calls, with a refusal, and with the write sent twice. The rest covers reasons for refusal,
 * paging, blocking, private lists, profile codes and the count on the me tab.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { invalidateFeedAfterBlacklistChange } from '@/features/consume/home/feed/feed-invalidation'
import { getMineResources } from '@/features/create/works/mine/mine-resources'
import { samplePeople } from '../../../../service/people'
import { neighbourhood } from '../../../../service/social/neighbourhood'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { issueFriendQr } from '../qr/friend-qr'
import { ensureProfileQr, resetProfileQr, resolveProfileQr } from '../qr/profile-qr-api'
import { followUser, unfollowUser } from './follows'
import { listIncomingFriendRequests, listOutgoingFriendRequests } from './friend-request-lists'
import {
  acceptFriendRequest,
  createFriendRequest,
  createFriendRequestByPublicId,
  rejectFriendRequest,
  withdrawFriendRequest,
} from './friend-requests'
import { listRelationships, listViewedRelationships, type RelationshipTab } from './relationship-page'

let phone: CreationPhone
beforeEach(async () => {
  phone = await openCreationPhone('talk', 'linwan')
})
afterEach(() => phone.close())

/**
 * Picks a sample person by a phrase in the bio. If no bio has it, the id is empty, and the tests
 * that use it fail on that.
 */
const neighbour = (trait: string): string => neighbourhood.find(({ bio }) => bio.includes(trait))?.userId ?? ''
const stranger = neighbour('慢慢认识')
const creator = samplePeople.find(({ signInName }) => signInName === 'suye')?.userId ?? ''
/**
 * Asks the server afresh each time, so it shows what was really stored and not what a write
 * reported.
 */
const relationship = async (userId = stranger) =>
  (await phone.call(`/api/v1/profiles/${userId}`)).viewerRelationship as Record<string, unknown>
const incoming = async () => (await listIncomingFriendRequests({ page: 1 })).items
/**
 * With no request waiting, the ids are empty strings, which the writes refuse as invalid.
 */
const firstRequest = async () => (await incoming())[0] ?? { requestId: '', userId: '' }

/** Each write with its way there, what shows its effect, and the answer to a repetition. */
const writes = {
  async follow() {
    return { act: () => followUser(stranger), isDone: async () => (await relationship()).following, again: 'ok' }
  },
  // There must be something to undo, so this follows first. That call runs before any fault is
  // ordered.
  async unfollow() {
    await followUser(stranger)
    return { act: () => unfollowUser(stranger), isDone: async () => !(await relationship()).following, again: 'ok' }
  },
  async ask() {
    const isDone = async () => (await relationship()).outgoingPending
    return { act: () => createFriendRequest(stranger), isDone, again: 'ok' }
  },
  // Needs the id of a request of one's own, so it asks first and keeps the id from the answer.
  async withdraw() {
    const asked = await createFriendRequest(stranger)
    const requestId = asked.ok ? asked.data.requestId : ''
    const isDone = async () => !(await relationship()).outgoingPending
    return { act: () => withdrawFriendRequest(requestId), isDone, again: 'ok' }
  },
  // The request comes from the sample data. Repeating the acceptance is answered as 'duplicate',
  // as the request isn't open any more.
  async accept() {
    const { requestId, userId } = await firstRequest()
    const isDone = async () => (await relationship(userId)).friend
    return { act: () => acceptFriendRequest(requestId), isDone, again: 'duplicate' }
  },
  // A rejection leaves no mark on the relationship, so its effect is read from the list of
  // incoming requests.
  async decline() {
    const { requestId } = await firstRequest()
    const isDone = async () => !(await incoming()).some((request) => request.requestId === requestId)
    return { act: () => rejectFriendRequest(requestId, '暂不添加'), isDone, again: 'duplicate' }
  },
}
/**
 * `Object.keys` is typed as plain strings. The cast lets the names index `writes` again.
 */
const names = Object.keys(writes) as (keyof typeof writes)[]

it.each(names)('never takes a lost call for done, nor for undone: %s', async (name) => {
  const { act, isDone, again } = await writes[name]()
  const lose = (does: string) => phone.call('/dev/faults', { path: '/api/v1/*', does, times: 1 })
  // The preparation above must be over by now, or it would use up the fault that is meant for
  // `act`.
  await lose('drop-request')
  // The elements are awaited from left to right: the write meets the fault, which works once, and
  // the look at the effect gets through. The server never saw the request, so nothing is done.
  expect([await act(), await isDone()]).toMatchObject([{ kind: 'unknown', retryable: true }, false])
  await lose('drop-answer')
  // The caller gets the same failure as before, yet now the write has taken effect. That is why
  // the result can only be 'unknown'.
  expect([await act(), await isDone()]).toMatchObject([{ kind: 'unknown', retryable: true }, true])
  // This repeats a write that is done already. It must leave the effect in place, whether it is
  // answered with success or as a duplicate.
  const repeated = await act()
  expect([repeated.ok ? 'ok' : repeated.kind, await isDone()]).toEqual([again, true])
})

it.each(names)('takes a no for an answer, whatever its reason: %s', async (name) => {
  const { act, isDone } = await writes[name]()
  // The code is one that the client has no words for, so the kind has to come from the rest of the
  // refusal.
  const refusal = { path: '/api/v1/*', does: 'refuse', status: 422, code: 'unheard_of', times: 1, isFinal: true }
  await phone.call('/dev/faults', refusal)
  expect([await act(), await isDone()]).toMatchObject([{ kind: 'invalid', retryable: false }, false])
})

it.each(names)('does once what is sent twice: %s', async (name) => {
  const { act, isDone } = await writes[name]()
  const results = await Promise.all([act(), act()])
  // One success is enough, because the second of two acceptances may be told that it is a
  // duplicate.
  expect([results.some(({ ok }) => ok), await isDone()]).toEqual([true, true])
  // For the writes that ask somebody, two calls must not leave two requests to the same person.
  const { items } = await listOutgoingFriendRequests({ page: 1, pageSize: 100 })
  expect(items.filter(({ userId }) => userId === stranger).length).toBeLessThan(2)
})

// The first incoming request comes from this person, so asking back completes the friendship.
// `createFriendRequest` reports that as a failure of kind 'duplicate', though the server did
// change something.
it('makes friends of two who ask each other, and says so', async () => {
  const { userId } = await firstRequest()
  expect(await createFriendRequest(userId)).toMatchObject({ kind: 'duplicate', message: '你们已经是好友' })
  expect(await relationship(userId)).toMatchObject({ friend: true, outgoingPending: false })
})

// Each case is a function because the table is built before `beforeEach` has opened the phone, and
// before `friends` below is initialised.
it.each([
  ['oneself', () => followUser(samplePeople[0]?.userId ?? ''), 'self'],
  ['nobody', () => followUser(' '), 'invalid'],
  ['an unknown number', () => createFriendRequestByPublicId('999999999'), 'invalid'],
  ['half a number', () => createFriendRequestByPublicId('09999'), 'invalid'],
  ['somebody who takes no requests', () => createFriendRequest(neighbour('不聊天')), 'privacy'],
  ['a friend', async () => createFriendRequest((await friends())[0]?.userId ?? ''), 'duplicate'],
  ['a code that has ended', () => issueFriendQr('2020-01-01T00:00:00Z'), 'expired'],
])('refuses %s with its reason', async (_name, act, kind) => {
  expect(await act()).toMatchObject({ ok: false, kind, retryable: false })
})
const friends = async () => (await listRelationships({ tab: 'friends', page: 1 })).items

it('comes too late to withdraw what was accepted', async () => {
  // The list of sent requests also holds those that were answered, so an accepted one can be
  // picked from it.
  const { items } = await listOutgoingFriendRequests({ page: 1, pageSize: 100 })
  const accepted = items.find(({ requestState }) => requestState === 'accepted')
  expect(await withdrawFriendRequest(accepted?.requestId ?? '')).toMatchObject({ kind: 'already-accepted' })
})

it.each<RelationshipTab>(['friends', 'mutual', 'following', 'fans'])('lists everybody once: %s', async (tab) => {
  const first = await listRelationships({ tab, page: 1 })
  const ids: string[] = []
  // Pages hold 20 people: a total of 45 would need three, as 45 / 20 rounds up to 3.
  for (let page = 1; page <= Math.ceil(first.total / 20); page += 1) {
    ids.push(...(await listRelationships({ tab, page })).items.map(({ userId }) => userId))
  }
  // The count of ids finds somebody left out, the set finds somebody listed twice. `hasMore`
  // ensures that there is more than one page to go wrong.
  expect([first.hasMore, ids.length, new Set(ids).size]).toEqual([true, first.total, first.total])
})

it('leaves nothing between two of whom one has blocked the other', async () => {
  const { userId } = (await friends())[0] ?? { userId: '' }
  // Following a friend first gives the block two relations to end. Without it `following` could be
  // false from the start.
  await followUser(userId)
  await getConsumerApiClient().request(`/api/v1/privacy/blacklist/${userId}`, { method: 'PUT' })
  expect(await relationship(userId)).toMatchObject({ friend: false, following: false })
  expect(await followUser(userId)).toMatchObject({ kind: 'blocked' })
})

it("shows somebody's lists to others only as they wish", async () => {
  const { ownerName, items } = await listViewedRelationships({ ownerId: creator, tab: 'fans', page: 2 })
  // One can't act on the rows of somebody else's list, so each has the action 'none'.
  expect([ownerName, items.every(({ action }) => action === 'none')]).toEqual(['苏野', true])
  // Unlike the writes, reading a list throws on a refusal, so the promise is kept and its
  // rejection is examined.
  const hidden = listViewedRelationships({ ownerId: neighbour('只给自己看'), tab: 'fans', page: 1 })
  await expect(hidden).rejects.toMatchObject({ serverCode: 'relationship_list_private' })
})

it('finds the person behind a code until it is reset', async () => {
  const own = await ensureProfileQr()
  const code = own.ok ? own.data.code : ''
  // Asking again must give the same code, not make a new one.
  expect(await ensureProfileQr()).toEqual(own)
  expect(await resolveProfileQr(code)).toMatchObject({ ok: true, data: { name: '林晚' } })
  expect(await resetProfileQr(code)).toMatchObject({ ok: true })
  expect(await resolveProfileQr(code)).toMatchObject({ kind: 'invalid' })
})

/**
 * Does the write and then the invalidation by hand, as the bare call tells the client's caches
 * nothing.
 */
async function block(userId: string): Promise<void> {
  await phone.call(`/api/v1/privacy/blacklist/${userId}`, {}, 'PUT')
  await invalidateFeedAfterBlacklistChange()
}

it('shows on the me tab at once how many one follows now', async () => {
  const mine = getMineResources()
  const countFollowed = () => mine?.state('profile').data?.stats?.followingCount
  mine?.show()
  await expect.poll(countFollowed).toBeDefined()
  const before = countFollowed() ?? 0
  // The order matters, since each change builds on the one before. The last follow raises the
  // count so that the block can lower it again: with 7 at first it goes 8, 7, 8, 7.
  for (const [change, expected] of [
    [followUser, before + 1],
    [unfollowUser, before],
    [followUser, before + 1],
    [block, before],
  ] as const) {
    // The change happens while the tab is hidden, as if on another page. Showing it again has to
    // bring the new number.
    mine?.hide()
    await change(stranger)
    mine?.show()
    await expect.poll(countFollowed, { timeout: 3000 }).toBe(expected)
  }
  mine?.hide()
})
