/*
 * Checks the invitation calls against a stubbed fetch, together with the decoding of records and
 * the sequence of decisions on an acceptance. The helpers serve one fixed reply to whatever is
 * asked and hand back the spy, from which a test reads the address and the body that were sent.
 * The real API client runs in between, so its treatment of status codes and error bodies is tested
 * along with the calls.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { applyCastDecision, createCastAcceptanceState } from './acceptance/acceptance-state'
import type { CastDecision } from './invitation-detail'
import {
  createCastInvitation,
  fetchCastInvitation,
  listMyCastInvitations,
  respondToCastInvitation,
} from './invitations'
import { castWorkFields, decodeCastInvitationSummary } from './records'

// Without this the reply stubbed in one test would also answer the next.
afterEach(() => void vi.unstubAllGlobals())

function serve(body: object, status = 200) {
  // Builds a new Response for every call, because the body of a Response can be read only once.
  const asked = vi.fn((_address: string, _init?: RequestInit) =>
    Promise.resolve(new Response(JSON.stringify(body), { status })),
  )
  vi.stubGlobal('fetch', asked)
  return asked
}
/**
 * The message repeats the code, so a test can tell that it came from the server.
 */
const refuse = (code: string, status: number) => serve({ error: { code, message: code } }, status)
/**
 * Reads the first call only. A request without a body makes JSON.parse throw and the test fail.
 */
const sentBody = (asked: ReturnType<typeof serve>): unknown => JSON.parse(String(asked.mock.calls[0]?.[1]?.body))

const sent = { invitationId: 'i1', assetId: 'film', roleId: '外婆', state: 'accepted' }
/**
 * The slash in the capability shows whether it is encoded in the address.
 */
const link = { invitationId: 'i1', capability: 'k/1' }

// The rows with two bad fields fix the order of the checks: a blank role is reported before
// version 0, and version 0 before material revision -1.
it.each([
  [{ state: 'lost' }, 'cast_invitation_summary_required_missing'],
  [{ roleId: ' ', authorizationVersion: 0 }, 'cast_invitation_summary_required_missing'],
  [{ authorizationVersion: 0, materialRevision: -1 }, 'cast_invitation_authorization_version_invalid'],
  [{ materialRevision: 1.5, reviewedAt: 'soon' }, 'cast_invitation_material_revision_invalid'],
  [{ creatorReviewState: 5 }, 'cast_invitation_review_fields_invalid'],
  [{ respondedAt: 'soon' }, 'cast_invitation_review_fields_invalid'],
])('refuses an invitation with %j', (changes, code) => {
  expect(decodeCastInvitationSummary({ ...sent, ...changes })).toEqual({ ok: false, code })
})

it('takes a review that it does not know', () => {
  // A new review state must not cost the user the whole invitation, so it is read as unknown. A
  // blank reason counts as none.
  const changes = { creatorReviewState: 'approved', reviewReason: ' ' }
  const data = { creatorReviewState: 'unknown', reviewReason: null }
  expect(decodeCastInvitationSummary({ ...sent, ...changes })).toMatchObject({ data })
})

it('shows no cover from elsewhere and no label of its own making', () => {
  const work = { coverUrl: 'javascript:1', workReferenceLabel: '精选' }
  expect(castWorkFields(work)).toEqual({ coverUrl: null, workReferenceLabel: null })
})

it('tells which invitation spoils the list, and counts what the server leaves out', async () => {
  // Equal entries are accepted; the third one is bad. The message counts from zero and therefore
  // names position 2, followed by the entry's own code.
  serve({ data: { items: [sent, sent, { ...sent, reviewedAt: 'soon' }] } })
  expect(await listMyCastInvitations()).toMatchObject({
    kind: 'decode',
    message: 'cast_invitation_item_decode_failed:2:cast_invitation_review_fields_invalid',
  })
  // A negative total and the absent facets are both replaced by counting the items: one
  // invitation, and that one accepted.
  serve({ data: { items: [sent], total: -1 } })
  const facets = { all: 1, pending: 0, accepted: 0, declined: 0 }
  expect(await listMyCastInvitations()).toMatchObject({ data: { total: 1, facets } })
})

// The last two rows share status 403 but differ in outcome, so it is the code and not the status
// that decides whether a refusal is an answer.
it.each([
  ['invite_expired', 410, { ok: true, data: { decision: { kind: 'expired' }, invitation: { state: 'expired' } } }],
  ['subject_mismatch', 403, { ok: true, data: { decision: { kind: 'account_mismatch' } } }],
  ['asset_locked', 403, { ok: false, kind: 'forbidden' }],
])('reads an invitation that is refused with %s', async (code, status, expected) => {
  refuse(code, status)
  expect(await fetchCastInvitation(link)).toMatchObject(expected)
})

it('asks nothing without the capability of the link', async () => {
  const asked = serve({ data: sent })
  // A single space has to count as missing, before any request is made.
  expect(await fetchCastInvitation({ ...link, capability: ' ' })).toMatchObject({ kind: 'capability_missing' })
  expect(asked).not.toHaveBeenCalled()
  await fetchCastInvitation(link)
  // One request after two calls also confirms that the blank one sent nothing.
  expect(asked.mock.calls[0]?.[0]).toMatch(/\/cast-invitations\/i1\?capability=k%2F1$/)
})

// The state "unknown" is a listed one and leaves the invitation open. "declined" is not listed,
// and undefined here stands for a failed decoding.
it.each([
  [{}, { kind: 'pending' }],
  [{ state: 'unknown' }, { kind: 'pending' }],
  [
    { state: 'accepted', authorizationVersion: 3 },
    { kind: 'accepted', authorizationVersion: 3 },
  ],
  [{ state: 'declined' }, undefined],
])('an invitation with %j stands as %j', async (changes, decision) => {
  serve({ data: { invitationId: 'i1', ...changes } })
  expect(await fetchCastInvitation(link)).toMatchObject(
    decision ? { data: { decision } } : { message: 'cast_invitation_state_invalid' },
  )
})

it('sends the consent only with an acceptance that was confirmed', async () => {
  // The server replies, but with a state that is no answer to an acceptance, so the outcome has to
  // be unknown and not pending.
  const asked = serve({ data: { state: 'pending' } })
  const answer = await respondToCastInvitation({ ...link, action: 'accept', authorizationConfirmed: true })
  expect(answer).toMatchObject({ data: { decision: { kind: 'unknown', message: '参演响应结果未知，请回查' } } })
  expect(sentBody(asked)).toHaveProperty('authorizationEvidence', 'h5-explicit-portrait-authorization-v1')
  const again = serve({ data: { state: 'rejected' } })
  // Confirmed on purpose: the flag alone must not attach the consent to a rejection.
  await respondToCastInvitation({ ...link, action: 'reject', authorizationConfirmed: true })
  expect(sentBody(again)).not.toHaveProperty('authorizationEvidence')
})

// After 503 or 408 the server may have acted before the reply was lost; 422 and 429 are plain
// refusals.
it.each([
  [503, true],
  [408, true],
  [422, false],
  [429, false],
])('a creation that ends with %i may have happened: %s', async (status, outcomeUnknown) => {
  refuse('refused', status)
  const invitation = { assetId: 'film', roleId: '外婆', expiresAt: '2027-01-01T00:00:00Z' }
  expect(await createCastInvitation(invitation)).toMatchObject({ ok: false, outcomeUnknown })
})

const accepted: CastDecision = { kind: 'accepted', invitationId: 'i1', authorizationVersion: 1 }
// The third row shows that an acceptance can't reopen an expired invitation, the fourth that a
// later pending clears both an unknown outcome and its text.
it.each([
  [[accepted], 'accepted', null],
  [[accepted, accepted], 'exhausted', '邀请已接受，不能重复接受'],
  [[{ kind: 'expired' }, accepted], 'expired', '邀请已过期'],
  [[{ kind: 'unknown' }, { kind: 'pending' }], 'pending', null],
] as [CastDecision[], string, string | null][])('after %j an invitation is %s', (decisions, phase, message) => {
  // reduce also passes an index and the array, which applyCastDecision ignores. A third parameter
  // added there would receive the index.
  const state = decisions.reduce(applyCastDecision, createCastAcceptanceState({ invitationId: 'i1' }))
  // The record starts at 1 and grows by one for each decision, even one that leaves the phase
  // alone: two decisions give 3.
  expect(state).toMatchObject({ phase, message, durableRevision: decisions.length + 1 })
})
