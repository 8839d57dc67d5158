import { computed, onScopeDispose, shallowRef } from 'vue'
import { hasConsumerSession, navigateToLogin } from '@/features/account/session-guard'
import { formatPremiereTimeOrDash } from '@/lib/date-time'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { usePage } from '@/platform/page-host'
import { backOrOpenLaunchTarget, launchPageOf, openLaunchTarget } from '../../launch-targets'
import { fetchPremierePublicDetail } from '../../premiere-entry-api'
import type { PremierePublicDetail } from '../../tickets/entry-records'
import { parseParticipationReceiptKey, participationReceipts } from '../../tickets/participation-receipts'

const UNCONFIRMED = '缺少本次确认回执，请返回邀请链接重新验证。'

/** Says that somebody takes part, if their participation has just left its receipt for this very page. */
export function useParticipationResult(successMessage: string) {
  const key = parseParticipationReceiptKey(usePage().options)
  const ticketId = key && participationReceipts.consume(key)
  const detail = shallowRef<PremierePublicDetail | null>(null)
  const runner = createLatestRequestRunner()

  async function load(premiereId: string): Promise<void> {
    const { current, value } = await runner.run((signal) => fetchPremierePublicDetail({ premiereId, signal }))
    if (current && value.ok) detail.value = value.data
  }

  if (key && ticketId) void load(key.premiereId)
  onScopeDispose(() => {
    runner.abort()
    participationReceipts.clear()
  })

  return {
    success: ticketId !== null,
    message: ticketId ? successMessage : UNCONFIRMED,
    ticketId: ticketId ?? '',
    dramaTitle: computed(() => detail.value?.title ?? ''),
    slotText: computed(() => (detail.value ? formatPremiereTimeOrDash(detail.value.startsAt) : '')),
    async openLobby(): Promise<void> {
      if (!key || !ticketId) return
      const lobby = { kind: 'conference-lobby', premiereId: key.premiereId, ticketId } as const
      // A browser asks for the number of the ticket; the app knows whose it is once they have signed in.
      if (__PHONE__ && !hasConsumerSession()) await navigateToLogin(launchPageOf(lobby) ?? '', { gate: true })
      else await openLaunchTarget(lobby)
    },
    back: () => void backOrOpenLaunchTarget({ kind: 'conference' }),
  }
}
