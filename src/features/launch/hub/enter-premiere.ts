import { readonly, shallowRef } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { captureProfileViewer } from '@/features/social/relations/profile-values'
import { pause } from '@/lib/pause'
import { whileSame } from '@/lib/while-same'
import { showToast } from '@/platform/messages'
import { usePageWays } from '@/platform/page-host'
import { launchPageOf, openLaunchTarget } from '../launch-targets'
import { claimPremiereEntry, findPremiereTicket, NO_TICKET, NOT_PREPARED } from './ticket-claim'

/** Leads into the hall with one's own ticket, or says why it can't be. */
export async function enterPremiere(premiereId: string, isHere: () => boolean): Promise<void> {
  const entry = await claimPremiereEntry(premiereId, isHere)
  if (!isHere()) return
  if (entry.ok) await openLaunchTarget({ kind: 'conference-lobby', premiereId, ticketId: entry.data.ticketId })
  else showToast({ text: entry.kind === 'access' ? NO_TICKET : NOT_PREPARED })
}

/** Longer than that nobody waits for an invitation. One that was accepted before would ask for another code. */
const LONGEST_SEARCH_MS = 5000

/** Where one's own ticket for a premiere is shown; null for who has none. */
export async function findTicketPage(premiereId: string): Promise<string | null> {
  const isViewer = captureProfileViewer()
  if (!isViewer) return null
  const found = await Promise.race([findPremiereTicket(premiereId, isViewer), pause(LONGEST_SEARCH_MS)])
  if (!found?.ok) return null
  const { ticketId, premiereState } = found.data
  const isOver = premiereState === 'ended' || premiereState === 'cancelled'
  return launchPageOf(
    isOver ? { kind: 'premiere-drama-detail', premiereId } : { kind: 'conference-lobby', premiereId, ticketId },
  )
}

/** The way into the hall from a page of the author's. Who has gone to another page stays there; a hidden app still counts. */
export function usePremiereEntry() {
  const { isHere } = usePageWays()
  /** The premiere whose entry is being prepared. */
  const enteringId = shallowRef('')
  return {
    enteringId: readonly(enteringId),
    async enter(premiereId: string): Promise<void> {
      if (enteringId.value) return
      enteringId.value = premiereId
      await enterPremiere(premiereId, whileSame(captureSessionCurrency(), isHere))
      enteringId.value = ''
    },
  }
}
