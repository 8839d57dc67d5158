import type { PremiereTicket } from '../tickets/entry-records'

/** How far somebody has walked from the hall to the theater. */
export type LobbyStep = 'lobby' | 'ticket' | 'torn' | 'walking' | 'entered'
export type LobbyPhase = 'checking' | 'blocked' | LobbyStep
export type LobbyEvent = 'show-ticket' | 'tear' | 'tear-complete' | 'walk-complete' | 'walk-back'

/** All that is known. What is shown and what is asked next follows from it, and is kept nowhere. */
export interface LobbyFacts {
  readonly ticket: PremiereTicket | null
  readonly step: LobbyStep
  /** Only its answer or leaving ends this wish. */
  readonly wantsIn: boolean
  /** The ticket may have changed. */
  readonly doubt: boolean
  /** The server has said no to what this ticket's holder wanted last, and the message says so. */
  readonly refused: boolean
  /** On the monotonic clock; Infinity until the page is shown again. */
  readonly notBeforeMs: number
  readonly message: string | null
}

export const firstLobbyFacts = (): LobbyFacts => ({
  ticket: null,
  step: 'lobby',
  wantsIn: false,
  doubt: false,
  refused: false,
  notBeforeMs: 0,
  message: null,
})

export const isIn = (ticket: PremiereTicket | null): ticket is PremiereTicket =>
  ticket !== null && ticket.state !== 'issued'

export const lobbyPhase = ({ ticket, step, message }: LobbyFacts): LobbyPhase =>
  isIn(ticket) ? step : message ? 'blocked' : 'checking'

/** Who isn't in yet gets no further once the premiere is called off, whatever they were told before. */
export const afterCancelling = (facts: LobbyFacts): LobbyFacts =>
  isIn(facts.ticket) ? facts : { ...facts, message: '这场首映礼已取消' }

export type LobbyAsk = 'ticket' | 'check-in' | 'seat' | 'room'

export function nextAsk(facts: LobbyFacts): { ask: LobbyAsk; atMs: number } | null {
  const { ticket, wantsIn, doubt, refused, notBeforeMs } = facts
  if (wantsIn && isIn(ticket)) return { ask: ticket.state === 'seated' ? 'room' : 'seat', atMs: notBeforeMs }
  if (!ticket || doubt) return { ask: 'ticket', atMs: notBeforeMs }
  return isIn(ticket) || refused ? null : { ask: 'check-in', atMs: notBeforeMs }
}

/** The first ticket that is in tells where its holder stands. Later ones change nothing about that. */
export function takeTicket(facts: LobbyFacts, ticket: PremiereTicket, isOwnCheckIn = false): LobbyFacts {
  // Another phone has done what was refused here.
  const refused = facts.refused && RANKS[ticket.state] <= RANKS[facts.ticket?.state ?? 'issued']
  const firstStep = isOwnCheckIn ? 'ticket' : ticket.state === 'seated' ? 'entered' : 'lobby'
  return {
    ...facts,
    ticket,
    step: isIn(ticket) && !isIn(facts.ticket) ? firstStep : facts.step,
    doubt: false,
    refused,
    message: refused ? facts.message : null,
  }
}

const RANKS = { issued: 0, checked_in: 1, seated: 2 }

export function hasGoneBack(before: PremiereTicket | null, now: PremiereTicket): boolean {
  return before !== null && RANKS[now.state] < RANKS[before.state]
}

const STEPS: Record<LobbyEvent, readonly [from: LobbyStep, to: LobbyStep]> = {
  'show-ticket': ['lobby', 'ticket'],
  tear: ['ticket', 'torn'],
  'tear-complete': ['torn', 'walking'],
  'walk-complete': ['walking', 'entered'],
  'walk-back': ['walking', 'lobby'],
}

/** The same record when the event has nothing to do with where somebody stands. */
export function walkOn(facts: LobbyFacts, event: LobbyEvent): LobbyFacts {
  const [from, to] = STEPS[event]
  return lobbyPhase(facts) === from ? { ...facts, step: to } : facts
}
