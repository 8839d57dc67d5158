import { onScopeDispose, ref, shallowRef } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { hasConsumerSession } from '@/features/account/session-guard'
import type { ContentResult } from '@/features/consume/content/content-failure'
import type { PublicProfilePage } from '@/features/consume/content/profile-page'
import {
  fetchPublicProfile,
  invalidateProfileCache,
  readCachedProfilePage,
} from '@/features/consume/content/public-profile'
import { whileSame } from '@/lib/while-same'

const GONE: readonly (number | null)[] = [401, 403, 404]

export type ProfileLoading = ReturnType<typeof useProfileLoading>

/** Whose profile is shown, and how far it is. Others hear of every profile that is taken, and when there is none. */
export function useProfileLoading(others: {
  /** The server is being asked. */
  begin(): void
  take(profile: PublicProfilePage): void
  reset(userId: string): void
}) {
  const userId = ref('')
  const nameHint = ref('')
  const profile = shallowRef<PublicProfilePage | null>(null)
  const phase = ref<'loading' | 'ready' | 'error'>('loading')
  const errorMessage = ref('')
  /** The server has said how the viewer and this person stand. */
  const isConfirmed = ref(false)
  const isAsking = ref(false)
  let isAlive = true
  let loads = 0
  let isSameViewer = (): boolean => false
  onScopeDispose(() => void (isAlive = false))

  const captureScope = (): (() => boolean) =>
    whileSame(
      captureSessionCurrency(),
      () => userId.value,
      () => isAlive,
    )

  /** Answers to earlier requests count no more. */
  function captureLoad(): () => boolean {
    loads += 1
    const [own, isCurrent] = [loads, captureScope()]
    return () => own === loads && isCurrent()
  }

  function reset(): void {
    profile.value = null
    isConfirmed.value = isAsking.value = false
    others.reset(userId.value)
  }

  function clear(): void {
    reset()
    phase.value = 'loading'
  }

  function fail(message: string): void {
    errorMessage.value = message
    phase.value = 'error'
  }

  function show(page: PublicProfilePage): void {
    profile.value = page
    phase.value = 'ready'
    others.take(page)
  }

  /** Gives the profile if the answer brings it. Somebody who is gone is shown no more. */
  function take(result: ContentResult<PublicProfilePage>): PublicProfilePage | null {
    if (result.ok && result.data.userId === userId.value) {
      show(result.data)
      isConfirmed.value = !hasConsumerSession() || result.data.viewerRelationship !== null
      return result.data
    }
    if (!result.ok && GONE.includes(result.status)) {
      reset()
      fail('用户不存在或资料不可用，请返回重试')
    }
    return null
  }

  async function load({ mayShowKnown = false } = {}): Promise<void> {
    const id = userId.value
    isSameViewer = captureScope()
    const isWanted = captureLoad()
    if (!id) return fail('缺少合法用户 ID，请返回重试')
    isConfirmed.value = false
    isAsking.value = true
    others.begin()
    const isKnownViewer = (getConsumerLoginIdentity()?.userId ?? null) === getAccountState().getAccountId()
    const known = mayShowKnown && isKnownViewer ? readCachedProfilePage(id) : null
    if (known) show(known)
    invalidateProfileCache(id)
    const result = await fetchPublicProfile(id)
    if (!isWanted()) return
    isAsking.value = false
    if (take(result) || phase.value !== 'loading') return
    reset()
    fail('用户不存在或资料不可用，请返回重试')
  }

  return {
    userId,
    nameHint,
    profile,
    phase,
    errorMessage,
    isConfirmed,
    isAsking,
    captureScope,
    captureLoad,
    /** Whether the profile was loaded for who looks at it now. */
    isSameViewer: () => isSameViewer(),
    take,
    load,
    clear,
    /** Begins anew, with nothing on the screen. */
    restart(): void {
      clear()
      void load()
    },
  }
}
