/*
 * Posts a chat turn together with the billing terms it was quoted. A snapshot of policy version,
 * points limit and idempotency key is taken from a quote, or handed in with the request, and
 * `startStream` writes it into both the body and the headers. Recovering an older turn that has no
 * snapshot works only while billing for turns is disabled. Reading the reply is left to
 * `openReplyStream`.
 */
import { fetchModelQuote, modelBillingHeaders, reservedPointsOf, toastReservedPoints } from '../../billing/model-quote'
import { openReplyStream } from '../stream/open-reply-stream'
import { decodeStartedTurn, type StartedTurn } from './chat-records'
import type { CreationChatApi, StreamRequestSnapshot, TurnRequest } from './creation-chat-api'
import { creationPath, postCreation } from './creation-request'

type TurnCalls = Pick<
  Required<CreationChatApi>,
  'prepareStream' | 'prepareLegacyStreamRecovery' | 'startStream' | 'openStream'
>

const TURN = 'creation.chat.turn'
const POST_TIMEOUT_MS = 60_000

export const turnCalls: TurnCalls = {
  prepareStream,
  async prepareLegacyStreamRecovery({ clientRequestId }) {
    const quote = await fetchModelQuote(TURN)
    // Only while turns cost nothing can one be posted again without what it was to cost.
    if (quote?.operation !== TURN || quote.state !== 'disabled') {
      throw new Error('legacy_stream_recovery_billing_unknown')
    }
    // The key is built from the message's own id, so recovering the same message twice gives the
    // same key. With billing disabled there are no terms to send, hence the nulls.
    return { billingPolicyVersion: null, maximumPoints: null, idempotencyKey: `chat-recovery:${clientRequestId}` }
  },
  startStream,
  openStream: openReplyStream,
}

async function prepareStream(): Promise<StreamRequestSnapshot> {
  const quote = await fetchModelQuote(TURN)
  toastReservedPoints(quote)
  // All three values come from the one quote; mixing quotes would pair a key with terms it wasn't
  // issued for.
  return {
    billingPolicyVersion: quote?.acknowledgement?.policyVersion ?? null,
    maximumPoints: reservedPointsOf(quote),
    idempotencyKey: modelBillingHeaders(quote)['Idempotency-Key'],
  }
}

async function startStream(request: TurnRequest): Promise<StartedTurn> {
  // A snapshot that comes with the request is used as it is, so a repeated post keeps its key and
  // terms. Only without one is a new quote fetched and its toast shown.
  const snapshot = request.requestSnapshot ?? (await prepareStream())
  const reply = await postCreation(creationPath`/chats/${request.chatId}/messages`, turnBody(request, snapshot), {
    headers: billingHeaders(snapshot),
    timeoutMs: POST_TIMEOUT_MS,
  })
  return decodeStartedTurn(reply)
}

function turnBody(request: TurnRequest, { billingPolicyVersion, maximumPoints }: StreamRequestSnapshot): object {
  return {
    text: request.text,
    clientRequestId: request.clientRequestId,
    inputTicket: request.inputTicket,
    mode: 'stream',
    autoRead: request.autoRead === true,
    creationDeliveryRef: request.creationDeliveryRef,
    architectInvitationId: request.architectInvitationId,
    nativeWritingRetryOf: request.nativeWritingRetryOf,
    billingPolicyVersion,
    maximumPoints,
  }
}

/**
 * Null terms leave their header out, since spreading `false` adds nothing, while the body still
 * carries the null. Zero is a real limit: version null with 0 points sends the key and a points
 * header of "0", but no version header.
 */
function billingHeaders(snapshot: StreamRequestSnapshot): Record<string, string> {
  const { idempotencyKey, billingPolicyVersion, maximumPoints } = snapshot
  return {
    'Idempotency-Key': idempotencyKey,
    ...(billingPolicyVersion !== null && { 'X-Model-Billing-Policy-Version': String(billingPolicyVersion) }),
    ...(maximumPoints !== null && { 'X-Model-Billing-Maximum-Points': String(maximumPoints) }),
  }
}
