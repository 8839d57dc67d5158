import * as v from 'valibot'
import { filled } from '@/lib/decode'

/** A short sample of an author's voice, in which their words are spoken at the premiere. */
export const LONGEST_TAKE_MS = 30_000

const TYPES = { mp3: 'audio/mpeg', m4a: 'audio/mp4', wav: 'audio/wav' } as const

const positive = v.pipe(v.number(), v.finite(), v.gtValue(0))

export const ceremonyRecordingSchema = v.pipe(
  v.object({
    /** Its name everywhere: a file is never written twice. */
    savedFilePath: filled,
    durationMs: v.pipe(positive, v.maxValue(LONGEST_TAKE_MS)),
    sizeBytes: positive,
    fileExtension: v.picklist(['mp3', 'm4a', 'wav']),
    mimeType: v.picklist(Object.values(TYPES)),
  }),
  v.check(({ fileExtension, mimeType }) => TYPES[fileExtension] === mimeType),
)

/** One take, kept in a file of its own that belongs to one account. */
export type CeremonyRecording = Readonly<v.InferOutput<typeof ceremonyRecordingSchema>>

export const isValidCeremonyRecording = (value: unknown): value is CeremonyRecording =>
  v.is(ceremonyRecordingSchema, value)

const FACTS = ['savedFilePath', 'sizeBytes', 'durationMs', 'mimeType', 'fileExtension'] as const
/** Whether its file is still what it was. */
export const isSameTake = (one: CeremonyRecording, other: CeremonyRecording): boolean =>
  FACTS.every((fact) => one[fact] === other[fact])
