/*
 * Holds the list, its total and its phase for one sign-in, and reads them on request.
 */
import { readonly, ref, shallowRef } from 'vue'
import { useCastSession } from '../cast-session'
import { listMyCastInvitations } from '../invitations'
import type { CastInvitationSummary } from '../records'

/** The invitations that the signed-in user has received. Each change of the sign-in clears them at once. */
export function useMyCastInvitations() {
  const items = shallowRef<readonly CastInvitationSummary[]>([])
  const total = ref(0)
  const phase = ref<'loading' | 'ready' | 'error'>('loading')
  const isReading = ref(false)

  const session = useCastSession(() => {
    isReading.value = false
    items.value = []
    total.value = 0
    phase.value = 'loading'
  })

  async function load(): Promise<void> {
    // A second call during a read is dropped, so two answers never compete within one sign-in.
    if (isReading.value || !session.isOpen()) return
    const isCurrent = session.capture()
    isReading.value = true
    // Only an error turns back into "loading"; a list that is ready stays visible while it is read
    // again.
    if (phase.value === 'error') phase.value = 'loading'
    const result = await listMyCastInvitations()
    // A late answer must not touch isReading, which the session reset has already cleared and a
    // newer read may have set.
    if (!isCurrent()) return
    isReading.value = false
    if (result.ok) {
      items.value = result.data.items
      total.value = result.data.total
      phase.value = 'ready'
    } else if (phase.value !== 'ready') phase.value = 'error'
  }

  return { items, total: readonly(total), phase: readonly(phase), isReading: readonly(isReading), load }
}
