export function isObjectRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** For reading fields of what may be no record: then there are none. */
export const fieldsOf = (value: unknown): Readonly<Record<string, unknown>> => (isObjectRecord(value) ? value : {})
