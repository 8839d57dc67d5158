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
      const ids = new Set(listed.map(({ releaseId }) => releaseId))
      covers.value = Object.fromEntries(Object.entries(covers.value).filter(([id]) => ids.has(id)))
      // Each appears when it is there: one that stalls doesn't hold back the others.
      await Promise.all(
        listed.map(async ({ releaseId, coverMediaId, coverUrl }) => {
          const url = coverUrl?.trim() ?? ''
          const cached = await resolveCachedCoverSrc(coverMediaId, coverUrl)
          const src = cached || (isAbsoluteHttpUrl(url) ? url : '')
          if (own === runs) covers.value = { ...covers.value, [releaseId]: src }
        }),
      )
    },
    { immediate: true },
  )

  return covers
}
