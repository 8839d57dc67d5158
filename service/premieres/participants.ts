/*
 * Lets people show who they are by phone and then take part in a premiere. A request sends a code
 * and leaves a challenge in the world; `verify` turns challenge and code into a proof kept with
 * the evening; `takePart` and the ticket handlers accept that proof in place of a login. The
 * challenge's purpose ties it to one scope and one premiere, and proofs lie in the evening itself,
 * so neither works for another premiere.
 */
import { randomUUID } from 'node:crypto'
import type {
  otpChallengeSchema,
  participantProofSchema,
  participationSchema,
  ProofScope,
} from '@/features/launch/tickets/participant-records'
import { findByPhone, readPhone, readText } from '../auth'
import { sendCode, useCode } from '../challenges'
import { Refusal, success, type Reply } from '../replies'
import type { Call, Routes } from '../router'
import type { World } from '../world'
import { isoTime, requireEvening, type Evening, type Proof } from './evening'
import { takeSeatAt } from './support'
import { claimTicket, guestIdOf } from './tickets'

const P = '/api/v1/premieres/:premiereId'
/**
 * Within this time a repeated request gets the challenge that was already sent.
 */
const SAME_CODE_MS = 60_000
const CODE_MS = 5 * 60_000
const PROOF_MS = 20 * 60_000

/** Credentials must not stay in a browser's cache. */
export const NO_STORE = { 'Cache-Control': 'no-store' }

/** Belongs to its premiere alone, and lets its holder support that one. */
export const signatureOf = ({ premiereId }: Pick<Evening, 'premiereId'>): string => `signature-${premiereId}`

/** Never sends a second SMS for an answer that got lost. */
function sendPremiereCode(call: Call, scope: ProofScope) {
  const evening = requireEvening(call)
  const { world, body } = call
  const phone = readPhone(body)
  // `verify` takes this apart at its colons, so neither scope nor premiere id may contain one.
  const purpose = `premiere:${scope}:${evening.premiereId}`
  // Phone, scope and premiere all have to match. After a code at 12:00:00, a request at 12:00:40
  // gets the same challenge; at 12:01:00 the comparison fails and a new code is sent.
  const known = [...world.challenges.values()].find(
    (one) => one.phone === phone && one.purpose === purpose && one.sentAt + SAME_CODE_MS > Date.now(),
  )
  const { id: challengeId, sentAt } = known ?? sendCode(world, phone, purpose, randomUUID())
  const { premiereId } = evening
  // Counted from when the code was sent, so a repeated request does not make it last longer.
  const answer = { challengeId, premiereId, scope, expiresAt: isoTime(sentAt + CODE_MS) }
  return success<Reply<typeof otpChallengeSchema>>(answer, NO_STORE)
}

function requestParticipantCode(call: Call): Response {
  // Taking part needs an invitation before any SMS is sent; the request for a ticket's code goes
  // without one.
  if (call.body.signatureToken !== signatureOf(requireEvening(call))) throw refuse(403, 'signature_invalid')
  return sendPremiereCode(call, 'participate')
}

/**
 * A phone that belongs to an account stands for that account, so its tickets are the same with a
 * proof as with a login. Others get an id made from the number.
 */
export const participantIdOf = (world: World, phone: string): string =>
  findByPhone(world, phone)?.userId ?? guestIdOf(phone)

/** The same code a second time gives a proof as well: the first one may have got lost. */
function verify(call: Call): Response {
  const evening = requireEvening(call)
  const { world, body } = call
  const id = readText(body, 'challengeId')
  // An unknown challenge leaves a purpose without its parts, which the check below refuses as
  // `challenge_missing`.
  const { phone = '', purpose = '' } = world.challenges.get(id) ?? {}
  const [kind, scope, premiereId] = purpose.split(':')
  if (kind !== 'premiere' || premiereId !== evening.premiereId) throw refuse(400, 'challenge_missing')
  // Comes before the ticket is claimed and the proof is stored, so a refusal thrown here leaves
  // the evening as it was.
  useCode(world, { id, phone, purpose, code: readText(body, 'code'), deviceId: 'phone-proof' })
  const account = findByPhone(world, phone)
  if (account) claimTicket(evening, account)
  // Without an account the name ends in the last four digits: a number ending in 1234 gives
  // 观众1234.
  const proof: Proof = {
    participantId: participantIdOf(world, phone),
    name: account?.name ?? `观众${phone.slice(-4)}`,
    scope: scope === 'ticket' ? 'ticket' : 'participate',
    expiresAtMs: Date.now() + PROOF_MS,
  }
  const participantProof = randomUUID()
  // Each success adds a proof beside the earlier ones, which stay good until their own time is up.
  evening.proofs.set(participantProof, proof)
  return success<Reply<typeof participantProofSchema>>(
    {
      premiereId,
      participantId: proof.participantId,
      scope: proof.scope,
      participantProof,
      expiresAt: isoTime(proof.expiresAtMs),
    },
    NO_STORE,
  )
}

/**
 * Checks that a proof exists and has not run out, but not its scope: a caller for whom the scope
 * matters has to compare it, as `takePart` does.
 */
export function requireProof(evening: Evening, token: unknown): Proof {
  // A token that was not sent becomes the text "null" or "undefined", which is no key here, so it
  // is refused like a wrong one.
  const proof = evening.proofs.get(String(token))
  if (!proof) throw refuse(401, 'participant_proof_invalid')
  if (proof.expiresAtMs < Date.now()) throw refuse(401, 'participant_proof_expired')
  return proof
}

function takePart(call: Call): Response {
  const evening = requireEvening(call)
  const { participantId, scope } = requireProof(evening, call.body.participantProof)
  // A proof obtained for looking at a ticket needed no invitation, so it does not let its holder
  // take part.
  if (scope !== 'participate') throw refuse(403, 'participant_proof_target_mismatch')
  if (call.body.signatureToken !== signatureOf(evening)) throw refuse(403, 'signature_invalid')
  // A second call for the same person is reported as `deduplicated`. Only while the premiere is
  // still gathering people does the answer speak of assisting too.
  const { ticketId, isKnown, ...counts } = takeSeatAt(evening, participantId)
  return success<Reply<typeof participationSchema>>(
    {
      premiereId: evening.premiereId,
      participantId,
      reservationId: `reservation-${ticketId}`,
      ticketId,
      ...counts,
      deduplicated: isKnown,
      actionMode: counts.state === 'booking' ? 'reserve_and_assist' : 'reserve_only',
    },
    NO_STORE,
  )
}

/**
 * The code serves as the message as well.
 */
export const refuse = (status: number, code: string): Refusal => new Refusal(status, code, code, NO_STORE)

/** Refusals, too, say that they must not be kept. */
export const unstored =
  (answer: (call: Call) => Response) =>
  (call: Call): Response => {
    try {
      // Answers have to be synchronous: a promise that fails later would get past this `catch`.
      return answer(call)
    } catch (error) {
      // The refusal is made anew with its own headers first, so `no-store` wins over another
      // `Cache-Control`. Other errors pass through unchanged.
      if (error instanceof Refusal)
        throw new Refusal(error.status, error.code, error.message, { ...error.headers, ...NO_STORE })
      throw error
    }
  }

/** For people without an account: a code by SMS shows who they are. */
export const participantRoutes: Routes = {
  [`POST ${P}/participant-otp/request`]: unstored(requestParticipantCode),
  [`POST ${P}/ticket-proofs/otp/request`]: unstored((call) => sendPremiereCode(call, 'ticket')),
  [`POST ${P}/participant-proofs/otp/verify`]: unstored(verify),
  [`POST ${P}/participations`]: unstored(takePart),
}
