import { computed, onScopeDispose, shallowRef } from 'vue'
import { fetchConsumerProfile } from '@/features/account/fetch-consumer-profile'
import { noteProvedPhone } from '@/features/account/proved-phone'
import { hasConsumerSession, navigateToLogin } from '@/features/account/session-guard'
import { showPremiereTime } from '@/lib/date-time'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { usePage } from '@/platform/page-host'
import { backOrOpenLaunchTarget, launchPageOf, openLaunchTarget } from '../../launch-targets'
import { fetchPremierePublicDetail } from '../../premiere-entry-api'
import type { PremierePublicDetail } from '../../tickets/entry-records'
import { parseParticipationReceiptKey, participationReceipts } from '../../tickets/participation-receipts'

const UNCONFIRMED = '缺少本次确认回执，请返回邀请链接重新验证。'

/** "139****0001" */
const maskPhone = (phoneE164: string): string => phoneE164.replace(/^\+86/, '').replace(/^(.{3}).*(.{4})$/, '$1****$2')

/** Says that somebody takes part, if their participation has just left its receipt for this very page. */
export function useParticipationResult(successMessage: string) {
  const key = parseParticipationReceiptKey(usePage().options)
  const confirmed = key && participationReceipts.consume(key)
  const { ticketId = '', phoneE164 = '' } = confirmed ?? {}
  /** Whether the ticket belongs to the signed-in person; null while it isn't known. Browsers ask guests for their number. */
  const isOwn = shallowRef<boolean | null>(confirmed && hasConsumerSession() ? null : true)
  const detail = shallowRef<PremierePublicDetail | null>(null)
  const runner = createLatestRequestRunner()

  async function load(premiereId: string): Promise<void> {
    const { current, value } = await runner.run((signal) => fetchPremierePublicDetail({ premiereId, signal }))
    if (current && value.ok) detail.value = value.data
  }

  async function findOwner(): Promise<void> {
    const profile = await fetchConsumerProfile()
    const { maskedPhone = '' } = profile.ok ? profile.data : {}
    isOwn.value = !maskedPhone || maskedPhone.slice(-4) === phoneE164.slice(-4)
  }

  if (key && confirmed) void load(key.premiereId)
  // Its ticket, and the sign-in, ask for the same number.
  if (confirmed) noteProvedPhone(phoneE164)
  if (isOwn.value === null) void findOwner()
  onScopeDispose(() => {
    runner.abort()
    participationReceipts.clear()
  })

  return {
    success: confirmed !== null,
    message: confirmed ? successMessage : UNCONFIRMED,
    ticketId,
    holderPhone: maskPhone(phoneE164),
    isOwn,
    dramaTitle: computed(() => detail.value?.title ?? ''),
    slotText: computed(() => (detail.value ? showPremiereTime(detail.value.startsAt) : '')),
    async openLobby(): Promise<void> {
      if (!key || !confirmed) return
      const lobby = { kind: 'conference-lobby', premiereId: key.premiereId, ticketId } as const
      // A browser asks for the number of the ticket; the app knows whose it is once they have signed in.
      if (__PHONE__ && !hasConsumerSession()) await navigateToLogin(launchPageOf(lobby) ?? '', { gate: true })
      else await openLaunchTarget(lobby)
    },
    back: () => void backOrOpenLaunchTarget({ kind: 'conference' }),
  }
}
