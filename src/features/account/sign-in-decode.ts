import * as v from 'valibot'
import { decode, filledTrimmed, lenient, nonEmpty, textIfGiven, wholeNumber } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'

export const authReplySchema = v.object({
  session: v.object({
    accessToken: nonEmpty,
    refreshToken: textIfGiven,
    accessExpiresAt: textIfGiven,
    refreshExpiresAt: textIfGiven,
  }),
  subject: v.optional(
    v.object({
      userId: lenient(nonEmpty),
      isCreator: lenient(v.boolean()),
      defaultNickname: textIfGiven,
      defaultAvatarUrl: lenient(v.nullable(v.string())),
    }),
  ),
  /** A reward waits for a person who has just registered. */
  registrationWelcomePending: lenient(v.boolean()),
})

export type AuthReply = v.InferOutput<typeof authReplySchema>

const wholeSeconds = v.pipe(v.union([v.number(), v.string()]), v.transform(Number), v.safeInteger(), v.minValue(1))

export const smsChallengeSchema = v.object({
  challengeId: filledTrimmed,
  /** "unknown" when the provider has not confirmed that the message went out. */
  deliveryState: v.fallback(v.picklist(['submitted', 'unknown']), 'submitted'),
  cooldownSeconds: wholeSeconds,
  expiresAt: nonEmpty,
})

export type SmsChallengeIssue = v.InferOutput<typeof smsChallengeSchema>

/** The reply for a change of password may name the wait in another way. */
export function decodeCurrentChallenge(reply: unknown): SmsChallengeIssue {
  const challenge = isObjectRecord(reply) ? reply : {}
  const waitSeconds = challenge.retryAfterSeconds ?? challenge.cooldownSeconds
  return decode(smsChallengeSchema, { ...challenge, cooldownSeconds: waitSeconds, deliveryState: 'submitted' })
}

export const passwordResetReceiptSchema = v.object({
  reset: v.literal(true),
  userId: v.pipe(v.string(), v.regex(/^\S(.*\S)?$/s)),
  sessionsRevoked: wholeNumber,
})

export type PasswordResetReceipt = v.InferOutput<typeof passwordResetReceiptSchema>
