import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'
import { ageMs, serverNowMs } from '@/platform/clock'
import { steadyWindowStorage } from '@/platform/steady-storage'
import { otpChallengeSchema, type OtpChallenge, type ProofScope } from './participant-records'

const NOTE = 'launch.sentParticipantCode'
const sentCodeSchema = v.object({
  challenge: otpChallengeSchema,
  phoneE164: v.string(),
  /** By the phone's clock: a page that is loaded anew may not know the server's time yet. */
  sentAtMs: v.number(),
  lifeMs: v.number(),
})
export type SentCode = Readonly<v.InferOutput<typeof sentCodeSchema>>

/**
 * The code that a guest waits for or has in hand, while it can serve. A phone's browser loads the page again that was left for the
 * message, so the note outlives the page.
 */
export function readSentCode(premiereId: string, scope: ProofScope): SentCode | null {
  const sent = decodeOrNull(sentCodeSchema, steadyWindowStorage.get(NOTE))
  const isAsked = sent?.challenge.premiereId === premiereId && sent.challenge.scope === scope
  return isAsked && ageMs(sent.sentAtMs) < sent.lifeMs ? sent : null
}

export function noteSentCode(challenge: OtpChallenge, phoneE164: string): void {
  const lifeMs = Date.parse(challenge.expiresAt) - serverNowMs()
  steadyWindowStorage.set(NOTE, { challenge, phoneE164, sentAtMs: Date.now(), lifeMs })
}

export const forgetSentCode = (): void => steadyWindowStorage.remove(NOTE)
