import * as v from 'valibot'
import { isObjectRecord } from './object-record'

/**
 * Decodes replies whose failures name the field by its place: "receipt.item.content must be a string". Messages of such
 * schemas begin where the place ends, so that one schema serves wherever its record stands.
 */
export function decodeAt<Schema extends v.GenericSchema>(
  place: string,
  schema: Schema,
  value: unknown,
): v.InferOutput<Schema> {
  const result = v.safeParse(schema, value, { abortEarly: true })
  if (result.success) return result.output
  const { message, path = [] } = result.issues[0]
  throw new Error(
    place + path.map(({ key }) => (typeof key === 'number' ? `[${key}]` : `.${String(key)}`)).join('') + message,
  )
}

/** A record with these keys and no others. All are looked for before any value is checked. */
export function exactRecord<Fields extends v.ObjectEntries>(fields: Fields) {
  const keys = Object.keys(fields)
  const required = keys.filter((key) => !['optional', 'nullish'].includes(fields[key]?.type ?? ''))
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

export const filled = v.pipe(v.string(' must be non-empty'), v.regex(/\S/, ' must be non-empty'))

export function wholeNumber(least: number) {
  const message = ` must be a safe integer >= ${least}`
  return v.pipe(v.number(message), v.safeInteger(message), v.minValue(least, message))
}

const INSTANT = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,9})?(?:Z|[+-]\d\d:\d\d)$/

export const isoInstant = v.pipe(
  filled,
  v.check((text) => INSTANT.test(text) && !Number.isNaN(Date.parse(text)), ' must be an ISO instant'),
)
