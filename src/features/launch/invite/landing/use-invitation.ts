import { computed, onScopeDispose, shallowRef } from 'vue'
import { navigateRequiringSession } from '@/features/account/session-guard'
import { useVisitor } from '@/features/account/use-visitor'
import { formatPremiereTimeOrDash } from '@/lib/date-time'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { usePage, usePageWays } from '@/platform/page-host'
import { usePageTitle } from '@/platform/page-title'
import { backOrOpenLaunchTarget, launchPageOf } from '../../launch-targets'
import { fetchPremierePublicDetail } from '../../premiere-entry-api'
import type { PremierePublicDetail } from '../../tickets/entry-records'
import { participantCapabilities } from '../../tickets/participant-ids'
import { readSentCode } from '../../tickets/sent-code'
import { parseSignedInviteQuery } from '../../tickets/signed-invite'

/** An invitation that was opened. Its token stays in `participantCapabilities`. */
export type OpenedInvitation = Readonly<{ handle: string; premiereId: string }>

/** Why nobody can accept an invitation any more. */
const CLOSED: Partial<Record<PremierePublicDetail['state'], string>> = {
  live: '首映礼已经开始，不能再预约了',
  ended: '首映礼已经结束',
  cancelled: '首映礼已经取消',
}

/** Whether a guest comes too late is known once they have signed in. */
const SEATS_ONLY = '首映礼已经开始，凭票券可以入场'

/** What a friend sees of the premiere that they are invited to. `successPath` tells about their participation. */
export function useInvitation(successPath: string) {
  const ways = usePageWays()
  // `inv` names the person who shared the page. It is read elsewhere.
  const { inv: _, ...query } = usePage().options
  const signed = parseSignedInviteQuery(query)
  const invitation = shallowRef<OpenedInvitation | null>(signed && participantCapabilities.accept(signed))
  const detail = shallowRef<PremierePublicDetail | null>(null)
  const isLoading = shallowRef(invitation.value !== null)
  // A friend who has read the message in another app comes back at the code.
  const isAnswering = shallowRef(signed !== null && readSentCode(signed.premiereId, 'participate') !== null)
  const isConfirmed = shallowRef(false)
  /** Of a friend whose participation was confirmed, but the page that tells about it didn't open. */
  const untoldTicket = shallowRef('')
  /** Known only of who is signed in: a guest may have proved their number elsewhere. */
  const hasNoTicket = shallowRef(false)
  const runner = createLatestRequestRunner()

  /** Where friends who have a seat go on; null for all who can still answer. They may come with their old invitation. */
  const way = computed(() => {
    if (untoldTicket.value) return 'ticket'
    return detail.value?.state === 'live' && !hasNoTicket.value ? 'seat' : null
  })
  const closed = computed(() => {
    if (way.value === 'seat') return SEATS_ONLY
    return (detail.value && CLOSED[detail.value.state]) ?? null
  })

  const visitor = useVisitor({
    read: () => void (invitation.value && load(invitation.value)),
    forget: () => (hasNoTicket.value = false),
  })

  async function load({ premiereId }: OpenedInvitation): Promise<void> {
    const isKnown = visitor.isKnown.value
    const { current, value } = await runner.run((signal) => fetchPremierePublicDetail({ premiereId, signal }))
    if (!current) return
    if (value.ok) {
      detail.value = value.data
      hasNoTicket.value = isKnown && value.data.viewerEntryAction === 'unavailable'
    }
    isLoading.value = false
    if (closed.value) isAnswering.value = false
  }

  async function tell(ticketId: string): Promise<void> {
    const { ok } = await ways.open(successPath, { premiereId: invitation.value?.premiereId, ticketId })
    untoldTicket.value = ok ? '' : ticketId
    if (!ok) ways.toast({ text: '票券页暂时无法打开，请重试' })
  }

  function forget(): void {
    participantCapabilities.clear(invitation.value?.handle)
    invitation.value = null
  }

  usePageTitle(() => detail.value?.title)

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
    closed,
    way,
    dramaTitle: computed(() => detail.value?.title ?? ''),
    slotText: computed(() => (detail.value ? formatPremiereTimeOrDash(detail.value.startsAt) : '')),
    goOn(): void {
      if (!invitation.value) return
      const { premiereId } = invitation.value
      if (way.value === 'ticket') return void tell(untoldTicket.value)
      if (way.value === 'seat') {
        return void navigateRequiringSession(launchPageOf({ kind: 'premiere-drama-detail', premiereId }) ?? '')
      }
      isAnswering.value = !closed.value
      // The page may have been open since before the premiere began.
      void load(invitation.value)
    },
    /** Its token is gone: another invitation was opened since. */
    invalidate(): void {
      isAnswering.value = false
      forget()
    },
    /** The sheet goes: else the way back would lead to its question for a code. */
    async confirm(ticketId: string): Promise<void> {
      isConfirmed.value = true
      isAnswering.value = false
      await tell(ticketId)
    },
    back: () => void backOrOpenLaunchTarget({ kind: 'conference' }),
  }
}
