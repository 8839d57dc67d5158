/*
 * Holds the drama that the server last returned for the page's id, with its loading state, its
 * message and whether an operation on it is pending. A load waits for the drama to settle, looks
 * for a pending operation, reads the drama, and then lets that reading settle the operation. Both
 * waits may outlast the visit or be overtaken, so their results are checked before any state is
 * touched.
 */
import { readonly, ref, shallowRef, type Ref } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import type { PageVisit } from '@/features/account/page-visit'
import { createLatestRequestRunner } from '@/lib/latest-request'
import type { DramaWorkDetail } from '../../../works/work-lists'
import { dramaPublishStatus } from '../drama-publish-status'
import { fetchOwnedDrama } from '../drama-service'
import {
  dramaSettled,
  hasPendingDramaOperation,
  settlePendingDramaOperation,
  type PendingScope,
} from '../pending-drama-operation'

export type OwnedDrama = ReturnType<typeof useOwnedDrama>

/** The drama of a page as the server knows it, and whether the last change of it is still open. */
export function useOwnedDrama(dramaId: Readonly<Ref<string>>, visit: PageVisit) {
  const drama = shallowRef<DramaWorkDetail | null>(null)
  const statusMessage = ref<string | null>(null)
  // Starts as true, so the page counts as loading before its first load; clear or a finished load
  // ends that.
  const isLoading = ref(true)
  const isPending = ref(false)
  const requests = createLatestRequestRunner()

  // Pending operations belong to an account and a drama together, so without an account there is
  // no scope and nothing counts as pending.
  function pendingScope(): PendingScope | null {
    const accountId = getAccountState().getAccountId()
    return accountId ? { accountId, assetId: dramaId.value } : null
  }

  function lookForPending(): void {
    const scope = pendingScope()
    isPending.value = scope !== null && hasPendingDramaOperation(scope)
  }

  function clear(message: string | null = null): void {
    // Aborted first, so that a reply still under way can't bring the drama back.
    requests.abort()
    drama.value = null
    statusMessage.value = message
    isLoading.value = false
    isPending.value = false
  }

  /** `isForced`: its owner wants to know. */
  async function load({ isForced = false } = {}): Promise<void> {
    if (!dramaId.value) return
    const isVisit = visit.capture()
    isLoading.value = true
    await dramaSettled(dramaId.value)
    if (!isVisit()) return
    lookForPending()
    const { current, value: read } = await requests.run(() => fetchOwnedDrama(dramaId.value))
    // An overtaken load leaves isLoading alone, because the newer load or clear sets it.
    if (!current || !isVisit()) return
    isLoading.value = false
    if (read.ok) {
      show(read.data, isForced)
      return
    }
    // A drama that its reader may no longer see disappears; a lost connection takes nothing away.
    if ([401, 403, 404].includes(read.status ?? 0)) drama.value = null
    // A drama still on show keeps its place without an error message; the message appears only
    // when there is nothing else to show.
    statusMessage.value = drama.value ? null : read.message
  }

  function show(read: DramaWorkDetail, isForced: boolean): void {
    drama.value = read
    statusMessage.value = null
    const scope = pendingScope()
    // Settling needs the fresh reading and may end the operation, so isPending is worked out again
    // only after it.
    if (scope) settlePendingDramaOperation(scope, read, { isForced, canPublish: dramaPublishStatus(read).canPublish })
    lookForPending()
  }

  return {
    drama: readonly(drama) as Readonly<Ref<DramaWorkDetail | null>>,
    statusMessage: readonly(statusMessage),
    isLoading: readonly(isLoading),
    isPending: readonly(isPending),
    load,
    clear,
    pendingScope,
    lookForPending,
  }
}
