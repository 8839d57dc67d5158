/*
 * Runs the contract and hand-off calls against an app whose server routes all answer with the
 * current `reply`. A test sets `reply`, makes the call and compares the outcome, and for contracts
 * also looks at what was sent. The cases centre on replies that are lost, incomplete or about
 * something else.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import { approveWritingContract, fetchHandoffRetryTarget, fetchNativeHandoff } from './writing-contract-calls'

const CONTRACT = '/api/v1/creation/stories/s1/creation/writing-contract'
const HANDOFF = '/api/v1/creation/novel-generations/native-handoffs/h1'
const proposal = { nativeHandoffId: 'h1', sourceRpcId: 'p1', userMessageEventId: 'e1' }

let app: AccountApp
let reply: { status?: number; data?: unknown; error?: string }

beforeEach(() => {
  // The routes are functions, so they look up `reply` at each request and a test can change it
  // between two calls.
  app = openAccountApp({ [CONTRACT]: () => reply, [HANDOFF]: () => reply, [`${HANDOFF}/retry-target`]: () => reply })
  signInAs('ana')
})
afterEach(() => app.close())

const unknown = (what: string) => ({ status: 'unknown', message: `native_writing_contract_${what}_invalid` })
const current = { projectVersion: 3, writingReady: false, blockers: ['outline'] }

// Each row pairs a reply with its outcome. An accepted reply without a ref keeps its `current`,
// the extra key `more` is dropped, and a `current` that is cut short outweighs the readable status
// `stale`.
it.each<[data: unknown, outcome: object]>([
  [
    { status: 'accepted', nativeWritingProposalRef: proposal },
    { status: 'accepted', nativeWritingProposalRef: proposal },
  ],
  [
    { status: 'accepted', current },
    { ...unknown('proposal_ref'), current },
  ],
  [
    { status: 'stale', message: '旧了', current, more: 1 },
    { status: 'stale', message: '旧了', current },
  ],
  [{ status: 'stale', current: { projectVersion: 3 } }, unknown('current')],
  [{ status: 'fine' }, unknown('status')],
  ['fine', unknown('response')],
])('reads the answer %j to a contract, and takes nothing unreadable for a refusal', async (data, outcome) => {
  reply = { data }
  // The blanks around `s1` have to be trimmed, or the request would miss the route. `toEqual`
  // ignores a `current` that is undefined.
  expect(await approveWritingContract({ storyId: ' s1 ', sessionId: 'c1', expectedVersion: 3 })).toEqual(outcome)
  expect(app.bodyOf(CONTRACT)).toEqual({ sessionId: 'c1', expectedVersion: 3 })
})

// The last column is the number of requests sent: two while `ana` stays signed in, one if `bo`
// signs in before the repeat.
it.each([
  ['once more when the answer was lost', 'ana', 2],
  ['no more for somebody who has left meanwhile', 'bo', 1],
])('asks for a contract %s', async (_what, later, times) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  reply = { status: 504, error: 'gateway_timeout' }
  // The catch is attached at once, because the call may reject while the clock is being moved.
  // What counts here is the number of requests.
  const asked = approveWritingContract({ storyId: 's1', sessionId: 'c1', expectedVersion: 3 }).catch(() => undefined)
  // Stops between the first request and its repeat, so that the change of account falls into the
  // gap.
  await vi.advanceTimersByTimeAsync(500)
  if (later !== 'ana') signInAs(later)
  await vi.advanceTimersByTimeAsync(1000)
  await asked
  expect(app.sent.filter(({ path }) => path === CONTRACT)).toHaveLength(times)
})

it('tells a hand-off that is not there from one that can not be read', async () => {
  reply = { data: { nativeHandoffId: 'h1', status: 'awaiting_approval' } }
  expect(await fetchNativeHandoff('h1')).toMatchObject({ ok: true, data: { status: 'awaiting_approval' } })
  // A good answer about `h2` is no answer about `h1`.
  reply = { data: { nativeHandoffId: 'h2' } }
  expect(await fetchNativeHandoff('h1')).toMatchObject({ ok: false, invalidScope: true })
  // The code makes this `missing`; the 403 below is told apart from it as a wrong scope.
  reply = { status: 404, error: 'creation_native_writing_offer_not_found' }
  expect(await fetchNativeHandoff('h1')).toMatchObject({ ok: false, missing: true })
  reply = { status: 403, error: 'forbidden' }
  expect(await fetchNativeHandoff('h1')).toMatchObject({ ok: false, missing: false, invalidScope: true })
})

it('offers another try only with a contract that is whole', async () => {
  const target = { requestedNativeHandoffId: 'h1', nativeHandoffId: 'h1', storyId: 's1', sessionId: 'c1' }
  reply = { data: { ...target, nativeWritingProposalRef: proposal } }
  expect(await fetchHandoffRetryTarget('h1')).toMatchObject({ ok: true, data: target })
  // The same target without its ref is refused, although each of its own ids is right.
  reply = { data: target }
  expect(await fetchHandoffRetryTarget('h1')).toEqual({ ok: false, message: '最新契约范围暂时无法核实' })
})
