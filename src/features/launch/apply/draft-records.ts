import * as v from 'valibot'
import { decode, decodeOrNull, instant, lenient, readableEntries, textIfGiven, wholeNumber } from '@/lib/decode'
import { parseJson } from '@/lib/parse-json'
import { ceremonyRecordingSchema, isValidCeremonyRecording, type CeremonyRecording } from './ceremony-recording'
import type { CeremonyDraft } from './draft-rules'

const trimmed = (message: string) => v.pipe(v.string(message), v.trim(), v.nonEmpty(message))
const textOrNull = v.pipe(
  v.nullable(v.string()),
  v.transform((text) => text || null),
)

/** Of several broken rules the first one is told. */
function draftSchemaOf(accountId: string) {
  const WRONG_OWNER = 'ceremony_draft_account_or_drama_invalid'
  return v.object({
    accountId: v.pipe(v.string(WRONG_OWNER), v.trim(), v.value(accountId, WRONG_OWNER)),
    dramaId: trimmed(WRONG_OWNER),
    schemaVersion: v.literal(1, 'ceremony_draft_schema_invalid'),
    idempotencyKey: trimmed('ceremony_draft_idempotency_key_missing'),
    recording: v.nullable(v.custom<CeremonyRecording>(isValidCeremonyRecording, 'ceremony_draft_recording_invalid')),
    submissionPhase: v.picklist(['editing', 'uploading', 'applying', 'unknown'], 'ceremony_draft_phase_invalid'),
    creatorWords: v.string(),
    curtainThanks: v.string(),
    selectedSlotId: textOrNull,
    uploadSessionId: textOrNull,
    sampleAssetId: textOrNull,
    voiceMode: lenient(v.picklist(['standard', 'custom'])),
    voiceConsentAt: lenient(instant),
    price: lenient(v.object({ policyVersion: wholeNumber, maximumPoints: wholeNumber })),
    firstSentAt: lenient(instant),
    isUnsent: lenient(v.boolean()),
    updatedAt: instant,
  })
}

/** Throws the first reason why this can't be kept for the account. */
export function normalizeCeremonyDraft(draft: CeremonyDraft, accountId: string): CeremonyDraft {
  const updatedAt = v.is(instant, draft.updatedAt) ? draft.updatedAt : new Date().toISOString()
  return decode(draftSchemaOf(accountId), { ...draft, updatedAt })
}

/** Other people's drafts, and what can't be read, are no drafts. */
export const readCeremonyDraft = (stored: unknown, accountId: string): CeremonyDraft | null =>
  decodeOrNull(draftSchemaOf(accountId), unpack(stored))

const sampleSchema = v.object({
  schemaVersion: v.literal(1),
  accountId: v.pipe(v.string(), v.trim()),
  dramaId: trimmed(''),
  sampleAssetId: v.pipe(
    v.nullish(v.string(), null),
    v.transform((text) => text?.trim() || null),
  ),
  recording: ceremonyRecordingSchema,
  submittedAt: instant,
})
/** A take that the server speaks an author's words by. */
export type SubmittedCeremonySample = Readonly<v.InferOutput<typeof sampleSchema>>

const samplesSchema = readableEntries(sampleSchema)
const submittedSchema = v.union([
  samplesSchema,
  v.pipe(
    v.object({ samples: samplesSchema }),
    v.transform(({ samples }) => samples),
  ),
])

export const readSubmittedSamples = (stored: unknown, accountId: string): SubmittedCeremonySample[] =>
  (decodeOrNull(submittedSchema, unpack(stored)) ?? []).filter((sample) => sample.accountId === accountId)

const retiredSchema = v.object({
  dramaId: v.string(),
  recording: ceremonyRecordingSchema,
  /** Its upload, which has to be ended too. */
  uploadSessionId: textIfGiven,
})
/** A file that goes as soon as nothing names it. */
export type RetiredCeremonyRecording = Readonly<v.InferOutput<typeof retiredSchema>>

export const readRetiredRecording = (stored: unknown): RetiredCeremonyRecording | null =>
  decodeOrNull(retiredSchema, unpack(stored))

/** Some phones give back the text that they have stored. */
const unpack = (stored: unknown): unknown => (typeof stored === 'string' ? parseJson(stored) : stored)
