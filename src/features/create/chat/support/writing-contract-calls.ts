/*
 * Asks the server for a writing contract and reads the state of its hand-offs, turning each reply
 * into a result that callers can branch on. A reply is believed only after it has been decoded and
 * its ids fit together. The two reads report failures as `ok: false`, while the approval lets a
 * failed request reject and turns an unreadable reply into the status `unknown`. That difference
 * matters because a repeated approval could follow one that has already arrived.
 */
import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { decodeOrNull, filled, lenient, textIfGiven } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { settleWithin } from '@/lib/settle-within'
import { creationPath, postPatiently, requestCreation, THINKING_TIMEOUT_MS } from '../api/creation-request'
import { decodeProposalRef, type WritingProposalRef } from '../history/proposal-ref'

/** Nobody knows whether the approval has arrived: ask for the hand-off before approving again. */
export class NativeWritingApprovalUnknownError extends Error {
  /**
   * A literal on each instance, so the name doesn't depend on what the class is called after
   * bundling.
   */
  override readonly name = 'NativeWritingApprovalUnknownError'
}

/**
 * All three fields are required: a state that lacks one is unreadable as a whole.
 */
const contractStateSchema = v.object({
  projectVersion: v.pipe(v.number(), v.safeInteger()),
  writingReady: v.boolean(),
  blockers: v.array(v.string()),
})
/** How the project stands for which the contract was asked. */
export type ContractState = v.InferOutput<typeof contractStateSchema>

/**
 * `accepted` is missing from the list because it needs a proposal ref and is handled before this
 * schema is used. Keys that aren't named here are dropped from the outcome.
 */
const refusalSchema = v.object({
  status: v.picklist(['prerequisite', 'stale', 'conflict', 'unknown', 'unavailable']),
  message: textIfGiven,
  blockers: lenient(v.array(v.string())),
})

export type ContractOutcome = { current?: ContractState } & (
  | { status: 'accepted'; nativeWritingProposalRef: WritingProposalRef }
  | v.InferOutput<typeof refusalSchema>
)

/**
 * The ids may have blanks around them but not consist of blanks, and the version is a whole number
 * from 0.
 */
export interface ContractRequest {
  storyId: string
  sessionId: string
  /** The version of the project. */
  expectedVersion: number
}

/** Asks the server to propose a writing contract for a story. Throws when the request fails. */
export async function approveWritingContract(request: ContractRequest): Promise<ContractOutcome> {
  const [storyId, sessionId] = [request.storyId.trim(), request.sessionId.trim()]
  const { expectedVersion } = request
  // Stops a bad scope before anything is sent. Version 0 passes; -1, 1.5 and NaN don't. As the
  // function is async, the caller sees a rejected promise.
  if (!storyId || !sessionId || !Number.isSafeInteger(expectedVersion) || expectedVersion < 0) {
    throw new Error('native_writing_contract_scope_invalid')
  }
  const path = creationPath`/stories/${storyId}/creation/writing-contract`
  const reply = await postPatiently(path, { sessionId, expectedVersion }, { timeoutMs: THINKING_TIMEOUT_MS })
  return readContractOutcome(reply)
}

/** What can't be read may have been accepted, so it counts as unknown and never as a refusal. */
function readContractOutcome(reply: unknown): ContractOutcome {
  // Puts the unreadable part into the message: `status` gives
  // `native_writing_contract_status_invalid`.
  const unknown = (what: string): ContractOutcome => ({
    status: 'unknown',
    message: `native_writing_contract_${what}_invalid`,
  })
  if (!isObjectRecord(reply)) return unknown('response')
  const current = decodeOrNull(contractStateSchema, reply.current) ?? undefined
  // A reply may leave `current` out. If it is there but unreadable, null included, the whole reply
  // counts as unknown, even with the status `accepted`.
  if (reply.current !== undefined && !current) return unknown('current')
  if (reply.status === 'accepted') {
    const nativeWritingProposalRef = decodeProposalRef(reply.nativeWritingProposalRef)
    // Without a readable ref there is nothing to go on with, so the outcome is unknown, but the
    // project state that was read is still passed on.
    return nativeWritingProposalRef
      ? { status: 'accepted', nativeWritingProposalRef, current }
      : { ...unknown('proposal_ref'), current }
  }
  // A status outside the list, such as `fine`, ends as unknown too.
  return { ...(decodeOrNull(refusalSchema, reply) ?? unknown('status')), current }
}

/**
 * The ref's own `nativeHandoffId` and the requested one may be any string here, because
 * `fetchHandoffRetryTarget` compares both with ids it knows. Loose objects keep further fields.
 */
const retryTargetSchema = v.looseObject({
  requestedNativeHandoffId: v.string(),
  nativeHandoffId: filled,
  storyId: filled,
  sessionId: filled,
  nativeWritingProposalRef: v.looseObject({
    nativeHandoffId: v.string(),
    sourceRpcId: filled,
    userMessageEventId: filled,
  }),
})
/** The newest contract of the story that an older hand-off belongs to. */
export type HandoffRetryTarget = v.InferOutput<typeof retryTargetSchema>

const handoffPath = (nativeHandoffId: string): string =>
  creationPath`/novel-generations/native-handoffs/${nativeHandoffId}`

/**
 * Doesn't reject when the request fails: both a failed request and a target that doesn't fit come
 * back as `ok: false` with a text of their own.
 */
export async function fetchHandoffRetryTarget(
  nativeHandoffId: string,
): Promise<{ ok: true; data: HandoffRetryTarget } | { ok: false; message: string }> {
  try {
    const reply = await requestCreation(`${handoffPath(nativeHandoffId)}/retry-target`)
    const data = decodeOrNull(retryTargetSchema, reply)
    // The reply must echo the id that was asked for, and its ref must belong to the newest
    // hand-off. Those two may differ: asked for `h1`, the target can be `h2` if its ref names `h2`
    // as well. Null data fails the first comparison.
    const isMeant =
      data?.requestedNativeHandoffId === nativeHandoffId &&
      data.nativeWritingProposalRef.nativeHandoffId === data.nativeHandoffId
    return isMeant ? { ok: true, data } : { ok: false, message: '最新契约范围暂时无法核实' }
  } catch {
    return { ok: false, message: '最新契约状态暂时无法读取，请稍后核对' }
  }
}

/** Not decoded further: the create tab knows what it reads of it. */
export type NativeHandoff = Record<string, unknown> & { nativeHandoffId: string }

export type HandoffRead =
  | { ok: true; data: NativeHandoff }
  /** `invalidScope`: it is somebody else's; `missing`: there is none. */
  | { ok: false; message: string; invalidScope?: boolean; missing?: boolean }

export async function fetchNativeHandoff(
  nativeHandoffId: string,
  { timeoutMs }: { timeoutMs?: number } = {},
): Promise<HandoffRead> {
  try {
    const request = requestCreation(handoffPath(nativeHandoffId), { timeoutMs })
    // The limit is given to the request and also set around the wait for it. When the outer one
    // runs out, its error lands in the `catch` below and becomes an ordinary failed read.
    const reply = await (timeoutMs === undefined ? request : withResponseTimeout(request, timeoutMs))
    // A reply about another hand-off must not be shown as this one, so it is reported as out of
    // scope.
    if (!isObjectRecord(reply) || reply.nativeHandoffId !== nativeHandoffId) {
      return { ok: false, invalidScope: true, message: 'native_handoff_read_identity_mismatch' }
    }
    return { ok: true, data: { ...reply, nativeHandoffId } }
  } catch (error) {
    return handoffFailure(error)
  }
}

function handoffFailure(error: unknown): HandoffRead {
  const { serverCode, status = 0 } = failureFacts(error)
  // The server code is checked before the status, so `missing` rests on this code and not on a
  // bare 404.
  if (serverCode === 'creation_native_writing_offer_not_found') {
    return { ok: false, missing: true, message: 'native_handoff_not_found' }
  }
  const message = error instanceof Error ? error.message : ''
  // Failures without a status count as 0 and so don't claim that the scope is wrong.
  const invalidScope = status === 401 || status === 403
  return { ok: false, missing: false, invalidScope, message: message || 'native_handoff_read_unknown' }
}

export const withResponseTimeout = <T>(response: Promise<T>, timeoutMs: number): Promise<T> =>
  settleWithin(response, timeoutMs, () => new NativeWritingApprovalUnknownError('native_writing_response_timeout'))
