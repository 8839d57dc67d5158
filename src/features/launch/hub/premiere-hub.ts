/*
 * Fetches pages of the premiere hub and joins them into one hub. fetchPremiereHub checks limit and
 * cursor, sends one request and turns a thrown error into a failure result. readPremiereHub gives
 * it to readRows as the way to read a page. The other sections travel along in each page's `hub`
 * field and are joined with the collected tickets at the end.
 */
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { limitFor, readRows } from '@/components/list/read-rows'
import { withQuery } from '@/lib/query'
import type { Failure } from '@/lib/result'
import { isAbortedRequest, launchFailure, type LaunchFailureKind, type LaunchResult } from '../wire-rules'
import {
  decodePremiereHub,
  hubCursorSchema,
  type HubCursor,
  type HubTicketPage,
  type PremiereHub,
  type PremiereHubSections,
  type TicketTab,
} from './premiere-hub-records'
import * as v from 'valibot'

interface PremiereHubRequest extends Partial<HubCursor> {
  limit?: number
  /** "auto" leaves it to the server. */
  ticketTab?: TicketTab | 'auto'
  signal?: AbortSignal
}

const MOST_TICKETS = 50

/** All that the premiere tab lists for the signed-in person. */
export async function fetchPremiereHub(request: PremiereHubRequest = {}): Promise<LaunchResult<PremiereHub>> {
  const { limit = 20, afterStartsAt, afterPremiereId, ticketTab, signal } = request
  // Refused before a request is made: 0, 51 and 2.5 all end here.
  if (!Number.isInteger(limit) || limit < 1 || limit > MOST_TICKETS)
    return launchFailure('invalid', 'hub_limit_invalid')
  const isFirstPage = afterStartsAt === undefined && afterPremiereId === undefined
  // Half a cursor is not a first page: with just one of the two fields set, the schema fails and
  // nothing is sent.
  if (!isFirstPage && !v.is(hubCursorSchema, { afterStartsAt, afterPremiereId })) {
    return launchFailure('invalid', 'hub_cursor_invalid')
  }
  try {
    const path = withQuery('/api/v1/premiere-hub', { limit, afterStartsAt, afterPremiereId, ticketTab })
    const hub = decodePremiereHub((await getConsumerApiClient().request(path, { responseMode: 'raw', signal })).data)
    // A reply that arrived but can't be read is told apart from a request that failed, which ends
    // in the catch.
    return hub ? { ok: true, data: hub } : launchFailure('decode', 'hub_decode_failed')
  } catch (error) {
    return toHubFailure(error)
  }
}

interface TicketsReading {
  ticketTab: TicketTab | 'auto'
  /** How many tickets there should be in the end. */
  rowCount: number
  /** What is shown, for the tickets that stand below it. */
  above?: PremiereHubSections
  signal: AbortSignal
}
type HubPage = HubTicketPage & { hub: PremiereHub }

/** The premiere tab with so many tickets. When tickets change their tab meanwhile, all are read from the top. */
export async function readPremiereHub({
  ticketTab,
  rowCount,
  above: sections,
  signal,
}: TicketsReading): Promise<LaunchResult<PremiereHub>> {
  const page = sections && { ...sections.tickets, hub: { serverNow: '', sections } }
  const answer = await readRows<HubPage, Failure<LaunchFailureKind>>(
    {
      keyOf: ({ ticketId }) => ticketId,
      // Compared as text, so a new selected tab, a new nextChangeAt or a screening count going
      // from 2 to 1 is a move. Two missing summaries count as equal.
      hasMoved: ({ tabSummary: before }, { tabSummary: now }) => JSON.stringify(before) !== JSON.stringify(now),
      async read({ cursor, before, rowCount: wanted }) {
        // With "auto" the server picks the tab for the first page. Further pages name the tab it
        // picked, so that tickets of two tabs can't mix when its choice changes in between.
        const reply = await fetchPremiereHub({
          ...cursor,
          limit: limitFor(wanted, MOST_TICKETS),
          ticketTab: before?.tabSummary?.selected ?? ticketTab,
          signal,
        })
        if (!reply.ok) return reply
        const { serverNow, sections: read } = reply.data
        // A page without a summary takes over the one before it; otherwise its absence would look
        // like a move.
        const { hasMore, nextCursor, tabSummary = before?.tabSummary } = read.tickets
        // Of further pages only the tickets count.
        const hub = { serverNow, sections: before?.hub.sections ?? read }
        // From here on the cursor alone tells whether there is more, and the final hasMore is
        // derived from it. A reply with hasMore true but no cursor ends as false, since there is
        // no place to read on from.
        return { ok: true, data: { ...read.tickets, tabSummary, nextCursor: hasMore ? nextCursor : null, hub } }
      },
    },
    { rowCount, above: page && { ...page, page }, isWanted: () => !signal.aborted },
  )
  if (!answer.ok) return answer
  const { hub, ...tickets } = answer.data
  return {
    ok: true,
    data: { ...hub, sections: { ...hub.sections, tickets: { ...tickets, hasMore: tickets.nextCursor !== null } } },
  }
}

export function toHubFailure(error: unknown) {
  const message = error instanceof Error ? error.message : ''
  // A thrown value that isn't an Error, or one with an empty message, gets the fixed code instead.
  const failure = launchFailure(isAbortedRequest(error) ? 'aborted' : 'network', message || 'hub_request_failed')
  return { ...failure, status: failureFacts(error).status }
}
