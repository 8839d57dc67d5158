/*
 * Remembers a sent code's challenge together with its phone number until the challenge expires.
 * One note serves all premieres and scopes, so a reader names both and gets null unless the note
 * was written for exactly that pair.
 */
import * as v from 'valibot'
import { createCodeNote } from '@/features/account/code-note'
import { otpChallengeSchema, type OtpChallenge, type ProofScope } from './participant-records'

const sentCodeSchema = v.object({ challenge: otpChallengeSchema, phoneE164: v.string() })
export type SentCode = Readonly<v.InferOutput<typeof sentCodeSchema>>

const note = createCodeNote('launch.sentParticipantCode', sentCodeSchema)

/** The code that a guest waits for or has in hand, while it can serve. */
export function readSentCode(premiereId: string, scope: ProofScope): SentCode | null {
  const sent = note.read()
  return sent?.challenge.premiereId === premiereId && sent.challenge.scope === scope ? sent : null
}

export const noteSentCode = (challenge: OtpChallenge, phoneE164: string): void =>
  note.write({ challenge, phoneE164 }, challenge.expiresAt)

export const forgetSentCode = note.forget
