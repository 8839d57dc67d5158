/*
 * Holds a made-up ticket and the lobby view built from it.
 */
import { buildLobbyTicketView, SAMPLE_SEAT_COUNTS } from '@/features/launch/lobby/lobby-ticket-view'
import type { PremiereTicket } from '@/features/launch/tickets/entry-records'

/**
 * Both exports use these fields, so the hall and the ticket name the same drama, owner and seat.
 */
const seat = { dramaTitle: '十八岁那年的雨', ownerName: '许小满', zone: '亲友团席', seatCode: 'B-08' }

export const SAMPLE_EVENING = buildLobbyTicketView({ ticket: seat, counts: SAMPLE_SEAT_COUNTS })

/**
 * The times agree with the state: checked in at 12:20, not yet seated, start at 12:25.
 */
export const SAMPLE_TICKET: PremiereTicket = {
  ticketId: 'premiere-v3-lab-ticket',
  premiereId: 'premiere-v3-lab',
  displayTicketNo: 'NO-V3-001',
  ...seat,
  source: 'assist',
  state: 'checked_in',
  revision: 2,
  correlationId: 'premiere-v3-lab-correlation',
  issuedAt: '2026-08-30T12:00:00+08:00',
  opensAt: '2026-08-30T12:20:00+08:00',
  checkedInAt: '2026-08-30T12:20:00+08:00',
  seatedAt: null,
  slotLabel: '8月30日 12:25',
  startsAt: '2026-08-30T12:25:00+08:00',
  closesAt: '2026-08-30T12:25:00+08:00',
}
