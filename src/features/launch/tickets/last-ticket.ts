import { createLastAnswer } from '@/api/read-after-change'

interface TicketStanding {
  ticketId: string
  revision: number
}

const last = createLastAnswer<TicketStanding>('/api/v1/premieres')

/** The server's answer when somebody goes in, or takes their seat. */
export const noteTicket = ({ ticketId, revision }: TicketStanding): void => last.note({ ticketId, revision })

/** Whether a ticket, as it was read, knows of that. */
export const hasLastStep = (ticket: TicketStanding): boolean =>
  last.isKnown(({ ticketId, revision }) => (ticket.ticketId === ticketId ? ticket.revision >= revision : undefined))
