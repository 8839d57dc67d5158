export const PERSON_REFERENCE_PATTERN = /^[A-Za-z0-9][\w.-]{0,95}$/

/** For request paths. Throws on anything that isn't a reference. */
export function encodePersonRef(reference: string): string {
  if (!PERSON_REFERENCE_PATTERN.test(reference)) throw new TypeError('invalid person reference')
  return encodeURIComponent(reference)
}
