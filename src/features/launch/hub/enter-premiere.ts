import { readonly, shallowRef } from 'vue'
import type { PageVisit } from '@/features/account/page-visit'
import { showToast } from '@/platform/messages'
import { openLaunchTarget } from '../launch-targets'
import { claimPremiereEntry, NO_TICKET, NOT_PREPARED } from './ticket-claim'

/** Leads into the hall with one's own ticket, or says why it can't be. */
export async function enterPremiere(premiereId: string, isHere: () => boolean): Promise<void> {
  const entry = await claimPremiereEntry(premiereId, isHere)
  if (!isHere()) return
  if (entry.ok) await openLaunchTarget({ kind: 'conference-lobby', premiereId, ticketId: entry.data.ticketId })
  else showToast({ text: entry.kind === 'access' ? NO_TICKET : NOT_PREPARED })
}

/** The way into the hall from a page of the author's. Only the visit on which it was taken ends in the hall. */
export function usePremiereEntry(visit: PageVisit) {
  /** The premiere whose entry is being prepared. */
  const enteringId = shallowRef('')
  return {
    enteringId: readonly(enteringId),
    async enter(premiereId: string): Promise<void> {
      if (enteringId.value) return
      enteringId.value = premiereId
      await enterPremiere(premiereId, visit.capture())
      enteringId.value = ''
    },
  }
}
