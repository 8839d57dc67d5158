import { captureProfileViewer } from '@/features/social/relations/profile-values'
import { preparePremiereEntry, premiereEntryKey } from '../premiere-entry-api'
import type { PremiereEntry } from '../tickets/entry-records'
import { fetchPremiereHub } from './premiere-hub'
import type { HubCursor, HubTicket, TicketTab } from './premiere-hub-records'

/** Looks through one's own tickets, page by page. Null when there is none, or nobody waits for it any more. */
export async function findPremiereTicket(
  premiereId: string,
  isCurrent: () => boolean,
  ticketTab?: TicketTab,
  signal?: AbortSignal,
): Promise<HubTicket | null> {
  const seenCursors = new Set<string>()
  let cursor: HubCursor | undefined
  const isWanted = () => !signal?.aborted && isCurrent()
  while (isWanted()) {
    const hub = await fetchPremiereHub({ ...cursor, ticketTab, signal })
    if (!isWanted() || !hub.ok) return null
    const { items, hasMore, nextCursor } = hub.data.sections.tickets
    const ticket = items.find((item) => item.premiereId === premiereId)
    if (ticket) return ticket
    const place = JSON.stringify(nextCursor)
    // A server that leads in circles has no such ticket.
    if (!hasMore || !nextCursor || seenCursors.has(place)) return null
    seenCursors.add(place)
    cursor = nextCursor
  }
  return null
}

const leadsInside = (action: string): boolean => action === 'check_in' || action === 'enter'

/** Prepares the entry with one's own ticket. Null when there is no way in, or somebody else is signed in by then. */
export async function claimPremiereEntry(
  premiereId: string,
  isCurrent: () => boolean,
  ticketTab?: TicketTab,
): Promise<PremiereEntry | null> {
  const isSameViewer = captureProfileViewer()
  if (!isSameViewer) return null
  const isWanted = () => isSameViewer() && isCurrent()
  const ticket = await findPremiereTicket(premiereId, isWanted, ticketTab)
  if (!ticket || !isWanted() || !leadsInside(ticket.entryAction)) return null
  const { ticketId } = ticket
  const idempotencyKey = premiereEntryKey(premiereId, ticketId)
  const entry = await preparePremiereEntry({ premiereId, ticketId, idempotencyKey })
  return isWanted() && entry.ok && leadsInside(entry.data.entryAction) ? entry.data : null
}
