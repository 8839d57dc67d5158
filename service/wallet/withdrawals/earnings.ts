import { findSamplePerson } from '../../people'

const DAY_MS = 24 * 3_600_000
/** Advertisers took more back on this day than they gave. */
const DEAR_DAY = 5

const isEarning = (ownerId: string): boolean => findSamplePerson('linwan')?.userId === ownerId

/** What advertising brought on each of the last days, with what was taken back. */
export function listAdvertising(ownerId: string) {
  if (!isEarning(ownerId)) return []
  const today = Math.floor(Date.now() / DAY_MS) * DAY_MS
  return Array.from({ length: 48 }, (_day, index) => index).flatMap((daysAgo) => {
    const createdAt = new Date(today - daysAgo * DAY_MS - 3_600_000).toISOString()
    const earned = { postingId: `ad-${daysAgo}`, signedAmountMinor: 2600 + ((daysAgo * 977) % 5200), createdAt }
    const isAdjusted = daysAgo % 9 === DEAR_DAY
    const taken = {
      postingId: `ad-${daysAgo}-adjusted`,
      signedAmountMinor: -earned.signedAmountMinor - 1230,
      createdAt,
    }
    return isAdjusted ? [earned, taken] : [earned]
  })
}

/** What viewers' flowers brought. */
export function listAllocations(ownerId: string) {
  if (!isEarning(ownerId)) return []
  return [3, 11, 24, 37].map((daysAgo) => ({
    allocationId: `flowers-${daysAgo}`,
    creatorShareMinor: 1800 + daysAgo * 120,
    createdAt: new Date(Date.now() - daysAgo * DAY_MS).toISOString(),
  }))
}

/** All that somebody has ever earned. */
export function totalEarnings(ownerId: string): number {
  const advertising = listAdvertising(ownerId).reduce((sum, { signedAmountMinor }) => sum + signedAmountMinor, 0)
  return listAllocations(ownerId).reduce((sum, { creatorShareMinor }) => sum + creatorShareMinor, advertising)
}
