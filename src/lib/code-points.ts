/** Counting and cutting by code points leaves emoji whole. */
export const codePointLength = (text: string): number => Array.from(text).length

export const cutToCodePoints = (text: string, maxLength: number): string =>
  Array.from(text).slice(0, maxLength).join('')

/** At most so many UTF-16 units, and never half of an emoji. */
export const cutToLength = (text: string, maxLength: number): string =>
  text.slice(0, maxLength).replace(/[\uD800-\uDBFF]$/, '')
