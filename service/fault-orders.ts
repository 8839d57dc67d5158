import * as v from 'valibot'

const where = {
  /** A path. A star at its end stands for all that follows, any other one for an id. */
  path: v.pipe(v.string(), v.startsWith('/')),
  method: v.optional(v.string()),
  /** How often it strikes; until it is cleared when nothing is said. */
  times: v.optional(v.pipe(v.number(), v.integer(), v.minValue(1))),
}

export const faultSchema = v.variant('does', [
  v.strictObject({
    ...where,
    does: v.literal('refuse'),
    status: v.number(),
    code: v.optional(v.string()),
    /** The same method, path and body get the same answer ever after, also when no order stands any more. */
    isFinal: v.optional(v.boolean()),
  }),
  v.strictObject({ ...where, does: v.literal('hang') }),
  v.strictObject({ ...where, does: v.literal('answer-late'), delayMs: v.number() }),
  /** The answer trickles in. */
  v.strictObject({ ...where, does: v.literal('slow'), bytesPerSecond: v.pipe(v.number(), v.minValue(1)) }),
  /** Signed addresses that were given out before this order end now, before their time; later ones work. */
  v.strictObject({ ...where, does: v.literal('expire') }),
  /** The connection breaks before the request has taken effect. */
  v.strictObject({ ...where, does: v.literal('drop-request') }),
  /** The request takes effect, but its answer is lost. */
  v.strictObject({ ...where, does: v.literal('drop-answer') }),
  /** The connection breaks while the server is at work: the request takes effect half a second later. */
  v.strictObject({ ...where, does: v.literal('drop-early') }),
  /** The request has taken effect before, and the server is still at it: a write hears this code, a look these fields. */
  v.strictObject({
    ...where,
    does: v.literal('still-at-it'),
    code: v.optional(v.string(), 'idempotency_key_in_use'),
    fields: v.optional(v.record(v.string(), v.unknown()), {}),
  }),
])

export const moodOrderSchema = v.variant('mood', [
  /** As a back end far away: what happens follows from the seed. */
  v.strictObject({ mood: v.literal('real-life'), seed: v.optional(v.number(), 1) }),
  /** Every read is answered as things stood 0.8 s ago. */
  v.strictObject({ mood: v.literal('lagging') }),
  v.strictObject({ mood: v.literal('best') }),
])

export type FaultOrder = v.InferInput<typeof faultSchema>
export type Fault = v.InferOutput<typeof faultSchema> & { id: string; orderedAtMs: number }

export type FinalRefusal = Pick<Extract<Fault, { does: 'refuse' }>, 'status' | 'code'>

/** How the back end behaves: at its best, or as people meet one on their way to work. */
export interface Mood {
  seed: number
  /** How often each call has come. */
  calls: Map<string, number>
}
