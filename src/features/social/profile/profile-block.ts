import { ref } from 'vue'
import { hasConsumerSession } from '@/features/account/session-guard'
import { tellFailure } from '@/features/account/tell-failure'
import { fetchCode } from '@/platform/late-code'
import { showModal } from '@/platform/messages'
import { usePageWays } from '@/platform/page-host'

/** Most people who look at a profile have blocked nobody, and those who follow a shared link have no blacklist. */
const loadCalls = () => import('@/features/settings/privacy/privacy-calls')

interface ProfileOnScreen {
  userId(): string
  displayName(): string
  /** The result tells whether the same person still looks at the same profile. */
  captureScope(): () => boolean
}

/** Whether the viewer has blocked the person whose profile it is, and how they let them back. */
export function useProfileBlock({ userId, displayName, captureScope }: ProfileOnScreen) {
  const { toast } = usePageWays()
  const isBlocked = ref(false)
  const isUnblocking = ref(false)

  function reset(): void {
    isBlocked.value = isUnblocking.value = false
  }

  /** Keeps what is known when the list can't be read. */
  async function read(): Promise<void> {
    if (!userId() || !hasConsumerSession()) return
    const isCurrent = captureScope()
    const found = await loadCalls().then(
      ({ isOnPrivacyBlacklist }) => isOnPrivacyBlacklist(userId()),
      () => null,
    )
    if (isCurrent() && found !== null && !isUnblocking.value) isBlocked.value = found
  }

  async function unblock(): Promise<void> {
    if (isUnblocking.value) return
    const isCurrent = captureScope()
    const content = `确定要解除对「${displayName()}」的拉黑吗？`
    const answer = await showModal({ title: '解除拉黑', content, confirmText: '解除' })
    if (answer !== 'confirmed' || !isCurrent() || isUnblocking.value) return
    isUnblocking.value = true
    const id = userId()
    const unblocking = fetchCode(loadCalls).then(
      ({ removeFromPrivacyBlacklist }) => removeFromPrivacyBlacklist(id),
      () => '网络异常，请稍后重试',
    )
    const problem = await tellFailure(displayName(), unblocking)
    if (!isCurrent()) return
    isUnblocking.value = false
    if (problem) return
    isBlocked.value = false
    toast({ text: '已解除拉黑', icon: 'success' })
  }

  return { isBlocked, isUnblocking, reset, read, unblock }
}
