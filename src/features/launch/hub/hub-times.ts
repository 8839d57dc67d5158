import { serverNowMs } from '@/platform/clock'
import { ticketTabOf, type HubTicket, type HubTicketPage, type PremiereHub } from './premiere-hub-records'

/** How soon is asked again while something runs whose next change nobody knows, and after a failure. */
export const HUB_REFRESH_INTERVAL_MS = 15_000
const LEAST_DELAY_MS = 250
/** Timers count no further. */
const MOST_DELAY_MS = 2_147_000_000

type TicketsAtTime = Pick<PremiereHub, 'serverNow'> & { sections: Pick<PremiereHub['sections'], 'tickets'> }

const isOver = ({ premiereState }: HubTicket): boolean => ticketTabOf(premiereState) === 'ended'

/** When the tickets may next look different; null when nobody knows. */
export function hubChangeAtMs({ serverNow, sections: { tickets } }: TicketsAtTime): number | null {
  const { tabSummary, items } = tickets
  const moments = tabSummary
    ? [Date.parse(tabSummary.nextChangeAt ?? '')]
    : items
        .filter((ticket) => !isOver(ticket))
        .flatMap(({ startsAt, checkInOpensAt, checkInClosesAt }) => [startsAt, checkInOpensAt, checkInClosesAt])
        .map((moment) => Date.parse(moment))
        .filter((ms) => ms > Date.parse(serverNow))
  const nextMs = Math.min(...moments)
  return Number.isFinite(nextMs) ? nextMs : null
}

export const clampDelay = (ms: number): number => Math.min(Math.max(LEAST_DELAY_MS, ms), MOST_DELAY_MS)

/** Null when there is nothing to wait for. */
export function hubRefreshDelay(hub: TicketsAtTime): number | null {
  const changeAtMs = hubChangeAtMs(hub)
  if (changeAtMs !== null) return clampDelay(changeAtMs - serverNowMs())
  const { items, tabSummary } = hub.sections.tickets
  const hasBegun = ({ premiereState, startsAt }: HubTicket): boolean =>
    premiereState === 'live' || (premiereState === 'scheduled' && Date.parse(startsAt) <= serverNowMs())
  const isWaiting = Boolean(tabSummary && tabSummary.counts.screening + tabSummary.counts.pending > 0)
  return isWaiting || items.some(hasBegun) ? HUB_REFRESH_INTERVAL_MS : null
}

/** What is left to be trusted once the others may have changed. */
export function expireTicketPage({ items }: HubTicketPage): HubTicketPage {
  const ended = items.filter(isOver)
  return { items: ended, total: ended.length, hasMore: false, nextCursor: null }
}
