/*
 * Decodes evenings that can be applied for and the progress of a booked premiere. Both schemas
 * first check the server's fields and then reshape them, and both decoders give null when a
 * required field is wrong. Fields that a page can do without fall back to a default instead.
 */
import * as v from 'valibot'
import { formatPremiereTime } from '@/lib/date-time'
import {
  decodeOrNull,
  filled,
  lenient,
  lenientOrNull,
  numberOrZero,
  textIfGiven,
  textOrEmpty,
  wholeNumber,
} from '@/lib/decode'
import { normalizePremiereState } from '../wire-rules'

const isPremiereTime = (text: string): boolean => formatPremiereTime(text) !== null

/**
 * A slot must be marked eligible and have a blocked reason that is present and null; leaving the
 * reason out refuses the slot. An unreadable deadline is merely dropped, and its key with it.
 * `startsAt` has passed the time check before the transform, so the empty `label` is there for the
 * type's sake.
 */
const slotOfferSchema = v.pipe(
  v.object({
    slotId: filled,
    applicationEligible: v.literal(true),
    applicationBlockedReason: v.null(),
    startsAt: v.pipe(v.string(), v.check(isPremiereTime)),
    deadlineAt: lenient(v.pipe(v.string(), v.check(isPremiereTime))),
    deadlineHours: lenient(v.number()),
    capacity: numberOrZero,
    reservedCount: numberOrZero,
  }),
  v.transform(({ slotId, startsAt, deadlineAt, deadlineHours, capacity, reservedCount }) => ({
    slotId,
    startsAt,
    capacity,
    reservedCount,
    ...(deadlineAt !== undefined && { deadlineAt }),
    ...(deadlineHours !== undefined && { deadlineHours }),
    label: formatPremiereTime(startsAt) ?? '',
  })),
)
/** An evening that a drama may apply for. */
export type PremiereSlotOffer = Readonly<v.InferOutput<typeof slotOfferSchema>>
export const decodePremiereSlotOffer = (value: unknown): PremiereSlotOffer | null =>
  decodeOrNull(slotOfferSchema, value)

/**
 * The threshold may stand in either of two places, and the direct one wins. The check demands at
 * least one of them, so the final 0 is never reached. Without a `slotLabel` the `slotId` is shown,
 * and nothing but a real true counts as `locked`. A `reservationCount` may be missing, which gives
 * null, but a wrong one refuses the snapshot.
 */
const lockSnapshotSchema = v.pipe(
  v.object({
    premiereId: v.string(),
    state: v.optional(v.unknown()),
    assistCount: numberOrZero,
    threshold: lenient(v.number()),
    ruleSnapshot: lenient(v.object({ assistThreshold: v.number() })),
    revision: numberOrZero,
    slotLabel: textIfGiven,
    slotId: textOrEmpty,
    dramaTitle: textOrEmpty,
    deadlineAt: textOrEmpty,
    locked: v.optional(v.unknown()),
    cancelReason: lenientOrNull(v.string()),
    reservationCount: v.optional(wholeNumber),
  }),
  v.check(({ threshold, ruleSnapshot }) => threshold !== undefined || ruleSnapshot !== undefined),
  v.transform(({ ruleSnapshot, slotId, ...premiere }) => ({
    ...premiere,
    state: normalizePremiereState(premiere.state),
    threshold: premiere.threshold ?? ruleSnapshot?.assistThreshold ?? 0,
    slotLabel: premiere.slotLabel ?? slotId,
    locked: premiere.locked === true,
    reservationCount: premiere.reservationCount ?? null,
  })),
)
/** How far a premiere is with gathering its supporters. */
export type PremiereLockSnapshot = Readonly<v.InferOutput<typeof lockSnapshotSchema>>
export const decodePremiereLockSnapshot = (value: unknown): PremiereLockSnapshot | null =>
  decodeOrNull(lockSnapshotSchema, value)
