import { shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { hasConsumerSession, requireConsumerSession } from '@/features/account/session-guard'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onHide, onShow, usePage } from '@/platform/page-host'
import type { InterviewRecord } from '../interview-records'
import { fetchInterviews } from '../invitation/invitation-api'

/**
 * The interviews of the signed-in person, read anew with each visit of the page. A list that is there stays while a newer one is on
 * its way, and when that one can't be had.
 */
export function useOwnInterviews({ isNeeded = true } = {}) {
  const page = usePage()
  const isSignedIn = shallowRef(false)
  /** Null as long as there was no answer. */
  const interviews = shallowRef<readonly InterviewRecord[] | null>(null)
  const isLoading = shallowRef(isNeeded)
  /** Why the last answer was none. */
  const failure = shallowRef('')
  const visit = usePageVisit(startAnew)
  let isShown = false
  let isAwaited = (): boolean => false

  /** One at a time. */
  async function load(): Promise<void> {
    if (!isNeeded || !isSignedIn.value || (isLoading.value && isAwaited())) return
    const isCurrent = visit.begin()
    isAwaited = isCurrent
    isLoading.value = true
    const result = await fetchInterviews()
    if (!isCurrent()) return
    isLoading.value = false
    failure.value = result.ok ? '' : result.message
    if (result.ok) interviews.value = result.data
  }

  /** Somebody else is signed in now, or nobody. */
  function startAnew(): void {
    interviews.value = null
    failure.value = ''
    isLoading.value = isNeeded
    if (isShown && hasConsumerSession()) void load()
  }

  onShow(() => {
    isShown = true
    isSignedIn.value = requireConsumerSession(currentRouteForRedirect(page))
    void load()
  })
  onHide(() => void (isShown = false))

  return { isSignedIn, interviews, isLoading, failure, load }
}
