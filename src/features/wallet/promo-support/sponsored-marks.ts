import { shallowReactive } from 'vue'

/** Which promo videos this viewer has sponsored. Only the newest reading counts, and a paid order more than any. */
export function createSponsoredMarks() {
  const sponsoredByRelease = shallowReactive(new Map<string, boolean>())
  let reading = 0
  return {
    sponsoredByRelease,
    /** Call it before the server is asked. What it gives takes the answer. */
    beginReading(releaseId: string): (hasSponsored: boolean | null | undefined) => void {
      const own = (reading += 1)
      return (hasSponsored) => {
        if (own === reading && typeof hasSponsored === 'boolean') sponsoredByRelease.set(releaseId, hasSponsored)
      }
    },
    mark(releaseId: string): void {
      reading += 1
      sponsoredByRelease.set(releaseId, true)
    },
    /** What is being read belongs to somebody else now. */
    forget(): void {
      reading += 1
      sponsoredByRelease.clear()
    },
  }
}

export type SponsoredMarks = ReturnType<typeof createSponsoredMarks>
