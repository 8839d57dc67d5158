/*
 * Turns the server's answer about a closure into a checked object, or throws. The state, id, end
 * of the wait and revision must be right, while the other fields fall back to null, false or an
 * empty text, so that an odd extra doesn't hide the closure.
 */
import * as v from 'valibot'
import { decode } from '@/lib/decode'
import { openRecord } from '@/lib/decode-at'
import { isObjectRecord } from '@/lib/object-record'

const CLOSURE_STATES = ['requested', 'cooling_off', 'executing', 'completed', 'cancelled', 'blocked'] as const
export type AccountClosureState = (typeof CLOSURE_STATES)[number]

const BROKEN = 'closure_meta_invalid'
const textOrNull = v.pipe(
  v.unknown(),
  v.transform((value) => (typeof value === 'string' ? value : null)),
)
/**
 * Only a real true counts; the text 'true' gives false.
 */
const isTrue = v.pipe(
  v.unknown(),
  v.transform((value) => value === true),
)

/**
 * The revision goes through Number before it is checked: '2' becomes 2, a missing one becomes NaN
 * and is refused, and so are 1.5 and 0.
 */
const closureSchema = v.pipe(
  openRecord(
    {
      state: v.picklist(CLOSURE_STATES, 'closure_state_unknown'),
      closureId: v.pipe(v.string(BROKEN), v.trim(), v.nonEmpty(BROKEN)),
      /** Kept as it was sent. */
      coolingOffEndsAt: v.pipe(
        v.string(BROKEN),
        v.check((text) => !Number.isNaN(Date.parse(text)), BROKEN),
      ),
      /** Some services send it as text. */
      revision: v.pipe(v.unknown(), v.transform(Number), v.safeInteger(BROKEN), v.minValue(1, BROKEN)),
      userId: v.pipe(
        textOrNull,
        v.transform((text) => text?.trim() ?? ''),
      ),
      reason: textOrNull,
      blockedReason: textOrNull,
      commercialCommandsBlocked: isTrue,
      piiAnonymized: isTrue,
      policySnapshot: v.unknown(),
    },
    'closure_wire_missing_root',
  ),
  v.transform(({ policySnapshot, ...closure }) => {
    // Only the version id is lifted out of the snapshot; the rest is dropped.
    const policyVersionId = isObjectRecord(policySnapshot) ? policySnapshot.policyVersionId : undefined
    return { ...closure, policyVersionId: typeof policyVersionId === 'string' ? policyVersionId : '' }
  }),
)

/** Somebody's wish to leave, and how far it has come. */
export type AccountClosure = Readonly<v.InferOutput<typeof closureSchema>>

export const decodeAccountClosure = (value: unknown): AccountClosure => decode(closureSchema, value)
