/*
 * Runs the steps from phone number to confirmed participation and keeps the machine, the
 * idempotency keys and the receipts in line with each other. `request` stores the invitation and
 * asks for a code, `verify` trades the code for a proof and goes straight on to `participate`,
 * which writes the receipt. `runStep` lets only the latest step report its result; an older one
 * ends as stale. `resume` can stand in for `request`, and `cancel` resets all the shared state.
 */
import type { LatestRequestRunner } from '@/lib/latest-request'
import { applyParticipantFailure, isProofFailure, type OtpChallengeMachine } from './otp-challenge-machine'
import {
  participantFailure,
  type OtpRequest,
  type OtpVerification,
  type ParticipantFailure,
  type ParticipantResult,
  type Participation,
} from './participant-client'
import type { ParticipantIdCache } from './participant-ids'
import type { OtpChallenge, ParticipantProof, ParticipationReceipt } from './participant-records'
import type { ParticipationReceipts } from './participation-receipts'
import { noteSentCode, type SentCode } from './sent-code'

interface ParticipationRunnerOptions {
  machine: OtpChallengeMachine
  runner: LatestRequestRunner
  ids: ParticipantIdCache
  receipts: ParticipationReceipts
  requestParticipantOtp(request: OtpRequest): Promise<ParticipantResult<OtpChallenge>>
  verifyParticipantOtp(request: OtpVerification): Promise<ParticipantResult<ParticipantProof>>
  participate(request: Participation): Promise<ParticipantResult<ParticipationReceipt>>
}

type Invitation = Omit<OtpRequest, 'signal'> & { reminderChannel: string }

/**
 * Neither this nor `STALE` goes through `fail`, so a refused press or a late answer leaves the
 * machine as the running step has set it.
 */
const BUSY = participantFailure('busy', 'participant_request_in_flight')
const STALE = participantFailure('stale', 'participant_request_stale')

/** Leads from a phone number over its code to a participation that counts once. */
export function createParticipationRunner(options: ParticipationRunnerOptions) {
  const { machine, runner, ids, receipts } = options
  let context: Invitation | null = null
  let isBusy = false

  function fail(failure: ParticipantFailure): ParticipantFailure {
    applyParticipantFailure(machine, failure)
    return failure
  }

  /** Null when a later step has taken its place. */
  async function runStep<T>(step: (signal: AbortSignal) => Promise<ParticipantResult<T>>) {
    isBusy = true
    const { current, value } = await runner.run(step)
    // `isBusy` is left alone here: it now belongs to the later step, or `cancel` has already reset
    // it.
    if (!current) return null
    isBusy = false
    return value
  }

  async function request(invitation: Invitation): Promise<ParticipantResult<OtpChallenge>> {
    if (isBusy) return BUSY
    // Stored before the request goes out, since `verify` and `participate` take premiere, token,
    // phone and channel from here.
    context = invitation
    machine.beginRequest('participate')
    const { premiereId, signatureToken, phoneE164 } = invitation
    const result = await runStep((signal) =>
      options.requestParticipantOtp({ premiereId, signatureToken, phoneE164, signal }),
    )
    if (!result) return STALE
    if (!result.ok) return fail(result)
    // Gets the same two values, challenge and phone number, that `resume` needs to go on.
    noteSentCode(result.data, phoneE164)
    machine.acceptChallenge(result.data)
    return result
  }

  async function verify(code: string): Promise<ParticipantResult<ParticipationReceipt>> {
    if (isBusy) return BUSY
    // The code was right, only what came after it got lost.
    if (machine.state().phase === 'ready') return participate()
    const challengeId = machine.challengeId()
    // A challenge alone is not enough: without the invitation there would be no premiere to verify
    // against and no token to participate with.
    if (!context || !challengeId) return fail(participantFailure('invalid', 'challenge_required'))
    const { premiereId } = context
    machine.beginVerify()
    const result = await runStep((signal) =>
      options.verifyParticipantOtp({ premiereId, challengeId, code, scope: 'participate', signal }),
    )
    if (!result) return STALE
    if (!result.ok) return fail(result)
    // Must come before `participate`, which takes the proof from the machine and not as an
    // argument.
    machine.acceptProof(result.data)
    return participate()
  }

  // Does not look at `isBusy` itself. `retry` adds that check, while `restart` is this function as
  // it is and so may overtake a running step.
  async function participate(): Promise<ParticipantResult<ParticipationReceipt>> {
    if (!context) return fail(participantFailure('invalid', 'participant_context_required'))
    const proof = machine.takeProof('participate')
    if (!proof) return fail(participantFailure('proof_required', 'participant_proof_required'))
    const { premiereId, signatureToken, phoneE164, reminderChannel } = context
    const { participantProof, participantId: expectedParticipantId } = proof
    // Begun before the request, so that an earlier receipt is gone and an attempt overtaken by a
    // newer one cannot write its own.
    const generation = receipts.begin()
    // Friends share phones: a key belongs to the person who was proven.
    const idempotencyKey = ids.get('participation', premiereId, expectedParticipantId)
    const result = await runStep((signal) =>
      options.participate({
        premiereId,
        signatureToken,
        participantProof,
        reminderChannel,
        idempotencyKey,
        expectedParticipantId,
        signal,
      }),
    )
    if (!result) {
      // Clears only what this attempt wrote; the receipt of a newer attempt stays.
      receipts.clearGeneration(generation)
      return STALE
    }
    if (!result.ok) {
      // Other failures, such as a lost answer, keep the key. The next try then repeats it, and the
      // server can recognise the same wish.
      if (isProofFailure(result) || result.kind === 'decode') ids.clearAll()
      return fail(result)
    }
    // The wish has come true, so a later participation of this person gets a new key.
    ids.clear('participation', premiereId, expectedParticipantId)
    const { ticketId } = result.data
    // `write` refuses when the generation is out of date or the receipt does not fit its key or
    // schema. The caller then gets a failure although the server answered with success.
    if (receipts.write({ premiereId, ticketId }, result.data, phoneE164, generation)) return result
    return fail(participantFailure('decode', 'participation_receipt_rejected'))
  }

  function cancel(): void {
    runner.abort()
    machine.clear()
    ids.clearAll()
    receipts.clear()
    context = null
    isBusy = false
  }

  return {
    state: machine.state,
    request,
    /** After the page was loaded anew. */
    resume({ challenge, phoneE164 }: SentCode, invitation: Omit<Invitation, 'phoneE164'>): void {
      // Nothing is sent here. Restoring the invitation together with the challenge gives `verify`
      // both things it asks for.
      context = { ...invitation, phoneE164 }
      machine.acceptChallenge(challenge)
    },
    verify,
    retry: async (): Promise<ParticipantResult<ParticipationReceipt>> => (isBusy ? BUSY : participate()),
    /** Also while something runs. */
    restart: participate,
    cancel,
    clear: cancel,
  }
}

/** Tells late answers of a sheet that was closed, or of a flow that was begun anew. */
export function createFlowGuard() {
  // A token counts only while this number and the flow object are both unchanged. Captured at 0,
  // it is refused after one `cancel` has raised the number to 1, even for the same flow.
  let generation = 0
  return {
    capture: (flow: object) => ({ generation, flow }),
    isActive: (token: { generation: number; flow: object }, flow: object): boolean =>
      token.generation === generation && token.flow === flow,
    cancel: (): void => void (generation += 1),
  }
}
