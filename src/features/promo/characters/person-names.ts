import { codePointLength, cutToCodePoints } from '@/lib/code-points'

const MAX_LENGTH = 120

export const cutPersonName = (name: string): string => cutToCodePoints(name, MAX_LENGTH)

/** Several persons may be drawn for one character: the next one gets the number after the highest. */
export function numberedPersonName(stem: string, names: readonly string[]): string {
  const numbers = names.flatMap((name) => {
    const numeral = name.startsWith(stem) ? name.slice(stem.length) : ''
    return /^[1-9]\d*$/.test(numeral) && Number.isSafeInteger(Number(numeral)) ? [Number(numeral)] : []
  })
  const next = String(Math.max(0, ...numbers) + 1)
  return cutToCodePoints(stem, MAX_LENGTH - codePointLength(next)) + next
}
