/*
 * Turns a ticket that may be partial or absent into text and numbers ready to be shown. Strings
 * pass through filledOr and counts through countOf, so gaps become placeholders or 0; startsAt
 * alone may stay null. LobbyTicketView is derived from what the builder returns, so a field added
 * there reaches the type as well.
 */
import type { PremiereTicket } from '../tickets/entry-records'

export interface SeatCounts {
  guest: number
  family: number
  audience: number
}

interface LobbyTicketSource {
  ticket?: Partial<PremiereTicket> | null
  creatorName?: string | null
  counts?: Partial<Record<keyof SeatCounts, unknown>> | null
  blessings?: readonly unknown[] | null
}

export type LobbyTicketView = Readonly<ReturnType<typeof buildLobbyTicketView>>

export const SAMPLE_SEAT_COUNTS: Readonly<SeatCounts> = { guest: 4, family: 19, audience: 42 }

const TIERS: Readonly<Record<string, string>> = { reservation: '预约票', assist: '亲友团票' }

/**
 * Blank text counts as missing: ' ' trims to '', which is falsy, so the placeholder is taken.
 */
const filledOr = (text: unknown, placeholder: string): string =>
  (typeof text === 'string' && text.trim()) || placeholder
const countOf = (value: unknown): number => (Number.isInteger(value) ? Math.max(0, Number(value)) : 0)

/** What the invitation, the carpet and the theater say of a ticket, with words for all that isn't known yet. */
export function buildLobbyTicketView({ ticket, creatorName, counts, blessings }: LobbyTicketSource = {}) {
  // A missing start becomes '', which Date.parse reads as NaN, so the view says null.
  const startsAt = filledOr(ticket?.startsAt, '')
  return {
    dramaTitle: filledOr(ticket?.dramaTitle, '首映作品'),
    creatorName: filledOr(creatorName, '主创'),
    guestName: filledOr(ticket?.ownerName, '观众'),
    ticketTier: TIERS[ticket?.source ?? ''] ?? '观礼票',
    seatLabel: filledOr(ticket?.zone, '席位待确认'),
    seatCode: filledOr(ticket?.seatCode, '座位待确认'),
    startsAt: Number.isNaN(Date.parse(startsAt)) ? null : startsAt,
    counts: { guest: countOf(counts?.guest), family: countOf(counts?.family), audience: countOf(counts?.audience) },
    blessings: (blessings ?? []).map((text) => filledOr(text, '')).filter(Boolean),
  }
}
