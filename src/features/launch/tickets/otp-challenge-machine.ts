/*
 * Tracks the proof of a phone number from the request for a code to a proof that can be used, and
 * reports every change through `onChange`. The usual path is `beginRequest`, `acceptChallenge`,
 * `beginVerify`, `acceptProof` and then `takeProof`. The challenge and the proof are kept beside
 * the visible phase, so a step can be repeated after a lost answer. `applyParticipantFailure`
 * turns a failed call into the fitting move of the machine.
 */
import { isOutcomeUnknown } from '@/api/api-client-error'
import { chineseTextOr } from '@/lib/chinese-text'
import type { ParticipantFailure } from './participant-client'
import type { OtpChallenge, ParticipantProof, ProofScope } from './participant-records'
import { forgetSentCode } from './sent-code'

export type OtpPhase = 'idle' | 'requesting' | 'awaitingCode' | 'verifying' | 'ready' | 'cooldown' | 'expired' | 'error'

export interface OtpState {
  readonly phase: OtpPhase
  readonly scope: ProofScope | null
  readonly expiresAt: string | null
  /** A reason as a code, for which the sheet has the words, or the server's own words. */
  readonly message: string | null
}

export type OtpChallengeMachine = ReturnType<typeof createOtpChallengeMachine>

const IDLE: OtpState = { phase: 'idle', scope: null, expiresAt: null, message: null }

/** How far somebody is with the code that proves their phone number. Only the server says that a proof has expired. */
export function createOtpChallengeMachine(premiereId: string, onChange: (state: OtpState) => void = () => undefined) {
  let state = IDLE
  let challenge: OtpChallenge | null = null
  // Held only together with a challenge: accepting a proof needs the challenge's scope, and `drop`
  // clears both.
  let proof: ParticipantProof | null = null

  function enter(phase: OtpPhase, changes: Partial<OtpState> = {}): void {
    // The state is built anew each time, so a message lasts for one phase only. Scope and expiry
    // come from the held challenge unless the caller overrides them.
    state = {
      phase,
      scope: challenge?.scope ?? null,
      expiresAt: challenge?.expiresAt ?? null,
      message: null,
      ...changes,
    }
    onChange(state)
  }

  function drop(): void {
    // Must come before the challenge is cleared, since the check depends on it.
    if (challenge) forgetSentCode()
    challenge = proof = null
  }

  function expire(message = 'participant_proof_expired'): void {
    drop()
    enter('expired', { message })
  }

  return {
    state: () => state,
    challengeId: () => challenge?.challengeId ?? null,
    beginRequest(scope: ProofScope): void {
      drop()
      // No challenge is held at this point, so the scope has to be given here.
      enter('requesting', { scope })
    },
    acceptChallenge(given: OtpChallenge): void {
      if (given.premiereId !== premiereId) return expire('challenge_target_mismatch')
      challenge = given
      enter('awaitingCode')
    },
    beginVerify(): void {
      if (challenge) enter('verifying')
      else expire('challenge_required')
    },
    /** After a lost answer the same step is taken again, with what is held. */
    stepBack(message: string): void {
      // The proof is asked for first, because the challenge stays held beside it; the other order
      // would send somebody back to the code they have already proven.
      if (proof) enter('ready', { expiresAt: proof.expiresAt, message })
      else if (challenge) enter('awaitingCode', { message })
      else enter('error', { message })
    },
    acceptProof(given: ParticipantProof): void {
      // Without a challenge the scope is undefined and can't match, so a proof that nobody asked
      // for ends in expiry.
      const isOurs = given.premiereId === premiereId && given.scope === challenge?.scope
      if (!isOurs) return expire('proof_target_mismatch')
      forgetSentCode()
      proof = given
      enter('ready', { expiresAt: given.expiresAt })
    },
    // Neither this nor `fail` drops what is held: a proof can still be taken afterwards, whatever
    // the phase says.
    cooldown: (message = 'otp_cooldown_active') => enter('cooldown', { message }),
    fail: (message: string) => enter('error', { message }),
    expire,
    takeProof(scope: ProofScope): ParticipantProof | null {
      if (proof?.scope === scope) return proof
      // Asking for another scope costs the held proof too: with a proof for one scope, a request
      // for a second drops both challenge and proof, and a new code is needed.
      expire()
      return null
    },
    clear(): void {
      drop()
      enter('idle')
    },
  }
}

const PROOF_FAILURES = [
  'participant_proof_invalid',
  'participant_proof_expired',
  'participant_proof_target_mismatch',
  'participant_proof_required',
  'proof_invalid',
  'proof_expired',
  'proof_target_mismatch',
]

/** Nothing but another code helps. */
export const isProofFailure = ({ kind, status }: ParticipantFailure): boolean =>
  status === 401 || status === 403 || PROOF_FAILURES.includes(kind)

const isTooSoon = ({ kind, status }: ParticipantFailure): boolean =>
  status === 423 || status === 429 || ['otp_locked', 'cooldown_active', 'rate_limited'].includes(kind)

/** Without an answer nobody knows whether it has worked: the same can be sent again. */
export const isUnanswered = (failure: ParticipantFailure): boolean =>
  failure.status === undefined
    ? ['timeout', 'network_error', 'network', 'aborted'].includes(failure.kind)
    : isOutcomeUnknown(failure)

export function applyParticipantFailure(machine: OtpChallengeMachine, failure: ParticipantFailure): void {
  const { kind, status } = failure
  // The order decides where failures overlap: a 403 of the kind `rate_limited` expires the proof
  // instead of starting a cooldown. A 503 blames the code provider only while no challenge is
  // held; later it is judged like other failures. A timeout without a status steps back and keeps
  // everything.
  if (isProofFailure(failure)) machine.expire(kind)
  else if (isTooSoon(failure)) machine.cooldown(kind)
  else if (status === 503 && !machine.challengeId()) machine.fail('otp_provider_unavailable')
  else if (isUnanswered(failure)) machine.stepBack('网络异常，请稍后重试')
  else machine.fail(chineseTextOr(failure.message, kind))
}
