export const UUID_ANY_VERSION_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

/** Some records carry an account id where a name belongs. */
export function authorDisplayName(name: string | null | undefined): string {
  const text = name?.trim() ?? ''
  return !text || UUID_ANY_VERSION_PATTERN.test(text) ? '作者' : text
}

export function formatWorkStats(label: string, wordCount?: number, chapterCount?: number): string {
  const parts = [label]
  if (isPositive(wordCount))
    parts.push(wordCount >= 10_000 ? `${(wordCount / 10_000).toFixed(1)} 万字` : `${wordCount} 字`)
  if (isPositive(chapterCount)) parts.push(`${chapterCount} 章`)
  return parts.join(' · ')
}

const isPositive = (count: number | undefined): count is number => Number.isFinite(count) && Number(count) > 0

/** The detail record with its engagement, as opposed to a plain release card. */
export function isReleaseEngagementRecord(record: object): boolean {
  return 'releaseId' in record && 'engagement' in record && 'adaptation' in record
}
