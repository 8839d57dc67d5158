/*
 * Takes a friend from a phone number to a seat, one request at a time. requestCode and verify earn
 * a proof, which the challenge machine holds; readTicket and goOn take it from there and lead back
 * to proving when there is none. All requests pass through ask, which drops answers that no longer
 * count and keeps isBusy. Failures either keep ticket and proof for another try or clear both, as
 * fail decides.
 */
import { onScopeDispose, shallowRef } from 'vue'
import { noteProvedPhone } from '@/features/account/proved-phone'
import { createLatestRequestRunner } from '@/lib/latest-request'
import type { TicketLocator } from '../tickets/entry-records'
import {
  applyParticipantFailure,
  createOtpChallengeMachine,
  isProofFailure,
  isUnanswered,
} from '../tickets/otp-challenge-machine'
import {
  fetchParticipantTicket,
  requestParticipantCheckIn,
  requestParticipantSeat,
  requestTicketProof,
  verifyParticipantOtp,
  type ParticipantFailure,
  type ParticipantResult,
} from '../tickets/participant-client'
import { createParticipantIdCache } from '../tickets/participant-ids'
import type { ParticipantTicket } from '../tickets/participant-records'
import { noteSentCode, readSentCode } from '../tickets/sent-code'
import { typedPhoneE164 } from '../tickets/typed-phone'

/** Lets a friend without an account use their ticket: a code by SMS shows whose it is. */
export function useTicketGate({ premiereId, ticketId }: TicketLocator) {
  // The callback assigns otp, which is declared one line below, so it must not run before that
  // line has.
  const machine = createOtpChallengeMachine(premiereId, (state) => void (otp.value = state))
  const otp = shallowRef(machine.state())
  const runner = createLatestRequestRunner()
  const keys = createParticipantIdCache()
  const ticket = shallowRef<ParticipantTicket | null>(null)
  const message = shallowRef<string | null>(null)
  const isBusy = shallowRef(false)
  const isProving = shallowRef(true)
  // After the page was loaded anew.
  const sent = readSentCode(premiereId, 'ticket')
  // Kept beside the challenge because the number is noted as proved later, when the ticket has
  // been read.
  let phoneE164 = sent?.phoneE164 ?? ''
  if (sent) machine.acceptChallenge(sent.challenge)

  /** Null when its answer doesn't count any more. */
  async function ask<T>(question: (signal: AbortSignal) => Promise<ParticipantResult<T>>) {
    isBusy.value = true
    const { current, value } = await runner.run(question)
    // An outdated answer leaves isBusy alone, as it may belong to a newer question by now.
    if (!current) return null
    isBusy.value = false
    return value
  }

  // An aborted question doesn't reset isBusy itself, so it is done here. Ticket, message and
  // isProving are left to the caller.
  function forget(): void {
    runner.abort()
    machine.clear()
    keys.clearAll()
    isBusy.value = false
  }

  function prove(): void {
    machine.clear()
    isProving.value = true
  }

  async function requestCode(phone: string): Promise<void> {
    machine.beginRequest('ticket')
    phoneE164 = typedPhoneE164(phone)
    const result = await ask((signal) => requestTicketProof({ premiereId, phoneE164, signal }))
    if (!result) return
    if (!result.ok) return applyParticipantFailure(machine, result)
    // Lets the gate take this code even when the page is loaded anew before it arrives.
    noteSentCode(result.data, phoneE164)
    machine.acceptChallenge(result.data)
  }

  async function verify(code: string): Promise<void> {
    const challengeId = machine.challengeId()
    machine.beginVerify()
    if (!challengeId) return
    const result = await ask((signal) =>
      verifyParticipantOtp({ premiereId, challengeId, code, scope: 'ticket', signal }),
    )
    if (!result) return
    if (!result.ok) return applyParticipantFailure(machine, result)
    machine.acceptProof(result.data)
    // Set before the ticket is read: if that read is lost, the next try repeats the read and needs
    // no second code.
    isProving.value = false
    await readTicket()
  }

  async function readTicket(): Promise<void> {
    const proof = machine.takeProof('ticket')
    if (!proof) return prove()
    const { participantProof } = proof
    const result = await ask((signal) => fetchParticipantTicket({ premiereId, ticketId, participantProof, signal }))
    if (!result) return
    if (!result.ok) return fail(result)
    // Noted only now, when the server has accepted the proof and found the ticket with it.
    noteProvedPhone(phoneE164)
    ticket.value = result.data
    message.value = null
  }

  /** The next step of a ticket: to be checked, then to be seated. */
  async function goOn(): Promise<void> {
    const held = ticket.value
    if (!held || held.state === 'seated') return
    const proof = machine.takeProof('ticket')
    if (!proof) return prove()
    const [flow, send] =
      held.state === 'issued'
        ? (['check-in', requestParticipantCheckIn] as const)
        : (['seat', requestParticipantSeat] as const)
    const { participantProof } = proof
    // The key stays until the step succeeds. If the answer to a check-in is lost, the next press
    // sends the same key, so the server can tell a repeat from a new request.
    const idempotencyKey = keys.get(flow, premiereId, ticketId)
    const result = await ask((signal) => send({ premiereId, ticketId, participantProof, idempotencyKey, signal }))
    if (!result) return
    if (!result.ok) return failStep(result, held)
    keys.clear(flow, premiereId, ticketId)
    // Fields that the answer leaves out are kept from the ticket held before.
    ticket.value = { ...held, ...result.data.ticket }
    message.value = null
  }

  // A refused step may mean that the held ticket is out of date, so it is read again. Without an
  // answer there is nothing to learn, and ticket and message stay for another press.
  async function failStep(failure: ParticipantFailure, { state }: ParticipantTicket): Promise<void> {
    fail(failure)
    if (!ticket.value || isUnanswered(failure)) return
    // It may have been used on another phone meanwhile: the ticket knows better.
    const reason = message.value
    // A successful read clears the message, which is why the reason was saved first.
    await readTicket()
    // The reason still holds if the state is unchanged: a check-in refused as too early finds
    // issued again and says so. If the ticket moved on, it is dropped. A failed read has set its
    // own message, which ??= keeps.
    if (ticket.value?.state === state) message.value ??= reason
  }

  /** Only another code helps where the proof is refused, or where the number has no such ticket. Else all is kept. */
  function fail(failure: ParticipantFailure): void {
    message.value = ticketFailureText(failure)
    // A 404 counts like a refused proof, because this number can't reach the ticket and another
    // one has to be proved.
    if (!isProofFailure(failure) && failure.status !== 404) return
    forget()
    ticket.value = null
  }

  // Leaving the page aborts the request under way and drops the proof.
  onScopeDispose(forget)

  return {
    otp,
    ticket,
    message,
    isBusy,
    isProving,
    prove,
    requestCode,
    verify,
    readTicket,
    goOn,
    // Leaves the proving view without a proof. A ticket already read stays, but its next step
    // leads back to proving.
    stopProving(): void {
      forget()
      isProving.value = false
    },
  }
}

/**
 * Order matters: refused proofs and lost answers get fixed words before the failure's own message
 * is looked at. Of the rest, a message in plain ASCII, such as a code, is replaced by the general
 * text.
 */
function ticketFailureText(failure: ParticipantFailure): string {
  if (isProofFailure(failure)) return '验证码已过期，请重新获取'
  if (isUnanswered(failure)) return '网络异常，请稍后重试'
  // What stands there for people is written in their own language.
  return /[^\x20-\x7e]/.test(failure.message) ? failure.message : '票券准备失败，请稍后重试'
}
