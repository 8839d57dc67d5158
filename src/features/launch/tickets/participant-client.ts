/*
 * Sends the requests of somebody without an account and turns replies and request errors into
 * result values. A method builds a path and options and hands them to `ask` with a schema and a
 * comparison. `ask` refuses a reply without `no-store`, decodes the data and compares it with what
 * was asked; errors go through `failureOf`, which applies the same header rule. A code is
 * requested first, then verified for a proof, and the proof is then used to participate, to read a
 * ticket or to act on it. The functions at the end do the same over the consumer client.
 */
import type * as v from 'valibot'
import { failureFacts, type HeaderLookup } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { RequestClient } from '@/api/request-client'
import type { ApiRequestOptions } from '@/api/request-types'
import { decodeOrNull } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import type { Failure } from '@/lib/result'
import { parseStrictText, premierePath } from '../wire-rules'
import {
  otpChallengeSchema,
  participantCommandSchema,
  participantProofSchema,
  participantTicketSchema,
  participationSchema,
  type OtpChallenge,
  type ParticipantProof,
  type ParticipantTicket,
  type ParticipantTicketCommandResult,
  type ParticipationReceipt,
  type ProofScope,
} from './participant-records'
import { isSameTicket, type TicketLocator } from './entry-records'

/** The kind is the server's own code where it gave one. */
export type ParticipantFailure = Failure<string>
export type ParticipantResult<T> = { ok: true; data: T } | ParticipantFailure

export const participantFailure = (kind: string, message: string): ParticipantFailure => ({ ok: false, kind, message })

interface Abortable {
  signal?: AbortSignal
}
export interface OtpRequest extends Abortable {
  premiereId: string
  signatureToken: string
  phoneE164: string
}
export interface OtpVerification extends Abortable {
  premiereId: string
  challengeId: string
  code: string
  scope: ProofScope
}
/**
 * `participate` sends each field that it does not pick out by name, so a field added here also
 * goes to the server.
 */
export interface Participation extends Abortable {
  premiereId: string
  signatureToken: string
  participantProof: string
  reminderChannel: string
  idempotencyKey: string
  expectedParticipantId: string
}
type ProvenTicket = TicketLocator & Abortable & { participantProof: string }
type ProvenCommand = ProvenTicket & { idempotencyKey: string }

/**
 * One bad value fails the whole group. The callers check before they build a path, so bad input
 * ends as a failure without a request.
 */
const areTexts = (...values: unknown[]): boolean => values.every((value) => parseStrictText(value) !== null)

/** The road of somebody without an account. It never sends a session, even if somebody is signed in. */
export function createParticipantClient(client: Pick<RequestClient, 'request'>) {
  /** `isExpected` compares the answer with what was asked. */
  async function ask<Schema extends v.GenericSchema>(
    path: string,
    options: ApiRequestOptions,
    schema: Schema,
    isExpected: (data: v.InferOutput<Schema>) => boolean,
  ): Promise<ParticipantResult<v.InferOutput<Schema>>> {
    // The await has to stay inside the try: a rejected request then becomes a failure value, and
    // callers need only look at `ok`.
    try {
      // `auth` comes after the spread, so no option of a caller can replace it.
      const { data, headers, status } = await client.request(path, { ...options, auth: 'anonymous' })
      // The header is checked before the data is looked at. A well-formed credential with status
      // 200 is still refused when `no-store` is absent.
      if (!mayNotBeStored(headers)) return storable(status)
      const decoded = decodeOrNull(schema, data)
      if (decoded !== null && isExpected(decoded)) return { ok: true, data: decoded }
      // A malformed answer and a well-formed answer about something else end in the same kind. The
      // participation runner drops its idempotency keys on `decode`, so changing this kind changes
      // what a retry sends.
      return { ...participantFailure('decode', 'participant_decode_failed'), status }
    } catch (error) {
      return failureOf(error)
    }
  }

  const post = (body: object, signal?: AbortSignal): ApiRequestOptions => ({
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    signal,
  })

  // The methods reach `ask` and `post` through the closure and not through `this`, so they can be
  // handed on one by one as plain functions.
  return {
    async requestParticipantOtp(request: OtpRequest): Promise<ParticipantResult<OtpChallenge>> {
      const { premiereId, signatureToken, phoneE164, signal } = request
      if (!areTexts(premiereId, signatureToken, phoneE164)) {
        return participantFailure('invalid', 'participant_otp_params_invalid')
      }
      const path = premierePath(premiereId, 'participant-otp/request')
      // The scope is part of the check: a challenge made for `ticket` is refused here even if the
      // premiere is right.
      const isExpected = (data: OtpChallenge) => data.premiereId === premiereId && data.scope === 'participate'
      return ask(path, post({ signatureToken, phoneE164 }, signal), otpChallengeSchema, isExpected)
    },

    async requestTicketProof(request: Omit<OtpRequest, 'signatureToken'>): Promise<ParticipantResult<OtpChallenge>> {
      const { premiereId, phoneE164, signal } = request
      if (!areTexts(premiereId, phoneE164)) return participantFailure('invalid', 'ticket_otp_params_invalid')
      const path = premierePath(premiereId, 'ticket-proofs/otp/request')
      // The mirror of the check above: no invitation token was sent, so only a challenge with
      // scope `ticket` is accepted.
      const isExpected = (data: OtpChallenge) => data.premiereId === premiereId && data.scope === 'ticket'
      return ask(path, post({ phoneE164 }, signal), otpChallengeSchema, isExpected)
    },

    async verifyParticipantOtp(request: OtpVerification): Promise<ParticipantResult<ParticipantProof>> {
      const { premiereId, challengeId, code, scope, signal } = request
      if (!areTexts(premiereId, challengeId, code)) return participantFailure('invalid', 'otp_verify_params_invalid')
      const path = premierePath(premiereId, 'participant-proofs/otp/verify')
      // The wanted scope is not sent. It is only compared with the scope that the server put into
      // the proof.
      const isExpected = (data: ParticipantProof) => data.premiereId === premiereId && data.scope === scope
      return ask(path, post({ challengeId, code }, signal), participantProofSchema, isExpected)
    },

    async participate(request: Participation): Promise<ParticipantResult<ParticipationReceipt>> {
      // `premiereId` goes into the path, `signal` into the options, and `expectedParticipantId`
      // stays here for the comparison. What is left is the body: token, proof, reminder channel
      // and idempotency key.
      const { premiereId, expectedParticipantId, signal, ...body } = request
      const isExpected = (data: ParticipationReceipt) =>
        data.premiereId === premiereId && data.participantId === expectedParticipantId
      return ask(premierePath(premiereId, 'participations'), post(body, signal), participationSchema, isExpected)
    },

    async fetchParticipantTicket(request: ProvenTicket): Promise<ParticipantResult<ParticipantTicket>> {
      const { premiereId, ticketId, participantProof, signal } = request
      if (!areTexts(participantProof)) return participantFailure('proof_required', 'participant_proof_required')
      // The proof travels in a header here, while commands send it in the body. This keeps it out
      // of the query, which carries only `ticketId`.
      const options = { headers: { 'X-Premiere-Participant-Proof': participantProof }, signal }
      const path = withQuery(premierePath(premiereId, 'ticket'), { ticketId })
      const isExpected = (data: ParticipantTicket) => isSameTicket(data, request)
      return ask(path, options, participantTicketSchema, isExpected)
    },

    async ticketCommand(
      operation: 'check-in' | 'seat',
      request: ProvenCommand,
    ): Promise<ParticipantResult<ParticipantTicketCommandResult>> {
      const { premiereId, ticketId, participantProof, idempotencyKey, signal } = request
      if (!areTexts(participantProof, idempotencyKey)) {
        return participantFailure('invalid', 'ticket_command_params_invalid')
      }
      const path = premierePath(premiereId, `ticket/${operation}`)
      // The receipt must name the event that belongs to the operation. After `seat`, a receipt for
      // `premiere.ticket.checked_in` is refused as `decode`, even if it is about the right ticket.
      const eventType = operation === 'check-in' ? 'premiere.ticket.checked_in' : 'premiere.ticket.seated'
      const isExpected = ({ commandReceipt, ticket }: ParticipantTicketCommandResult) =>
        commandReceipt.eventType === eventType && isSameTicket(ticket, request)
      const options = post({ ticketId, idempotencyKey, participantProof }, signal)
      return ask(path, options, participantCommandSchema, isExpected)
    },
  }
}

/** Answers with a credential in them must never lie in a browser's cache. */
const mayNotBeStored = (headers: HeaderLookup | undefined): boolean =>
  (headers?.get('Cache-Control') ?? '').split(',').some((directive) => directive.trim().toLowerCase() === 'no-store')

const storable = (status: number): ParticipantFailure => ({
  ...participantFailure('no_store_required', 'credential response cannot be cached'),
  status,
})

/**
 * Builds the failure in three steps. Without a status there was no answer to judge, so the local
 * code stands. With a status the header rule comes first, and only then does the server's code win
 * over the local one. A 429 with `cooldown_active` and `no-store` gives kind `cooldown_active`;
 * without that header it gives `no_store_required`, still with status 429.
 */
function failureOf(error: unknown): ParticipantFailure {
  const {
    status,
    serverCode,
    code = 'network',
    message = 'participant_request_failed',
    responseHeaders,
  } = failureFacts(error)
  if (status === undefined) return participantFailure(code, message)
  if (!mayNotBeStored(responseHeaders)) return storable(status)
  return { ...participantFailure(serverCode ?? code, message), status }
}

/**
 * The consumer client is fetched at each call, so importing this module does not fetch it.
 */
const participantClient = () => createParticipantClient(getConsumerApiClient())

export const requestParticipantOtp = (request: OtpRequest) => participantClient().requestParticipantOtp(request)
export const requestTicketProof = (request: Omit<OtpRequest, 'signatureToken'>) =>
  participantClient().requestTicketProof(request)
export const verifyParticipantOtp = (request: OtpVerification) => participantClient().verifyParticipantOtp(request)
export const participate = (request: Participation) => participantClient().participate(request)
export const fetchParticipantTicket = (request: ProvenTicket) => participantClient().fetchParticipantTicket(request)
export const requestParticipantCheckIn = (request: ProvenCommand) =>
  participantClient().ticketCommand('check-in', request)
export const requestParticipantSeat = (request: ProvenCommand) => participantClient().ticketCommand('seat', request)
