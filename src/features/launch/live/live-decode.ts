/*
 * Turns a server answer about a running premiere into a checked snapshot, and a stage speech
 * fetched on its own into checked audio. `decodeLiveSnapshot` first sorts out parts by role and
 * stage flag and then lets the schema judge the rest. Faults in the main fields throw with the
 * path of the field, while fields read leniently fall back and leave the snapshot usable.
 */
import * as v from 'valibot'
import { flagOrFalse, lenient, lenientOrNull } from '@/lib/decode'
import {
  decodeAt,
  filledField,
  openRecord,
  strictInstantField,
  textOrNullField,
  wholeNumberField,
} from '@/lib/decode-at'
import { isObjectRecord } from '@/lib/object-record'
import { PREMIERE_STATES } from '../wire-rules'
import { currentItemSchema } from './program-decode'

/**
 * Messages that start with a space are completed with the field's path, as in
 * 'stage.audioDurationSeconds is invalid'.
 */
const stageAudioFields = {
  audioDurationSeconds: v.pipe(v.number(' is invalid'), v.finite(' is invalid'), v.minValue(0, ' is invalid')),
  text: textOrNullField,
  audioUrl: textOrNullField,
}
export const stageAudioSchema = openRecord(stageAudioFields)
export type StageAudio = Readonly<v.InferOutput<typeof stageAudioSchema>>

/** A speech that is fetched again is of no use without its sound. */
export function decodeStageAudio(value: unknown): StageAudio & { audioUrl: string } {
  if (!isObjectRecord(value)) throw new Error('stage audio must be an object')
  // The address is taken out and put back after the check, so the result's type promises a string
  // instead of text or null.
  const { audioUrl, ...stage } = decodeAt('stage', stageAudioSchema, value)
  if (!audioUrl) throw new Error('stage.audioUrl is unavailable')
  return { ...stage, audioUrl }
}

const stageSchema = openRecord({
  ...stageAudioFields,
  audioExpiresAt: v.nullish(strictInstantField, null),
  /** With it the sound can be asked for again. */
  resumeToken: textOrNullField,
  resumeExpiresAt: v.nullish(strictInstantField, null),
})
export type LiveStage = Readonly<v.InferOutput<typeof stageSchema>>

const screeningSchema = openRecord({
  title: textOrNullField,
  movedCount: wholeNumberField(0),
  hasMoved: flagOrFalse,
  canMove: flagOrFalse,
})
export type ScreeningSummary = Readonly<v.InferOutput<typeof screeningSchema>>

/**
 * The aggregate is read as a whole: one negative count drops all of it, not just that number.
 */
const count = wholeNumberField(0)
const creatorAggregateSchema = openRecord({
  checkInCount: count,
  checkedInSeats: openRecord({ guest: count, family: count, audience: count, other: count }),
  flowerCount: count,
  applauseCount: count,
  movedCount: count,
  danmakuCount: count,
})
export type CreatorAggregate = Readonly<v.InferOutput<typeof creatorAggregateSchema>>

/**
 * Null is allowed for either field, but a missing key is not; one bad field turns the whole copy
 * into null.
 */
const openingCopySchema = v.object({
  creatorDisplayName: v.nullable(v.string()),
  creatorWords: v.nullable(v.string()),
})
export type OpeningCopy = Readonly<v.InferOutput<typeof openingCopySchema>>

const permissionsSchema = openRecord({
  role: v.picklist(['guest', 'viewer', 'creator', 'admin'], 'live snapshot role is invalid'),
  canReadProgram: v.boolean(' is invalid'),
})
export type LivePermissions = Readonly<v.InferOutput<typeof permissionsSchema>>

/** How a premiere stands at one moment of the server's clock. */
export const liveSnapshotSchema = openRecord({
  state: v.picklist(PREMIERE_STATES, 'live snapshot state is invalid'),
  permissions: permissionsSchema,
  premiereId: filledField,
  /** Can only be compared for being the same, like the two below. */
  snapshotRevision: filledField,
  programRevision: wholeNumberField(0),
  projectionVersion: filledField,
  serverNow: strictInstantField,
  effectiveStartAt: strictInstantField,
  effectiveEndAt: strictInstantField,
  currentItem: v.nullish(currentItemSchema, null),
  openingCopy: lenientOrNull(openingCopySchema),
  creatorAvatarUrl: lenient(v.pipe(v.string(), v.trim(), v.regex(/^https?:\/\//i))),
  creatorAggregate: lenient(creatorAggregateSchema),
  screening: v.optional(screeningSchema),
  stagePresentation: lenient(v.literal(true)),
  stage: v.optional(stageSchema),
  cursorScope: filledField,
})
export type PremiereLiveSnapshot = Readonly<v.InferOutput<typeof liveSnapshotSchema>>

export function decodeLiveSnapshot(value: unknown): PremiereLiveSnapshot {
  if (!isObjectRecord(value)) throw new Error('live snapshot must be an object')
  // The role is read below before the schema runs, so the permissions must already be known to be
  // an object.
  if (!isObjectRecord(value.permissions)) throw new Error('permissions must be an object')
  const { stage, screening, creatorAggregate, ...rest } = value
  // A stage counts only beside a flag that is exactly true; otherwise even a malformed one is
  // ignored. A null screening is left out because the optional schema accepts undefined but not
  // null. The aggregate is passed on for the creator alone, so an admin gets none either.
  return decodeAt('', liveSnapshotSchema, {
    ...rest,
    ...(rest.stagePresentation === true && stage ? { stage } : {}),
    ...(screening ? { screening } : {}),
    ...(value.permissions.role === 'creator' ? { creatorAggregate } : {}),
  })
}
