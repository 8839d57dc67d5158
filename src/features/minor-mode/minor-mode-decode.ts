import * as v from 'valibot'

/** Fields that the app doesn't know are kept. */
export const minorModeReplySchema = v.looseObject({
  enabled: v.boolean(),
  /** A larger value means a new viewing round. */
  roundStartedAtMs: v.number(),
  remainingMs: v.number(),
  serverTimeMs: v.number(),
})

export type MinorModeReply = v.InferOutput<typeof minorModeReplySchema>

export interface MinorModeStatus extends MinorModeReply {
  /** What is left of the round once the viewing that hasn't been reported yet is taken off. */
  playableMs: number
}

/** A stretch of viewing in server time. */
export interface MinorViewingSpan {
  from: number
  to: number
}
