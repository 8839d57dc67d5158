/*
 * Tells whether any points have been earned, starting from the progress already known and
 * refreshing it when the page is shown. An answer counts only if the visit that asked for it is
 * still current, and a failed request leaves the known progress in place.
 */
import { computed, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { readSessionOwner } from '@/features/account/session-currency'
import { fetchRewardsProgress, knownRewardsProgress, type RewardsProgress } from '@/features/wallet/rewards/rewards-api'
import { onShow } from '@/platform/page-host'

const FRESH_MS = 60_000

function hasEarned({ watchEarnedPoints, watchGranted, watchPoints, ...earned }: RewardsProgress): boolean {
  // An exact figure wins even when it is 0. Without one, a granted reward counts in full:
  // `watchGranted` with 20 `watchPoints` gives 20, while the same points not yet granted give 0.
  const watched = watchEarnedPoints ?? (watchGranted ? watchPoints : 0)
  return [watched, earned.inviteEarnedPoints ?? 0, earned.viewEarnedPoints ?? 0].some((points) => points > 0)
}

/** Whether somebody has earned points by watching, by inviting friends, or by being watched. */
export function useRewardsAchievement() {
  const progress = shallowRef(knownRewardsProgress())
  const visit = usePageVisit(() => void read())

  async function read(): Promise<void> {
    // Taken over even when it is null, so that progress shown earlier doesn't linger after the
    // known progress has gone.
    progress.value = knownRewardsProgress()
    // Nobody signed in, or progress known within the last 60,000 ms, means no request.
    if (!readSessionOwner() || knownRewardsProgress(FRESH_MS)) return
    const isCurrent = visit.capture()
    const news = await fetchRewardsProgress().catch(() => null)
    if (news && isCurrent()) progress.value = news
  }
  onShow(read)

  return computed(() => progress.value !== null && hasEarned(progress.value))
}
