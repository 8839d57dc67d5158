import { shallowRef } from 'vue'
import { isAccessRefused } from '@/api/api-client-error'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { usePageVisit } from '@/features/account/page-visit'
import { requireCreatorSession, type CreatorAdmission } from '@/features/account/session-guard'
import { onShow, usePage } from '@/platform/page-host'

const UNREAD = '暂时无法读取，请重试'
const NOT_ALLOWED = '当前暂时无法读取，请验证登录后重试'

/**
 * What a page about a creator's money shows, read anew at each visit. It stays while it is read again, also without a network,
 * and goes when somebody else signs in. `read` may fail.
 */
export function useWithdrawalPageLoad<Data>(read: () => Promise<Data>) {
  const page = usePage()
  /** It is known who is signed in. The page shows its frame before. */
  const isReady = shallowRef(false)
  const data = shallowRef<Data | null>(null)
  const error = shallowRef('')
  const isLoading = shallowRef(false)
  // What was read also counts when the page is covered by then.
  const visit = usePageVisit(startAnew, () => true)

  function lose(why: string): void {
    data.value = null
    error.value = why
  }
  function keep(): void {
    if (!data.value) error.value = UNREAD
  }

  async function load(creator: Promise<CreatorAdmission>, isCurrent: () => boolean): Promise<void> {
    const admission = await creator
    if (!isCurrent()) return
    isReady.value = true
    if (admission === 'away') return lose('请验证登录后重新读取')
    if (admission === 'unread') return keep()
    try {
      const next = await read()
      if (isCurrent()) data.value = next
    } catch (reason) {
      if (!isCurrent()) return
      if (isAccessRefused(reason)) lose(NOT_ALLOWED)
      else keep()
    }
  }

  /** What is being read may be older than something that was done meanwhile. */
  async function reload({ isForced = false } = {}): Promise<void> {
    if (isLoading.value && !isForced) return
    // First: it may tell the app only now who is signed in.
    const creator = requireCreatorSession(currentRouteForRedirect(page))
    const isCurrent = visit.begin()
    isLoading.value = true
    error.value = ''
    await load(creator, isCurrent)
    if (isCurrent()) isLoading.value = false
  }

  /** Somebody else is signed in now, or nobody. */
  function startAnew(): void {
    visit.begin()
    isLoading.value = false
    isReady.value = true
    lose('登录状态已更新，请验证登录后重试')
  }

  onShow(() => void reload())

  return { isReady, data, error, isLoading, reload }
}
