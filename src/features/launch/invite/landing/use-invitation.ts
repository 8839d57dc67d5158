import { computed, onScopeDispose, shallowRef } from 'vue'
import { formatPremiereTimeOrDash } from '@/lib/date-time'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { openPage, usePage } from '@/platform/page-host'
import { backOrOpenLaunchTarget } from '../../launch-targets'
import { fetchPremierePublicDetail } from '../../premiere-entry-api'
import type { PremierePublicDetail } from '../../tickets/entry-records'
import { participantCapabilities } from '../../tickets/participant-ids'
import { parseSignedInviteQuery } from '../../tickets/signed-invite'

/** An invitation that was opened. Its token stays in `participantCapabilities`. */
export type OpenedInvitation = Readonly<{ handle: string; premiereId: string }>

/** What a friend sees of the premiere that they are invited to. `successPath` tells about their participation. */
export function useInvitation(successPath: string) {
  // Whoever shared the page is told by `inv`, which others read.
  const { inv: _, ...query } = usePage().options
  const signed = parseSignedInviteQuery(query)
  const invitation = shallowRef<OpenedInvitation | null>(signed && participantCapabilities.accept(signed))
  const detail = shallowRef<PremierePublicDetail | null>(null)
  const isLoading = shallowRef(invitation.value !== null)
  const isAnswering = shallowRef(false)
  const isConfirmed = shallowRef(false)
  const runner = createLatestRequestRunner()

  async function load({ premiereId }: OpenedInvitation): Promise<void> {
    const { current, value } = await runner.run((signal) => fetchPremierePublicDetail({ premiereId, signal }))
    if (!current) return
    if (value.ok) detail.value = value.data
    isLoading.value = false
  }

  function forget(): void {
    participantCapabilities.clear(invitation.value?.handle)
    invitation.value = null
  }

  if (invitation.value) void load(invitation.value)
  onScopeDispose(() => {
    runner.abort()
    if (invitation.value) forget()
  })

  return {
    invitation,
    isLoading,
    isAnswering,
    isConfirmed,
    dramaTitle: computed(() => detail.value?.title ?? ''),
    slotText: computed(() => (detail.value ? formatPremiereTimeOrDash(detail.value.startsAt) : '')),
    /** Its token is gone: another invitation was opened since. */
    invalidate(): void {
      isAnswering.value = false
      forget()
    },
    /** The sheet goes, or whoever comes back would be asked for a code again. */
    async confirm(ticketId: string): Promise<void> {
      const premiereId = invitation.value?.premiereId
      isConfirmed.value = true
      isAnswering.value = false
      await openPage(successPath, { premiereId, ticketId })
    },
    back: () => void backOrOpenLaunchTarget({ kind: 'conference' }),
  }
}
