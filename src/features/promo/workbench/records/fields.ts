/*
 * Holds the small valibot schemas from which the workbench records are built, and turns a finished
 * schema into a decoder. A record's schema is composed of these pieces and handed to
 * workbenchDecoder, whose function either returns the parsed output or throws a data error.
 */
import * as v from 'valibot'
import { sha256Digest } from '@/lib/decode'
import { DUB_LANGUAGES } from '../dub-languages'
import { workbenchDataError } from '../workbench-error'

export const WORKBENCH_ID_PATTERN = /^[A-Za-z0-9][A-Za-z0-9_.-]{0,95}$/

/** A number beyond those that are exact. */
const DECIMAL_COUNT = /^[1-9]\d{0,19}$/

/**
 * An empty string passes; the limit counts UTF-16 units, and a NUL character anywhere is refused.
 */
export const text = (limit = 4000) =>
  v.pipe(
    v.string(),
    v.maxLength(limit),
    v.check((value) => !value.includes('\0')),
  )
export const filledUpTo = (limit = 4000) => v.pipe(text(limit), v.regex(/\S/))
export const id = v.pipe(v.string(), v.regex(WORKBENCH_ID_PATTERN))
export const flag = v.boolean()
export const listOf = <Schema extends v.GenericSchema>(entry: Schema, limit: number) =>
  v.pipe(v.array(entry), v.maxLength(limit))

/** May be missing or null, which leaves it out. */
export const optional = <Schema extends v.GenericSchema>(schema: Schema) =>
  v.optional(
    v.pipe(
      v.nullable(schema),
      v.transform((value) => value ?? undefined),
    ),
  )
/** Null when it is missing. */
export const orNull = <Schema extends v.GenericSchema>(schema: Schema) => v.optional(v.nullable(schema), null)
/** Counts only when it says so. */
export const onlyTrue = v.fallback(v.optional(v.literal(true)), undefined)

/**
 * Compares as a Set does, so two objects with equal fields count as different: pass strings such
 * as ids.
 */
export const areUnique = (values: unknown[]): boolean => new Set(values).size === values.length
export const uniqueIds = (limit = 2000) =>
  v.pipe(
    listOf(id, limit),
    v.nonEmpty(),
    v.check((ids) => areUnique(ids)),
  )

export const versionRef = v.object({ ref: id, sha256: sha256Digest })
export const mediaRef = v.object({
  media_version_ref: id,
  sha256: sha256Digest,
  byte_count: v.pipe(v.string(), v.regex(DECIMAL_COUNT)),
  role: optional(id),
})
export const requirementKind = v.picklist(['character_identity', 'character_look', 'prop', 'scene'])
/**
 * An unknown mode is read as undefined and does not make the record fail.
 */
export const creationMode = v.fallback(v.optional(v.picklist(['ai', 'photo'])), undefined)
export const dubLanguage = v.picklist(DUB_LANGUAGES)

export type PromoVersionRef = v.InferOutput<typeof versionRef>
export type PromoMediaRef = v.InferOutput<typeof mediaRef>
export type PromoRequirementKind = v.InferOutput<typeof requirementKind>
export type PromoCreationMode = 'ai' | 'photo'

/**
 * Two missing versions are not the same, so a check against a null handoff fails rather than
 * passes.
 */
export const isSameVersion = (one: PromoVersionRef | null | undefined, other: PromoVersionRef | null | undefined) =>
  Boolean(one && other) && one?.ref === other?.ref && one?.sha256 === other?.sha256

/** A record that breaks any rule is never repaired and never partly used. */
export const workbenchDecoder =
  <Schema extends v.GenericSchema>(schema: Schema) =>
  (value: unknown): v.InferOutput<Schema> => {
    // Stops at the first issue, since the error thrown below does not carry the issues.
    const result = v.safeParse(schema, value, { abortEarly: true })
    if (!result.success) throw workbenchDataError()
    return result.output
  }
