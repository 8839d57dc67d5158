/*
 * Talks to the server about invitations: lists them, creates one, opens one and answers one. Calls
 * here don't throw for a failed request but resolve to a result, which is either data or a failure
 * with a kind and a message for logs. Opening and answering first let the samples reply, then
 * insist on a capability, and only then send. An error that says how the invitation stands is
 * turned into a decision and counts as success; other errors become failures. Where something is
 * changed on the server, the failure also tells whether it may have happened all the same.
 */
import { failureFacts, isOutcomeUnknown } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { ApiRequestOptions } from '@/api/request-client'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import {
  blankCastInvitation,
  decisionOfInvitation,
  decodeCastInvitationDetail,
  mapCastInvitationErrorCode,
  type CastDecision,
  type CastRefusal,
  type CastResponse,
  type CastSampleQuery,
  type OpenedCastInvitation,
} from './invitation-detail'
import { decodeCastInvitationList, type CastInvitationList } from './records'
import { sampleCastInvitation, sampleCastResponse } from './sample-invitations'

/** The message is for logs. Show it only when it is Chinese. */
export interface CastFailure {
  ok: false
  kind: string
  message: string
  /** The server may have done what it was asked all the same. */
  outcomeUnknown?: boolean
}
/**
 * Check ok before reading data. A refused invitation is ok as well, so the decision has to be
 * looked at too.
 */
export type CastResult<T> = { ok: true; data: T } | CastFailure

const INVITATIONS = '/api/v1/cast-invitations'
/**
 * The id comes from a link, so it is encoded: "a/b" becomes "a%2Fb" and can't change the path.
 */
const invitationPath = (invitationId: string): string => `${INVITATIONS}/${encodeURIComponent(invitationId)}`
export const promoCastPath = (assetId: string): string =>
  `/api/v1/promo-videos/${encodeURIComponent(assetId)}/cast-invitations`

/**
 * Asks for the client on every request instead of holding on to one.
 */
const send = async (path: string, options?: ApiRequestOptions): Promise<unknown> =>
  (await getConsumerApiClient().request(path, options)).data
const post = (body: object): ApiRequestOptions => ({ method: 'POST', body: JSON.stringify(body) })

const failed = (error: unknown, fallback: string): CastFailure => ({
  ok: false,
  kind: failureFacts(error).code ?? 'network',
  message: (error instanceof Error && error.message) || fallback,
})
/**
 * The code of the decoder becomes the message, so logs tell which check failed.
 */
const undecodable = (code: string): CastFailure => ({ ok: false, kind: 'decode', message: code })
/**
 * One object shared by all such failures: copy it before adding anything to it.
 */
const MISSING_CAPABILITY: CastFailure = {
  ok: false,
  kind: 'capability_missing',
  message: '邀请缺少一次性授权凭据',
}

/** A refusal that tells how the invitation stands is an answer, no failure. */
function refusalOf(error: unknown): { kind: CastRefusal; message: string } | undefined {
  // The server's own code goes first. If it isn't a known refusal, the general code isn't tried
  // after it.
  const { serverCode, code = '', message } = failureFacts(error)
  const kind = mapCastInvitationErrorCode(serverCode ?? code)
  // Undefined leaves the caller to report a failure. Without a message the kind itself is used,
  // which isn't Chinese and so is replaced before it is shown.
  return kind && { kind, message: message ?? kind }
}

/** The invitations that the signed-in user has received. */
export const listMyCastInvitations = () => listInvitations(`${INVITATIONS}/mine?state=all`)

/** The invitations to act in a promo video, for its author. */
export const listSentCastInvitations = (assetId: string) => listInvitations(promoCastPath(assetId))

async function listInvitations(path: string): Promise<CastResult<CastInvitationList>> {
  try {
    // Decoding is all or nothing: one bad entry turns the whole list into a decode failure that
    // names its position.
    const result = decodeCastInvitationList(await send(path))
    return result.ok ? result : undecodable(result.code)
  } catch (error) {
    return failed(error, 'cast_invitations_failed')
  }
}

/** Without a subject anybody who holds the link may accept. After an unknown outcome never simply create again. */
export async function createCastInvitation(invitation: {
  assetId: string
  roleId: string
  subjectUserId?: string
  expiresAt: string
}): Promise<{ ok: true; data: unknown } | (CastFailure & { outcomeUnknown: boolean })> {
  // The asset is named by the path, so it isn't repeated in the body.
  const { assetId, ...body } = invitation
  try {
    return { ok: true, data: await send(promoCastPath(assetId), post(body)) }
  } catch (error) {
    // Set on every failure, true or false, because the caller has to know whether creating again
    // could make a second invitation.
    return { ...failed(error, 'cast_invitation_create_failed'), outcomeUnknown: isOutcomeUnknown(error) }
  }
}

/** Reads an invitation with the capability that its link carries. */
export async function fetchCastInvitation(
  options: { invitationId: string; capability: string } & CastSampleQuery,
): Promise<CastResult<OpenedCastInvitation>> {
  const { invitationId, capability } = options
  // Comes before the check of the capability, since a sample link may carry none.
  const sample = sampleCastInvitation(options)
  if (sample) return { ok: true, data: sample }
  // Blank text counts as missing, which saves a request that could only be refused.
  if (!capability.trim()) return MISSING_CAPABILITY
  try {
    const result = decodeCastInvitationDetail(await send(withQuery(invitationPath(invitationId), { capability })))
    if (!result.ok) return undecodable(result.code)
    return { ok: true, data: { invitation: result.data, decision: decisionOfInvitation(result.data) } }
  } catch (error) {
    const decision = refusalOf(error)
    if (!decision) return failed(error, 'cast_invite_fetch_failed')
    // Detail and decision get the same kind: the code invite_expired gives a blank invitation with
    // the state expired and a decision of expired.
    return { ok: true, data: { invitation: blankCastInvitation(invitationId, decision.kind), decision } }
  }
}

function decisionOfResponse(answer: Record<string, unknown>, invitationId: string): CastDecision {
  const { state, authorizationVersion } = answer
  if (state === 'rejected') return { kind: state }
  // The server replied but confirmed neither answer, for example with pending, so the invitee
  // mustn't be told that it worked.
  if (state !== 'accepted') return { kind: 'unknown', message: '参演响应结果未知，请回查' }
  // The id that was asked about fills in for a missing one, and a missing version becomes 1, as it
  // does when an invitation is read.
  return {
    kind: state,
    invitationId: typeof answer.invitationId === 'string' ? answer.invitationId : invitationId,
    authorizationVersion: typeof authorizationVersion === 'number' ? authorizationVersion : 1,
  }
}

/**
 * A decision can come from a sample, from the server's reply or from a refusal. Callers must
 * handle refusals such as exhausted under ok: true, not as failures.
 */
export async function respondToCastInvitation(
  response: CastResponse & CastSampleQuery,
): Promise<CastResult<{ decision: CastDecision }>> {
  const { invitationId, action, capability } = response
  const sample = sampleCastResponse(response)
  if (sample) return { ok: true, data: { decision: sample } }
  if (!capability.trim()) return MISSING_CAPABILITY
  // Only a literal true is consent; a missing flag is sent as false.
  const authorizationConfirmed = response.authorizationConfirmed === true
  // Both are needed, so a rejection never carries evidence of consent, even if the flag was set.
  const hasEvidence = action === 'accept' && authorizationConfirmed
  const body = {
    action,
    capability,
    authorizationConfirmed,
    ...(hasEvidence && { authorizationEvidence: 'h5-explicit-portrait-authorization-v1' }),
  }
  try {
    const answer = await send(`${invitationPath(invitationId)}/respond`, post(body))
    // Thrown inside the try on purpose, so that an unusable reply takes the same way out as a
    // failed request.
    if (!isObjectRecord(answer)) throw new Error('cast_respond_failed')
    return { ok: true, data: { decision: decisionOfResponse(answer, invitationId) } }
  } catch (error) {
    const decision = refusalOf(error)
    // An exhausted decision may stem from this same answer, sent twice by the browser. The accept
    // page checks that by reading the invitation again.
    if (decision) return { ok: true, data: { decision } }
    return { ...failed(error, 'cast_respond_failed'), outcomeUnknown: isOutcomeUnknown(error) }
  }
}
