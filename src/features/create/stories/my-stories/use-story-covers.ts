import { shallowRef, watch } from 'vue'
import { resolveCachedCoverSrc } from '@/platform/cover-file-cache'
import type { InboxStory } from '../inbox/story-inbox-records'

interface CoverAddress {
  mediaId: string | null
  url: string | null
}

const isWebAddress = (text: string): boolean => /^https?:/i.test(text)

/** A reference names a picture or is its address. Null for a story without a cover. */
export function coverAddressOf({ coverMediaId, coverRef, coverUrl }: InboxStory): CoverAddress | null {
  const identity = coverMediaId ?? coverRef ?? coverUrl
  if (!identity) return null
  return isWebAddress(identity)
    ? { mediaId: coverMediaId, url: coverUrl ?? identity }
    : { mediaId: identity, url: coverUrl }
}

/**
 * Finds the cover of every listed story, on this phone first; empty when it is nowhere. A list that is read again asks for
 * nothing twice.
 */
export function useStoryCovers(stories: () => readonly InboxStory[], isLoading: () => boolean) {
  const covers = shallowRef<Readonly<Record<string, string>>>({})
  /** What was looked for last, by asset id. */
  const sought = new Map<string, string>()

  async function find(assetId: string, { mediaId, url }: CoverAddress): Promise<void> {
    const key = JSON.stringify([mediaId, url])
    if (sought.get(assetId) === key) return
    sought.set(assetId, key)
    const src = await resolveCachedCoverSrc(mediaId, url)
    if (sought.get(assetId) !== key) return
    // It is looked for again with the next news of the story.
    if (!src) sought.delete(assetId)
    covers.value = { ...covers.value, [assetId]: src ?? '' }
  }

  watch(
    stories,
    (listed) => {
      const addresses = new Map(listed.map((story) => [story.assetId, coverAddressOf(story)]))
      const isGone = (assetId: string): boolean => !addresses.get(assetId)
      for (const assetId of [...sought.keys()].filter(isGone)) sought.delete(assetId)
      if (Object.keys(covers.value).some(isGone)) {
        covers.value = Object.fromEntries(Object.entries(covers.value).filter(([assetId]) => !isGone(assetId)))
      }
      for (const [assetId, address] of addresses) if (address) void find(assetId, address)
    },
    { immediate: true },
  )

  return {
    covers,
    /** Also of a story that isn't listed. Nothing while it is looked for, empty when there is none. */
    coverOf(assetId: string): string | undefined {
      const story = stories().find((one) => one.assetId === assetId)
      const isSought = story ? coverAddressOf(story) !== null : isLoading()
      return covers.value[assetId] ?? (isSought ? undefined : '')
    },
  }
}
