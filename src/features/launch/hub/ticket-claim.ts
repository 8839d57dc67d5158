/*
 * Finds the signed-in person's ticket for a premiere and prepares the entry with it. The search
 * follows the hub's cursor from page to page, and the claim passes it a check that covers both the
 * viewer and the caller's own interest. That check is asked again after each await, before the
 * answer is used, so a result for a former viewer is dropped.
 */
import { captureProfileViewer } from '@/features/social/relations/profile-values'
import { preparePremiereEntry, premiereEntryKey } from '../premiere-entry-api'
import type { PremiereEntry } from '../tickets/entry-records'
import { launchFailure, type LaunchResult } from '../wire-rules'
import { fetchPremiereHub } from './premiere-hub'
import type { HubCursor, HubTicket, TicketTab } from './premiere-hub-records'

export const NO_TICKET = '暂无本场有效观礼票'
/** For all that says nothing about the ticket. */
export const NOT_PREPARED = '票券准备失败，请稍后重试'

const noTicket = () => launchFailure('access', NO_TICKET)
/** Nobody waits for it any more, or somebody else is signed in. */
const unwanted = () => launchFailure('aborted', '登录状态已变化，请重新进入')

/** Looks through one's own tickets, page by page. */
export async function findPremiereTicket(
  premiereId: string,
  isCurrent: () => boolean,
  ticketTab?: TicketTab,
  signal?: AbortSignal,
): Promise<LaunchResult<HubTicket>> {
  const seenCursors = new Set<string>()
  let cursor: HubCursor | undefined
  const isWanted = () => !signal?.aborted && isCurrent()
  while (isWanted()) {
    const hub = await fetchPremiereHub({ ...cursor, ticketTab, signal })
    // Asked before hub.ok, so that once nobody waits even a failed request ends as unwanted.
    if (!isWanted()) break
    if (!hub.ok) return hub
    const { items, hasMore, nextCursor } = hub.data.sections.tickets
    const ticket = items.find((item) => item.premiereId === premiereId)
    if (ticket) return { ok: true, data: ticket }
    // The cursor as text marks the place. Following one that was seen before could go on without
    // end.
    const place = JSON.stringify(nextCursor)
    // A server that leads in circles has no such ticket.
    if (!hasMore || !nextCursor || seenCursors.has(place)) return noTicket()
    seenCursors.add(place)
    cursor = nextCursor
  }
  return unwanted()
}

/**
 * Asked of the ticket and again of the prepared entry, since the action may change between the two
 * answers.
 */
const leadsInside = (action: string): boolean => action === 'check_in' || action === 'enter'

/** Prepares the entry with one's own ticket. */
export async function claimPremiereEntry(
  premiereId: string,
  isCurrent: () => boolean,
  ticketTab?: TicketTab,
): Promise<LaunchResult<PremiereEntry>> {
  // Taken before the first await, so that it stands for the person who asked and not for one who
  // signs in later.
  const isSameViewer = captureProfileViewer()
  if (!isSameViewer) return unwanted()
  const isWanted = () => isSameViewer() && isCurrent()
  const ticket = await findPremiereTicket(premiereId, isWanted, ticketTab)
  if (!isWanted()) return unwanted()
  if (!ticket.ok) return ticket
  const { ticketId, entryAction } = ticket.data
  if (!leadsInside(entryAction)) return noTicket()
  const idempotencyKey = premiereEntryKey(premiereId, ticketId)
  const entry = await preparePremiereEntry({ premiereId, ticketId, idempotencyKey })
  if (!isWanted()) return unwanted()
  // A failed preparation keeps its own failure. Only a success whose action doesn't lead inside
  // becomes a missing ticket.
  return entry.ok && !leadsInside(entry.data.entryAction) ? noTicket() : entry
}
