import * as v from 'valibot'
import { isStrictInstant } from './date-time'
import { isObjectRecord } from './object-record'

/**
 * Decodes replies whose failures name the field by its place: "receipt.item.content must be a string". Messages of such
 * schemas begin where the place ends, so that one schema serves wherever its record stands. A message that begins with a
 * word says all by itself.
 */
export function decodeAt<Schema extends v.GenericSchema>(
  place: string,
  schema: Schema,
  value: unknown,
): v.InferOutput<Schema> {
  const result = v.safeParse(schema, value, { abortEarly: true })
  if (result.success) return result.output
  const { message, path = [] } = result.issues[0]
  if (!/^[ .]/.test(message)) throw new Error(message)
  const field = path.map(({ key }) => (typeof key === 'number' ? `[${key}]` : `.${String(key)}`)).join('')
  throw new Error((place + field + message).replace(/^\./, ''))
}

const requiredKeysOf = (fields: v.ObjectEntries): string[] =>
  Object.keys(fields).filter((key) => !['optional', 'nullish'].includes(fields[key]?.type ?? ''))

/** A record that may have more keys than these. One that is missing breaks its own rule. */
export function openRecord<Fields extends v.ObjectEntries>(fields: Fields, message = ' must be an object') {
  const nothing = Object.fromEntries(requiredKeysOf(fields).map((key) => [key, undefined]))
  return v.pipe(
    v.custom<v.InferInput<v.ObjectSchema<Fields, undefined>>>(isObjectRecord, message),
    v.transform((value) => ({ ...nothing, ...value })),
    v.object(fields),
  )
}

/** A record with these keys and no others. All are looked for before any value is checked. */
export function exactRecord<Fields extends v.ObjectEntries>(fields: Fields) {
  const keys = Object.keys(fields)
  const required = requiredKeysOf(fields)
  const missingKey = (value: object) => required.find((key) => !(key in value))
  const strangeKey = (value: object) => Object.keys(value).find((key) => !keys.includes(key))
  return v.pipe(
    v.custom<v.InferInput<v.ObjectSchema<Fields, undefined>>>(isObjectRecord, ' must be an object'),
    v.check(
      (value) => !missingKey(value),
      ({ input }) => `.${missingKey(input)} is missing`,
    ),
    v.check(
      (value) => !strangeKey(value),
      ({ input }) => ` unexpected field: ${strangeKey(input)}`,
    ),
    v.object(fields),
  )
}

export const filledField = v.pipe(v.string(' must be non-empty'), v.regex(/\S/, ' must be non-empty'))

export function wholeNumberField(least: number) {
  const message = ` must be a safe integer >= ${least}`
  return v.pipe(v.number(message), v.safeInteger(message), v.minValue(least, message))
}

const INSTANT = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,9})?(?:Z|[+-]\d\d:\d\d)$/

export const isoInstantField = v.pipe(
  filledField,
  v.check((text) => INSTANT.test(text) && !Number.isNaN(Date.parse(text)), ' must be an ISO instant'),
)

/** An instant that is on the calendar, kept as it was sent. */
export const strictInstantField = v.pipe(filledField, v.check(isStrictInstant, ' must be an ISO instant'))

export const textOrNullField = v.nullish(v.string(' must be a string or null'), null)
