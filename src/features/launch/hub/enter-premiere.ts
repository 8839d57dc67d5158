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
