/*
 * Answers with everything the hub page of a signed-in person shows. The world's evenings are
 * sorted once by their start, the person's seats are picked from them, and the sections about
 * evenings are filtered out of these two lists, so they keep that order. No state is stored for
 * this: `placeAt` works it out from the clock at the moment of asking. Tickets alone come in
 * pages, steered by the query of the address.
 */
import type { premiereHubSchema } from '@/features/launch/hub/premiere-hub-records'
import { TICKET_TABS, ticketTabOf, type TicketTab } from '@/features/launch/hub/premiere-hub-records'
import type { Person } from '../people'
import type { Reply } from '../replies'
import { signedIn, type Call, type Routes } from '../router'
import { bringPremieresTo, eligibleDramasOf } from './applications/own-premieres'
import { eveningsOf, isoTime, placeAt, type Evening, type Ticket } from './evening'
import { ticketNumberOf } from './ticket-routes'
import { nextStep, opensAtMs, ticketOf } from './tickets'

type Hub = Reply<typeof premiereHubSchema>

interface Seat {
  evening: Evening
  ticket: Ticket
}

const all = <Item>(items: Item[]) => ({ items, hasMore: false })
/**
 * Reads the clock at each call, so an answer depends on the moment and must not be kept for later.
 */
const stateOf = (evening: Evening) => placeAt(evening, Date.now()).state
const tabOf = ({ evening }: Seat): TicketTab => ticketTabOf(stateOf(evening))

/**
 * One `nowMs` serves both the state and the button, so that the two agree even at the very moment
 * of a change.
 */
function describeTicket({ evening, ticket }: Seat): Hub['sections']['tickets']['items'][number] {
  const nowMs = Date.now()
  const { state, endsAtMs } = placeAt(evening, nowMs)
  const { entryAction, entryLabel } = nextStep(evening, ticket, nowMs)
  return {
    premiereId: evening.premiereId,
    title: evening.title,
    startsAt: isoTime(evening.startsAtMs),
    ticketId: ticket.ticketId,
    displayTicketNo: ticketNumberOf(ticket),
    ticketState: ticket.state,
    premiereState: state,
    entryAction,
    entryLabel,
    checkInOpensAt: isoTime(opensAtMs(evening)),
    checkInClosesAt: isoTime(endsAtMs),
  }
}

/** When the next ticket moves to another tab, or gets another button. */
function nextChangeOf(seats: readonly Seat[]): string | null {
  const nowMs = Date.now()
  // Three moments for each seat: when check-in opens, when the evening begins and when it ends.
  const moments = seats.flatMap(({ evening }) => [
    opensAtMs(evening),
    evening.startsAtMs,
    placeAt(evening, nowMs).endsAtMs,
  ])
  // `placeAt` counts a moment as reached when it equals now, so only later ones are still to come.
  // Without any, `Math.min` gives Infinity, which becomes null below.
  const next = Math.min(...moments.filter((ms) => ms > nowMs))
  return Number.isFinite(next) ? isoTime(next) : null
}

/**
 * Without `ticketTab` it pages through all seats and leaves the tab summary out; with it, through
 * the seats of one tab. `total` counts all seats in both cases.
 */
function listTickets(seats: readonly Seat[], { searchParams }: URL): Hub['sections']['tickets'] {
  const wanted = searchParams.get('ticketTab')
  const count = (tab: TicketTab): number => seats.filter((seat) => tabOf(seat) === tab).length
  const counts = { screening: count('screening'), pending: count('pending'), ended: count('ended') }
  // A tab that does not exist gives way to the first one with tickets in it, and to `pending` when
  // there are no tickets at all.
  const selected = TICKET_TABS.find((tab) => tab === wanted) ?? TICKET_TABS.find((tab) => counts[tab]) ?? 'pending'
  const listed = wanted ? seats.filter((seat) => tabOf(seat) === selected) : seats
  const after = searchParams.get('afterPremiereId')
  // The page starts behind the ticket that was last seen. An id that is not in the list gives -1 +
  // 1 = 0, so reading begins at the front again.
  const start = after ? listed.findIndex(({ evening }) => evening.premiereId === after) + 1 : 0
  const end = start + Number(searchParams.get('limit') ?? 20)
  // The cursor names the last ticket of this page, and only if more follow: of 45 tickets with a
  // limit of 20, the first page ends at index 19, and the next one starts at 20. The third has end
  // 60 and gets no cursor.
  const last = end < listed.length ? listed[end - 1]?.evening : undefined
  return {
    items: listed.slice(start, end).map(describeTicket),
    hasMore: Boolean(last),
    nextCursor: last ? { afterStartsAt: isoTime(last.startsAtMs), afterPremiereId: last.premiereId } : null,
    total: seats.length,
    ...(wanted && { tabSummary: { selected, counts, nextChangeAt: nextChangeOf(seats) } }),
  }
}

function describeHub({ world, url }: Call, account: Person): Hub {
  // Has to run before the evenings are read below, or what it brings would not show in this
  // answer.
  bringPremieresTo(world, account.userId)
  const eligible = eligibleDramasOf(world, account.userId)
  const evenings = [...eveningsOf(world).values()].sort((a, b) => a.startsAtMs - b.startsAtMs)
  // An evening for which the person has no ticket gives an empty list and so drops out.
  const seats = evenings.flatMap((evening) => {
    const ticket = ticketOf(evening, account)
    return ticket ? [{ evening, ticket }] : []
  })
  const describe = ({ premiereId, title, startsAtMs }: Evening) => ({
    premiereId,
    title,
    startsAt: isoTime(startsAtMs),
  })
  // Takes all evenings unless it is given a shorter list, as for those of the person's own.
  const inState = <State extends string>(state: State, from = evenings) =>
    from
      .filter((evening) => stateOf(evening) === state)
      .map((evening) => ({ ...describe(evening), state, deadlineAt: null }))
  const reserved = seats.filter(({ ticket }) => ticket.source === 'reservation').map(({ evening }) => evening)
  return {
    serverNow: isoTime(Date.now()),
    sections: {
      today: all(inState('live')),
      upcoming: all(inState('scheduled')),
      replay: all(inState('ended')),
      reservations: all(
        reserved.flatMap((evening) => {
          // Reservations for evenings that are still gathering support, are over or were cancelled
          // are left out here; their tickets are still in the `tickets` section.
          const state = stateOf(evening)
          return state === 'scheduled' || state === 'live' ? [{ ...describe(evening), state }] : []
        }),
      ),
      tickets: listTickets(seats, url),
      eligible: all(eligible.map(({ assetId, title }) => ({ dramaId: assetId, title }))),
      applications: all([]),
      scheduled: all(
        inState(
          'scheduled',
          evenings.filter(({ ownerId }) => ownerId === account.userId),
        ),
      ),
    },
  }
}

export const premiereHubRoutes: Routes = {
  'GET /api/v1/premiere-hub': signedIn((call) => Response.json(describeHub(call, call.account))),
}
