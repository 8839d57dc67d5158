/*
 * Serves the guest side of an interview: a caller who needs no sign-in looks up an invite, trades
 * it for a token, and sends an answer along with that token. The handlers share the invites,
 * interviews and receipts that interviewsOf keeps on the world. The exchange stores each token in
 * the invite's capabilities, and takeAnswer accepts a new answer only with one of those. Each
 * answer that gets through leaves a receipt, so repeating the request, or asking for it by its id,
 * gives the first result back.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import type { interviewInviteSchema, inviteExchangeSchema } from '@/features/create/interviews/interview-records'
import type { AnswerReceipt } from '@/features/create/interviews/invitation/answer-receipt'
import { filled } from '@/lib/decode'
import { Refusal, success, type Reply } from '../../replies'
import type { Call, Routes } from '../../router'
import type { Interview, Invite } from './interview'
import { interviewsOf } from './interview-world'

const RECEIPT_VERSION = 1

/**
 * By default the id is the path parameter of the same name as key. takeAnswer passes the id from
 * its body instead, since its route has no parameters.
 */
function requireInvite({ world, params }: Call, key: 'inviteId' | 'invitationId', id = params[key]): Invite {
  const wanted = decodeURIComponent(id ?? '')
  const invite = interviewsOf(world).invites.find((one) => one[key] === wanted)
  if (!invite) throw new Refusal(404, 'not_found', '邀请不存在，请向邀请你的人再要一次链接')
  return invite
}

function interviewOf({ world }: Call, { interviewId }: Invite): Interview {
  const interview = interviewsOf(world).interviews.find((one) => one.interviewId === interviewId)
  if (!interview) throw new Refusal(404, 'interview_not_found')
  return interview
}

/**
 * The order decides when several hold: a used invite whose time has also run out is 'used', and a
 * revoked one is 'revoked' whatever else is true. An invite ends at expiresAtMs itself, as that
 * very millisecond no longer counts as active.
 */
function stateOf({ isRevoked, isUsed, expiresAtMs }: Invite): 'active' | 'revoked' | 'used' | 'expired' {
  if (isRevoked) return 'revoked'
  if (isUsed) return 'used'
  return expiresAtMs > Date.now() ? 'active' : 'expired'
}

const REFUSALS = {
  revoked: { code: 'capability_revoked', message: '邀请已撤销' },
  used: { code: 'capability_exhausted', message: '邀请已使用，无法再次回答' },
  expired: { code: 'capability_expired', message: '邀请已过期' },
}

function requireOpen(invite: Invite): void {
  const state = stateOf(invite)
  if (state === 'active') return
  // With 'active' gone, the state can only be a key of REFUSALS, so a new state in stateOf needs
  // an entry there before this compiles.
  const { code, message } = REFUSALS[state]
  throw new Refusal(403, code, message)
}

function readInvite(call: Call): Response {
  // No requireOpen here: a revoked, used or expired invite can still be read, and inviteState
  // tells the page which it is. The plain state is that of the interview.
  const invite = requireInvite(call, 'inviteId')
  const { interviewId, title, questions, state } = interviewOf(call, invite)
  return success<Reply<typeof interviewInviteSchema>>({
    interviewId,
    title,
    questions,
    state,
    inviteState: stateOf(invite),
  })
}

/** As often as somebody asks, until there is an answer: each reload of the page does. */
function exchange(call: Call): Response {
  const invite = requireInvite(call, 'inviteId')
  requireOpen(invite)
  const token = randomUUID()
  // Tokens add up rather than replace each other, so a page that was opened before a reload can
  // still send its answer.
  invite.capabilities.add(token)
  const { invitationId, interviewId } = invite
  return success<Reply<typeof inviteExchangeSchema>>({
    invitationId,
    interviewId,
    token,
    receiptVersion: RECEIPT_VERSION,
  })
}

/**
 * A clientRequestId has no spaces, so the receipt key can be split at its last space in one way
 * only. The capability is optional here so that leaving it out ends in the 403 below and not in a
 * validation error.
 */
const answerSchema = v.object({
  clientRequestId: v.pipe(v.string(), v.regex(/^[\w-]{16,96}$/)),
  invitationId: v.string(),
  interviewId: v.string(),
  questionId: v.string(),
  text: filled,
  authorizationConfirmed: v.literal(true),
  capability: v.optional(v.string()),
})

function takeAnswer(call: Call): Response {
  const order = v.safeParse(answerSchema, call.body)
  if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
  const { clientRequestId, invitationId, interviewId, questionId, text, capability } = order.output
  const invite = requireInvite(call, 'invitationId', invitationId)
  const { receipts } = interviewsOf(call.world)
  const key = `${invitationId} ${clientRequestId}`
  // Looked up before requireOpen, because a confirmed answer uses up its invite: a repeat after a
  // lost response would otherwise be refused as exhausted instead of getting its receipt.
  const known = receipts.get(key)
  if (known) return success(known)

  requireOpen(invite)
  if (!capability || !invite.capabilities.has(capability)) throw new Refusal(403, 'capability_required')
  const interview = interviewOf(call, invite)
  // The interview comes from the invite; the ids in the body merely have to agree with it.
  const isAsked = interview.questions.some((question) => question.questionId === questionId)
  if (interview.interviewId !== interviewId || !isAsked) throw new Refusal(403, 'capability_target_mismatch')
  const target = { clientRequestId, invitationId, interviewId, questionId }
  const receipt: AnswerReceipt = text.includes('不通过')
    ? { ...target, status: 'rejected', errorCode: 'answer_refused' }
    : { ...target, status: 'confirmed', answerId: randomUUID(), answerRevision: 1 }
  // A rejected answer is not filed and leaves the invite open. Another try needs a new
  // clientRequestId, as the old one keeps returning the rejection.
  if (receipt.status === 'confirmed') {
    const { answerId, answerRevision: revision } = receipt
    interview.answers.push({ answerId, questionId, text, mediaId: null, isSelf: false, revision })
    invite.isUsed = true
  }
  receipts.set(key, receipt)
  return success(receipt)
}

function readReceipt(call: Call): Response {
  const { invitationId } = requireInvite(call, 'invitationId')
  // Has to be put together just as the key in takeAnswer, or no receipt is found.
  const receipt = interviewsOf(call.world).receipts.get(
    `${invitationId} ${decodeURIComponent(call.params.requestId ?? '')}`,
  )
  if (!receipt) throw new Refusal(404, 'not_found')
  return success(receipt)
}

/** For people without an account, who hold nothing but a link. */
export const guestAnswerRoutes: Routes = {
  'GET /api/v1/interview-invites/:inviteId': readInvite,
  'POST /api/v1/interview-invites/:inviteId/exchange': exchange,
  'GET /api/v1/invites/interviews/answers/recovery/:invitationId': (call) => {
    // Answers for a used or expired invite as well, since somebody may return after the answer was
    // taken. No token is given out here.
    const { invitationId, interviewId } = requireInvite(call, 'invitationId')
    return success({ invitationId, interviewId, receiptVersion: RECEIPT_VERSION })
  },
  'POST /api/v1/invites/interviews/answers': takeAnswer,
  'GET /api/v1/invites/interviews/answers/requests/:invitationId/:requestId': readReceipt,
}
