import { shallowRef, watch } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { readSessionOwner } from '@/features/account/session-currency'
import { onHide, onShow } from '@/platform/page-host'
import { fetchFilmingOrders, findFilm, type FilmingOrder, type StoryFilm } from './story-production'

/** The film of a story, if there is one; `versionId` is the version that would be filmed. */
export type FilmOf = (assetId: string, versionId: string | null) => StoryFilm | null

/**
 * For a list of one's own stories: which of them are being filmed. The orders are read once at each look. Until they are known, a
 * story leads to its sale, which asks again.
 */
export function useStoryFilms(isWanted = (): boolean => true): FilmOf {
  const orders = shallowRef<readonly FilmingOrder[]>([])
  const isShown = shallowRef(false)
  const visit = usePageVisit(() => (orders.value = []))
  onShow(() => (isShown.value = true))
  onHide(() => (isShown.value = false))

  async function read(): Promise<void> {
    if (!readSessionOwner()) return
    const isCurrent = visit.capture()
    const found = await fetchFilmingOrders()
    if (found && isCurrent()) orders.value = found
  }
  watch(
    () => isShown.value && isWanted(),
    (isDue) => void (isDue && read()),
  )
  return (assetId, versionId) => findFilm(orders.value, { assetId, versionId })
}
