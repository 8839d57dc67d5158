/*
 * Describes which server answers about a story are accepted, and what they become. Ids and titles
 * must be there, while most display values fall back to a default rather than spoil the whole
 * answer. The exported types are inferred from the schemas' output, so they show the values after
 * defaults and transforms.
 */
import * as v from 'valibot'
import {
  filledTrimmed,
  flagOrFalse,
  lenientOrNull,
  listOrEmpty,
  nonEmpty,
  textIfGiven,
  textOrEmpty,
} from '@/lib/decode'
import { parseReleasePreset } from '../../publishing/release-presets'

const number = v.pipe(v.number(), v.finite())
const numberOrZero = v.fallback(v.optional(number, 0), 0)

/** From ten thousand on in "w", as readers count them. */
function formatWordCount(words: number): string {
  // 9999 stays '9999', and 123,000 becomes '12.3w'.
  return words >= 10_000 ? `${(words / 10_000).toFixed(1)}w` : String(words)
}

/**
 * Labels from the server win; otherwise they are made from the cleaned numbers. A word count of
 * 9999.9 is floored to 9999 first, and -5 becomes 0. A `stageTotal` of 0 falls back to 6, so with
 * two stages done the label is '2/6'. The stage numbers themselves are dropped.
 */
export const novelProgressSchema = v.pipe(
  v.object({
    novelId: nonEmpty,
    title: nonEmpty,
    chapters: numberOrZero,
    wordCount: v.pipe(
      numberOrZero,
      v.transform((words) => Math.max(0, Math.floor(words))),
    ),
    wordCountLabel: textIfGiven,
    stageDoneLabel: textIfGiven,
    stageDone: numberOrZero,
    stageTotal: v.fallback(v.optional(v.pipe(number, v.gtValue(0)), 6), 6),
    promoReady: flagOrFalse,
    published: flagOrFalse,
    readCountLabel: lenientOrNull(nonEmpty),
    serverVersion: numberOrZero,
  }),
  v.transform(({ stageDone, stageTotal, ...progress }) => ({
    ...progress,
    wordCountLabel: progress.wordCountLabel ?? formatWordCount(progress.wordCount),
    stageDoneLabel: progress.stageDoneLabel ?? `${stageDone}/${stageTotal}`,
  })),
)

/**
 * `release_preset` counts only when `releasePreset` is null or missing, and doesn't reach the
 * result.
 */
export const novelMetaSchema = v.pipe(
  v.object({
    novelId: nonEmpty,
    title: nonEmpty,
    authorName: textOrEmpty,
    tags: listOrEmpty(v.string()),
    coverHint: textOrEmpty,
    serverVersion: numberOrZero,
    published: flagOrFalse,
    visibility: textOrEmpty,
    releasePreset: v.optional(v.unknown()),
    release_preset: v.optional(v.unknown()),
  }),
  v.transform(({ release_preset: older, ...meta }) => ({
    ...meta,
    releasePreset: parseReleasePreset(meta.releasePreset ?? older),
  })),
)

/**
 * A published story without a filled `releaseId` is refused, as is any other state.
 */
export const novelPublicationSchema = v.variant('state', [
  v.object({ state: v.literal('pending') }),
  v.object({ state: v.literal('published'), releaseId: filledTrimmed }),
])

/**
 * Fields not listed here are kept. The version must be 64 lower-case hex digits; the same digits
 * in capitals are refused.
 */
export const generationSourceSchema = v.looseObject({
  /** Changes with the material that suggestions are made of. */
  sourceVersion: v.pipe(v.string(), v.regex(/^[\da-f]{64}$/)),
  /** Of the story's details, against which an editor saves. */
  metadataRevision: v.pipe(v.number(), v.safeInteger()),
})

export type NovelProgress = v.InferOutput<typeof novelProgressSchema>
export type NovelMeta = v.InferOutput<typeof novelMetaSchema>
export type NovelPublication = v.InferOutput<typeof novelPublicationSchema>
export type GenerationSource = v.InferOutput<typeof generationSourceSchema>
