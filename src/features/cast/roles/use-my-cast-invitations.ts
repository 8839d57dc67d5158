import { onScopeDispose, readonly, ref, shallowRef } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { listMyCastInvitations } from '../invitations'
import type { CastInvitationSummary } from '../records'

/** Whose invitations they are, and since which sign-in. Empty when nobody is signed in. */
function readKey(): string {
  const account = getAccountState()
  const accountId = account.getAccountId()
  const isSignedIn = Boolean(getConsumerSession().getAccessToken()) && getConsumerLoginIdentity()?.userId === accountId
  return accountId && isSignedIn ? JSON.stringify([accountId, account.getSessionGeneration()]) : ''
}

/** The invitations that the signed-in user has received. Whatever changes the sign-in clears them at once. */
export function useMyCastInvitations() {
  const items = shallowRef<readonly CastInvitationSummary[]>([])
  const total = ref(0)
  const phase = ref<'loading' | 'ready' | 'error'>('loading')
  let key = readKey()
  let isReading = false
  let isDisposed = false
  /** Moves with every read and every sign-in; an answer to an earlier one is dropped. */
  let reads = 0

  function followSignIn(): void {
    const next = readKey()
    if (next === key) return
    key = next
    reads += 1
    isReading = false
    items.value = []
    total.value = 0
    phase.value = 'loading'
  }

  async function load(): Promise<void> {
    followSignIn()
    if (isDisposed || !key || isReading) return
    const own = ++reads
    isReading = true
    if (phase.value === 'error') phase.value = 'loading'
    const result = await listMyCastInvitations()
    followSignIn()
    if (own !== reads) return
    isReading = false
    if (result.ok) {
      items.value = result.data.items
      total.value = result.data.total
      phase.value = 'ready'
    } else if (phase.value !== 'ready') phase.value = 'error'
  }

  const removers = [getConsumerSession().subscribe(followSignIn), getAccountState().subscribe(followSignIn)]
  onScopeDispose(() => {
    isDisposed = true
    reads += 1
    removers.forEach((remove) => remove())
  })

  return { items, total: readonly(total), phase: readonly(phase), load }
}
