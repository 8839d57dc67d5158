import { shallowRef, watch, type Ref } from 'vue'
import { expireMineActivity, type MineActivityCache } from '../activity/activity-cache'

/**
 * What somebody has watched and liked, as long as the tab lives. After a look elsewhere in the app none of it counts as new any
 * more, though it is still shown while it is read again.
 */
export function useActivityCache(
  userId: () => string,
  refreshKey: () => number | undefined,
): { cache: MineActivityCache; revision: Readonly<Ref<number>> } {
  const cache: MineActivityCache = new Map()
  const revision = shallowRef(0)

  watch([userId, refreshKey], ([user], [userBefore]) => {
    if (user === userBefore) expireMineActivity(cache)
    else cache.clear()
    revision.value += 1
  })
  return { cache, revision }
}
