/*
 * Tests reporting and blocking with a stubbed `fetch`, real account and session state, and the
 * real message queue. A block asks a question first, so the tests start it without awaiting, wait
 * for the modal, answer it, and then look at the requests sent or the next message.
 */
import { effectScope, nextTick, reactive } from 'vue'
import { afterAll, afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { messages } from '@/platform/messages/message-state'
import { signOut } from '../../../tests/support/account-app'
import { safetyConnections } from './safety-connections'
import { useSafetyActions, type SafetyTarget } from './use-safety-actions'

const send = vi.fn<(url: string, request: RequestInit) => Promise<Response>>()
/**
 * Blocks are the PUT requests, reduced to their paths, so other traffic doesn't disturb the
 * counts.
 */
const blocks = () => send.mock.calls.filter(([, { method }]) => method === 'PUT').map(([url]) => new URL(url).pathname)

/**
 * The composable needs a scope for its effects. One serves the whole file, so targets of earlier
 * tests stay alive until the end.
 */
const scope = effectScope()
afterAll(() => scope.stop())

/**
 * The getter reads a reactive target, so a test can change it later, for instance set `active` to
 * false, and the actions notice. `blocked` collects the target ids the callback was run for.
 */
function open(changes: Partial<SafetyTarget>) {
  const base: SafetyTarget = { source: 'release', targetId: 'r1', ownerConfirmed: false, active: true, inline: true }
  const target = reactive({ ...base, ...changes })
  const blocked: string[] = []
  const actions = scope.run(() =>
    useSafetyActions(
      () => ({ ...target }),
      () => void blocked.push(target.targetId),
    ),
  )
  if (!actions) throw new Error('no scope')
  return { ...actions, target, blocked }
}

const question = () => messages.state.modals[0]

beforeEach(() => {
  // Resetting empties the recorded calls as well. The response is built per call, because a body
  // can be read just once.
  send.mockReset().mockImplementation(async () => Response.json({ data: { blocked: true } }))
  vi.stubGlobal('fetch', send)
  getAccountState().login('ana')
  getConsumerSession().setSession({ accessToken: 'a' })
  messages.setDrawn(true)
})
afterEach(() => {
  messages.setDrawn(false)
  signOut()
  // The connections are one object for the whole module, so what a test puts in has to be taken
  // out again.
  delete safetyConnections.fetchReleaseOwner
  delete safetyConnections.fetchParticipants
})

// Two cases: an "anon:" id, which doesn't tell whose work it is, and an owner that is looked up
// and turns out to be the user.
it("offers nothing for one's own work, nor before its owner is known", async () => {
  const unknown = open({ userId: 'anon:1' })
  expect([unknown.canReport.value, unknown.canBlock.value]).toEqual([false, false])
  safetyConnections.fetchReleaseOwner = async () => ({ ownerUserId: 'ana', isOwn: true })
  const own = open({ userId: null })
  await vi.waitFor(() => expect(own.isSelf.value).toBe(true))
  expect([own.canReport.value, own.canBlock.value]).toEqual([false, false])
})

it('blocks after a question, once', async () => {
  const { block, blocked, state } = open({ userId: 'bo' })
  void block()
  await vi.waitFor(() => expect(question()?.title).toBe('拉黑该用户？'))
  question()?.answer('confirmed')
  await vi.waitFor(() => expect(state.isBlocked).toBe(true))
  // A second call on somebody already blocked is awaited directly: it asks nothing and sends
  // nothing, so one path is recorded.
  await block()
  expect([blocked, blocks()]).toEqual([['r1'], ['/api/v1/comments/block-author/r1']])
})

it('does nothing for a question that is answered after signing out', async () => {
  const { block } = open({ userId: 'bo' })
  void block()
  await vi.waitFor(() => expect(question()).toBeDefined())
  // The question was asked for an account that is gone when the answer comes, so no block may be
  // sent.
  signOut()
  question()?.answer('confirmed')
  await nextTick()
  expect(blocks()).toEqual([])
})

// Offline, the block may or may not have reached the server. The state stays unblocked and a
// second modal says that it isn't confirmed.
it('says so when the server has not confirmed a block', async () => {
  send.mockRejectedValue(new TypeError('offline'))
  const { block, state } = open({ userId: 'bo' })
  void block()
  await vi.waitFor(() => expect(question()).toBeDefined())
  question()?.answer('confirmed')
  await vi.waitFor(() => expect(question()?.title).toBe('拉黑未确认'))
  expect(state.isBlocked).toBe(false)
})

it('says so, too, to whoever has closed what the block was asked for from', async () => {
  send.mockRejectedValue(new TypeError('offline'))
  const { block, target } = open({ userId: 'bo' })
  void block()
  await vi.waitFor(() => expect(question()).toBeDefined())
  question()?.answer('confirmed')
  // Lets the confirmed block get under way before its target is closed. The outcome then comes as
  // a toast, not as a modal over something else.
  await nextTick()
  target.active = false
  await vi.waitFor(() => expect(messages.state.toast?.text).toBe('拉黑：未确认，请到黑名单核对'))
  expect(question()).toBeUndefined()
})

// With two people the other one is found. With three there is no single person to block, so the id
// is empty.
it.each([
  [['ana', 'bo'], 'bo'],
  [['ana', 'bo', 'cy'], ''],
])('finds whom a conversation of %j is with', async (people, userId) => {
  safetyConnections.fetchParticipants = async () => people
  const { state } = open({ source: 'private', targetId: 'c1' })
  await vi.waitFor(() => expect(state.userId).toBe(userId))
})
