/*
 * Describes the hub reply as valibot schemas and derives the types from them, so that the two
 * can't drift apart. The entry schemas share the fields of a premiere where they have one, and are
 * put into lists with a hasMore flag; the tickets add a cursor, a total and an optional summary of
 * the tabs. Next to the decoder stand a rule that gives a ticket its tab by state and a maker of
 * empty sections, which other code uses to fill in what it has no data for.
 */
import * as v from 'valibot'
import { decodeOrNull, readableEntries, wholeNumber } from '@/lib/decode'
import { strictId, strictInstant, strictText, toldEntryAction, toldPremiereState, toldTicketState } from '../wire-rules'

const premiereFields = { premiereId: strictId, title: strictText, startsAt: strictInstant }
/**
 * May be null, but an entry that lacks the key altogether can't be read.
 */
const deadlineAt = v.nullable(strictInstant)

const publicPremiereSchema = v.object({
  ...premiereFields,
  state: v.picklist(['scheduled', 'live', 'ended']),
  deadlineAt,
})
/**
 * A state outside the list makes the entry unreadable, so an ended premiere drops out of the
 * reservations without costing the rest of the hub.
 */
const reservationSchema = v.object({ ...premiereFields, state: v.picklist(['scheduled', 'live']) })
const applicationSchema = v.object({
  ...premiereFields,
  state: v.picklist(['booking', 'scheduled']),
  deadlineAt,
})
const eligibleDramaSchema = v.object({ dramaId: strictText, title: strictText })

const ticketSchema = v.object({
  ...premiereFields,
  ticketId: strictId,
  displayTicketNo: strictText,
  premiereState: toldPremiereState,
  ticketState: toldTicketState,
  entryAction: toldEntryAction,
  /** What the server calls this action. */
  entryLabel: strictText,
  checkInOpensAt: strictInstant,
  checkInClosesAt: strictInstant,
})

/** The time goes back to the server letter for letter. */
export const hubCursorSchema = v.object({
  afterStartsAt: v.pipe(
    v.string(),
    v.check((text) => v.is(strictInstant, text)),
  ),
  afterPremiereId: strictId,
})

/** Being shown, still to come, or over. */
export const TICKET_TABS = ['screening', 'pending', 'ended'] as const
export type TicketTab = (typeof TICKET_TABS)[number]

/**
 * The counts have a key of their own for each tab, so a tab added to TICKET_TABS needs one here as
 * well.
 */
const tabSummarySchema = v.object({
  selected: v.picklist(TICKET_TABS),
  counts: v.object({ screening: wholeNumber, pending: wholeNumber, ended: wholeNumber }),
  nextChangeAt: v.nullable(strictInstant),
})

const ticketPageSchema = v.pipe(
  v.object({
    items: readableEntries(ticketSchema),
    hasMore: v.boolean(),
    nextCursor: v.nullish(hubCursorSchema, null),
    /** Of all tabs. */
    total: wholeNumber,
    tabSummary: v.optional(tabSummarySchema),
  }),
  v.check(({ total, tabSummary }) => {
    // Without a summary the total stands in as the only count, and a total of 6 passes as 6 + 0 +
    // 0 <= 6.
    const { screening, pending, ended } = tabSummary?.counts ?? { screening: total, pending: 0, ended: 0 }
    // A total above the sum is accepted, a total below it fails the page and with it the hub.
    return screening + pending + ended <= total
  }),
)

/**
 * These lists carry no cursor: hasMore says that there is more, but not where to read on.
 */
const listOf = <Item extends v.GenericSchema>(item: Item) =>
  v.object({ items: readableEntries(item), hasMore: v.boolean() })

/**
 * Keys that v.object doesn't know are dropped, so a new section from the server does no harm. If
 * one of these eight is missing, the whole reply is refused.
 */
export const premiereHubSchema = v.object({
  serverNow: strictInstant,
  sections: v.object({
    today: listOf(publicPremiereSchema),
    upcoming: listOf(publicPremiereSchema),
    replay: listOf(publicPremiereSchema),
    reservations: listOf(reservationSchema),
    tickets: ticketPageSchema,
    eligible: listOf(eligibleDramaSchema),
    applications: listOf(applicationSchema),
    scheduled: listOf(applicationSchema),
  }),
})

/**
 * Readonly reaches only the top level here; the compiler still lets the lists inside the sections
 * be changed.
 */
export type PremiereHub = Readonly<v.InferOutput<typeof premiereHubSchema>>
export type PremiereHubSections = PremiereHub['sections']
export type HubTicket = Readonly<v.InferOutput<typeof ticketSchema>>
export type HubTicketPage = Readonly<v.InferOutput<typeof ticketPageSchema>>
export type HubCursor = Readonly<v.InferOutput<typeof hubCursorSchema>>
export type HubTabSummary = Readonly<v.InferOutput<typeof tabSummarySchema>>
export type PublicPremiereItem = Readonly<v.InferOutput<typeof publicPremiereSchema>>
export type ReservationItem = Readonly<v.InferOutput<typeof reservationSchema>>
export type ApplicationItem = Readonly<v.InferOutput<typeof applicationSchema>>
export type EligibleDrama = Readonly<v.InferOutput<typeof eligibleDramaSchema>>

/** Only entries that can't be read are left out. Any other rule broken, and there is no hub. */
export const decodePremiereHub = (reply: unknown): PremiereHub | null => decodeOrNull(premiereHubSchema, reply)

/** For pages of tickets without a summary: those hold tickets of every tab. */
export function ticketTabOf(premiereState: string): TicketTab {
  if (premiereState === 'live') return 'screening'
  // A state that isn't named here counts as pending. Its ticket is then treated as one that may
  // still change, not as one that is over.
  return premiereState === 'ended' || premiereState === 'cancelled' ? 'ended' : 'pending'
}

export function emptyPremiereHubSections(): PremiereHubSections {
  // A function and not a shared constant, so that each section gets an items array of its own.
  const nothing = () => ({ items: [], hasMore: false })
  return {
    today: nothing(),
    upcoming: nothing(),
    replay: nothing(),
    reservations: nothing(),
    tickets: { ...nothing(), nextCursor: null, total: 0 },
    eligible: nothing(),
    applications: nothing(),
    scheduled: nothing(),
  }
}
