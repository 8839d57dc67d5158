/*
 * Holds the state of a rewards page for whoever is signed in. A show checks the session and starts
 * the reads, and a change of person clears the state and starts over. Progress begins with what
 * was read last, so a fresh read replaces numbers that are already on the screen. The friends live
 * in a paged list of their own, which is filled only where a page asks for it.
 */
import { computed, shallowRef } from 'vue'
import { createPagedList } from '@/components/list/paged-list'
import { answerOf, type AnyFailure } from '@/components/list/read-rows'
import { usePageVisit } from '@/features/account/page-visit'
import { readSessionOwner } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onHide, onShow, usePage } from '@/platform/page-host'
import {
  fetchRewardReferrals,
  fetchRewardsProgress,
  knownRewardsProgress,
  type ReferralPage,
  type RewardsProgress,
} from './rewards-api'

/** A page about rewards: the progress is read at each show, the friends who have come once. */
export function usePointsRewards({ hasReferrals = false } = {}) {
  const page = usePage()
  const isAllowed = shallowRef(false)
  const isVisible = shallowRef(false)
  const owner = shallowRef(readSessionOwner())
  const progress = shallowRef<RewardsProgress | null>(knownRewardsProgress())
  const progressFailed = shallowRef(false)
  // startAnew uses the list declared below, so it must not run before the setup has got past that
  // declaration.
  const visit = usePageVisit(startAnew)
  const referrals = createPagedList<ReferralPage, AnyFailure>({
    owner: readSessionOwner,
    // Friends are told apart by this id, since a new registration moves the offsets and a later
    // page can repeat some.
    keyOf: ({ publicUserId }) => publicUserId,
    read: ({ cursor }) => answerOf(fetchRewardReferrals(cursor ?? 0)),
  })

  async function loadProgress(): Promise<void> {
    const isCurrent = visit.capture()
    progressFailed.value = false
    const known = await fetchRewardsProgress().catch(() => null)
    // An answer for an earlier visit must not overwrite the state of the present one, neither its
    // numbers nor its failure.
    if (!isCurrent()) return
    // A failure is told only when there is nothing to show. Known numbers stay on the page without
    // a notice.
    if (known) progress.value = known
    else progressFailed.value = !progress.value
  }

  function load(): void {
    void loadProgress()
    if (hasReferrals) void referrals.ensure()
  }

  /** Somebody else is signed in now, or nobody. */
  function startAnew(): void {
    owner.value = readSessionOwner()
    progress.value = knownRewardsProgress()
    progressFailed.value = false
    referrals.sync()
    // A hidden page reads nothing now, as its next show does. Without an owner there is nobody to
    // read for.
    if (isVisible.value && owner.value) load()
  }

  onShow(() => {
    isVisible.value = true
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    if (isAllowed.value) load()
  })
  // Visibility is cleared too, so that a change of person while hidden doesn't start a read.
  onHide(() => {
    isVisible.value = false
    referrals.stop()
  })

  return {
    isAllowed,
    isVisible,
    owner,
    progress,
    progressFailed,
    loadProgress,
    referrals: computed(() => referrals.state.value),
    loadMore: () => void referrals.loadMore(),
    retryReferrals: () => void referrals.retry(),
  }
}
