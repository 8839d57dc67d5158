import * as v from 'valibot'

/** Fields that the app doesn't know are kept. */
export const minorModeReplySchema = v.variant('enabled', [
  v.looseObject({
    enabled: v.literal(true),
    /** A larger value means a new viewing round. */
    roundStartedAtMs: v.number(),
    remainingMs: v.number(),
    serverTimeMs: v.number(),
  }),
  // Nothing is measured while the mode is off. A number that is missing then must not keep an adult out.
  v.looseObject({
    enabled: v.literal(false),
    roundStartedAtMs: v.fallback(v.number(), 0),
    remainingMs: v.fallback(v.number(), 0),
    /** Without a time no answer counts as older than another. */
    serverTimeMs: v.fallback(v.number(), NaN),
  }),
])

export type MinorModeReply = v.InferOutput<typeof minorModeReplySchema>

export type MinorModeStatus = MinorModeReply & {
  /** What is left of the round once the viewing that hasn't been reported yet is taken off. */
  playableMs: number
}

/** A stretch of viewing in server time. */
export interface MinorViewingSpan {
  from: number
  to: number
}
