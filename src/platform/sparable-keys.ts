import { isCachedPage, isPageCacheKey } from './cached-pages'

/** Lists the keys of the numbers by which the episodes and chapters that were begun last are reported. */
export const BEGUN_LAST_KEY = 'lumo.progress.begun-last'

const REPORT_NUMBER = /^lumo\.(playback|reading)\.progress\.sequence\./
const MOST_AT_ONCE = 1000

/**
 * What can be spared when the storage is full, in its order. What nobody needs goes first, many keys at once, then cached pages,
 * the oldest first. A report counts only with a higher number than the last, so the numbers of what is still watched stay.
 */
export function sparableKeys(keys: readonly string[], read: (key: string) => unknown, nowMs: number): string[][] {
  const ageRank = (key: string): number => {
    const entry = read(key)
    return isCachedPage(entry) && nowMs - entry.t < entry.ttl ? entry.t : 0
  }
  const pages = keys
    .filter((key) => isPageCacheKey(key))
    .map((key) => ({ key, rank: ageRank(key) }))
    .sort((one, other) => one.rank - other.rank)
  const begunLast = new Set([read(BEGUN_LAST_KEY)].flat())
  const useless = [
    ...pages.filter(({ rank }) => rank === 0).map(({ key }) => key),
    ...keys.filter((key) => key.startsWith('lumo.reader.scroll.')),
    ...keys.filter((key) => REPORT_NUMBER.test(key) && !begunLast.has(key)),
  ]
  const portions = Array.from({ length: Math.ceil(useless.length / MOST_AT_ONCE) }, (_, index) =>
    useless.slice(index * MOST_AT_ONCE, (index + 1) * MOST_AT_ONCE),
  )
  return [...portions, ...pages.filter(({ rank }) => rank > 0).map(({ key }) => [key])]
}
