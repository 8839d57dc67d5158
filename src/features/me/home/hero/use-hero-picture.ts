import { onScopeDispose, shallowRef, watch, type Ref } from 'vue'
import type { ConsumerProfile } from '@/features/account/consumer-profile'
import { resolveCachedCoverSrc } from '@/platform/cover-file-cache'

export interface HeroPicture {
  /** Empty: the picture that everybody has. */
  src: string
  /** Which one it will be isn't known yet. */
  isPending: boolean
}

/** Finds the picture behind somebody's name. A changed one takes the place of the old once it is found. */
export function useHeroPicture(profile: () => ConsumerProfile): Readonly<Ref<HeroPicture>> {
  const picture = shallowRef<HeroPicture>({ src: '', isPending: false })
  let lastSearch = 0

  watch(
    [() => profile().userId, () => profile().coverMediaId, () => profile().coverUrl],
    async ([userId, mediaId, url], [userBefore]) => {
      const own = ++lastSearch
      const src = userId === userBefore ? picture.value.src : ''
      const hasCover = Boolean(mediaId || url)
      picture.value = { src, isPending: !src && hasCover }
      const found = (await resolveCachedCoverSrc(mediaId, url).catch(() => null)) || url?.trim() || ''
      if (own !== lastSearch) return
      picture.value = { src: found || (hasCover ? src : ''), isPending: false }
    },
    { immediate: true },
  )
  onScopeDispose(() => void (lastSearch += 1))
  return picture
}
