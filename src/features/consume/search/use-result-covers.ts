import { shallowRef, watch } from 'vue'
import { isAbsoluteHttpUrl } from '@/lib/http-url'
import { resolveCachedCoverSrc } from '@/platform/cover-file-cache'
import type { PublicContentCard } from '../content/public-content-card'

/** Finds the picture of every listed work, on this phone first. Those that were found stay while more are looked for. */
export function useResultCovers(cards: () => readonly PublicContentCard[]) {
  const covers = shallowRef<Readonly<Record<string, string>>>({})
  let runs = 0

  watch(
    cards,
    async (listed) => {
      runs += 1
      const own = runs
      const found = await Promise.all(
        listed.map(async ({ releaseId, coverMediaId, coverUrl }) => {
          const url = coverUrl?.trim() ?? ''
          const cached = await resolveCachedCoverSrc(coverMediaId, coverUrl).catch(() => null)
          return [releaseId, cached || (isAbsoluteHttpUrl(url) ? url : '')] as const
        }),
      )
      if (own === runs) covers.value = Object.fromEntries(found)
    },
    { immediate: true },
  )

  return covers
}
