import * as v from 'valibot'
import { isObjectRecord } from './object-record'

type AnySchema = v.BaseSchema<unknown, unknown, v.BaseIssue<unknown>>

/** Gives the typed value, or throws the message of the first broken rule. */
export function decode<Schema extends AnySchema>(schema: Schema, value: unknown): v.InferOutput<Schema> {
  const result = v.safeParse(schema, value, { abortEarly: true })
  if (!result.success) throw new Error(result.issues[0].message)
  return result.output
}

/** For values that are simply not there when they can't be read. */
export function decodeOrNull<Schema extends AnySchema>(schema: Schema, value: unknown): v.InferOutput<Schema> | null {
  const result = v.safeParse(schema, value)
  return result.success ? result.output : null
}

/** For a field that may be missing. What can't be read is left out and costs nothing else. */
export const lenient = <Schema extends v.GenericSchema>(schema: Schema) => v.fallback(v.optional(schema), undefined)

/** The same for a field that is then null. */
export const lenientOrNull = <Schema extends v.GenericSchema>(schema: Schema) =>
  v.fallback(v.nullish(schema, null), null)

/** A list that keeps, in order, the entries that can be read. */
export function readableEntries<Schema extends v.GenericSchema>(schema: Schema) {
  const keepReadable = (entries: v.InferInput<Schema>[]): v.InferOutput<Schema>[] =>
    entries.flatMap((entry) => {
      const result = v.safeParse(schema, entry)
      return result.success ? [result.output] : []
    })
  return v.pipe(v.custom<v.InferInput<Schema>[]>(Array.isArray), v.transform(keepReadable))
}

/** A list of that kind. Anything else is read as an empty one. */
export const listOrEmpty = <Schema extends v.GenericSchema>(entry: Schema) =>
  v.fallback(v.optional(readableEntries(entry), []), [])

/** One of these words. A newer server may say another one: that is read as `other`. */
export const wordOr = <const Word extends string, const Other>(words: readonly Word[], other: Other) =>
  v.pipe(
    v.string(),
    v.transform((word): Word | Other => words.find((known) => known === word) ?? other),
  )

/** A whole number that is exact. */
export const wholeNumberFrom = (least: number) => v.pipe(v.number(), v.safeInteger(), v.minValue(least))
export const wholeNumber = wholeNumberFrom(0)
export const positiveInteger = wholeNumberFrom(1)

// The checks of a text. "Filled" means that there is more in it than blanks.

export const filled = v.pipe(v.string(), v.regex(/\S/))
export const filledTrimmed = v.pipe(v.string(), v.trim(), v.nonEmpty())
/** A blank is enough. */
export const nonEmpty = v.pipe(v.string(), v.nonEmpty())
/** Anything but a text is read as an empty one. */
export const textOrEmpty = v.fallback(v.optional(v.string(), ''), '')
export const trimmedOrEmpty = v.fallback(v.optional(v.pipe(v.string(), v.trim()), ''), '')
export const textIfGiven = lenient(v.string())
export const flagOrFalse = v.fallback(v.optional(v.boolean(), false), false)
export const numberOrZero = v.fallback(v.optional(v.number(), 0), 0)
export const trimmedOrNull = lenientOrNull(filledTrimmed)
export const SHA256_HEX_PATTERN = /^[0-9a-f]{64}$/
export const sha256Digest = v.pipe(v.string(), v.regex(SHA256_HEX_PATTERN))
/** A moment that can be read, kept as it was sent. */
export const instant = v.pipe(
  v.string(),
  v.check((text) => !Number.isNaN(Date.parse(text))),
)

/** Filled, or a failure that names the field. */
export function filledText(name: string) {
  const message = `${name} must be a non-empty string`
  return v.pipe(v.string(message), v.regex(/\S/, message))
}

/** A record whose `required` keys are all looked for, in their order, before any field is checked. */
export function record<Fields extends v.ObjectEntries>(
  name: string,
  required: readonly (keyof Fields & string)[],
  fields: Fields,
) {
  const missingKey = (value: object) => required.find((key) => !(key in value))
  return v.pipe(
    v.custom<v.InferInput<v.ObjectSchema<Fields, undefined>>>(isObjectRecord, `${name} must be an object`),
    v.check(
      (value) => !missingKey(value),
      ({ input }) => `missing field: ${missingKey(input)}`,
    ),
    v.object(fields),
  )
}
