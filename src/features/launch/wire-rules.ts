import * as v from 'valibot'
import { isStrictInstant } from '@/lib/date-time'
import { decodeOrNull, wordOr } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import type { Result } from '@/lib/result'
import { exactStringOrNull, safeIdOrNull } from '@/lib/safe-id'

/** A premiere only moves on in this order. */
export const PREMIERE_STATES = ['booking', 'scheduled', 'live', 'ended', 'cancelled'] as const
export type PremiereState = (typeof PREMIERE_STATES)[number]

export const TICKET_STATES = ['issued', 'checked_in', 'seated'] as const
export type TicketState = (typeof TICKET_STATES)[number]

/** People hear why they wait, and that they needn't press anything. */
export const NO_NETWORK = '网络异常，恢复后会自动继续'

/** What the holder of a ticket may do next. */
export const ENTRY_ACTIONS = ['detail', 'check_in', 'enter', 'replay', 'unavailable'] as const
export type EntryAction = (typeof ENTRY_ACTIONS)[number]

// As the server tells of a premiere or a ticket. What is in a new state is under way, and can be looked at.
export const toldPremiereState = wordOr(PREMIERE_STATES, 'scheduled')
export const toldTicketState = wordOr(TICKET_STATES, 'issued')
export const toldEntryAction = wordOr(ENTRY_ACTIONS, 'detail')

/** Where a ticket's own state is new, its times tell how far its holder has come. */
export function readTicketState<Ticket extends { state: string; checkedInAt: string | null; seatedAt: string | null }>(
  ticket: Ticket,
): Omit<Ticket, 'state'> & { state: TicketState } {
  const { state, checkedInAt, seatedAt } = ticket
  const reached = seatedAt ? 'seated' : checkedInAt ? 'checked_in' : 'issued'
  return { ...ticket, state: TICKET_STATES.find((known) => known === state) ?? reached }
}

/** `invalid`: refused before anything was sent. `access`: not for this person. */
export type LaunchFailureKind = 'invalid' | 'decode' | 'network' | 'aborted' | 'access'
export type LaunchResult<T> = Result<T, LaunchFailureKind>

export const launchFailure = (kind: LaunchFailureKind, message: string) => ({ ok: false as const, kind, message })

/** Of the server's calls about one premiere. */
export const premierePath = (premiereId: string, rest: string): string =>
  `/api/v1/premieres/${encodeURIComponent(premiereId)}/${rest}`

/** The page that asked has given it up, or somebody else is signed in by now. */
export function isAbortedRequest(error: unknown): boolean {
  const { code, name } = isObjectRecord(error) ? error : {}
  return code === 'aborted' || name === 'AbortError'
}

const isPlainText = (text: string): boolean => exactStringOrNull(text) !== null
const isPlainId = (text: string): boolean => safeIdOrNull(text) !== null

/** Taken as it is or not at all: nothing is trimmed. */
export const strictText = v.pipe(v.string(), v.check(isPlainText))
export const strictId = v.pipe(v.string(), v.check(isPlainId))
/** Grows with every change of a ticket. */
export const strictRevision = v.pipe(v.number(), v.integer(), v.gtValue(0))

const threeDigits = (instant: string): string =>
  instant.replace(/\.(\d+)/, (_, fraction: string) => `.${fraction.slice(0, 3).padEnd(3, '0')}`)

/** A moment on the calendar with its seconds, in the zone that it was written in. */
export const strictInstant = v.pipe(v.string(), v.check(isStrictInstant), v.transform(threeDigits))

export const parseStrictId = (value: unknown): string | null => safeIdOrNull(value)
export const parseStrictText = (value: unknown): string | null => exactStringOrNull(value)
export const parseStrictInstant = (value: unknown): string | null => decodeOrNull(strictInstant, value)

export type KnownPremiereState = PremiereState | 'draft' | 'unknown'

/** Lists of one's own premieres also know drafts. */
export const normalizePremiereState = (value: unknown): KnownPremiereState =>
  [...PREMIERE_STATES, 'draft' as const].find((state) => state === value) ?? 'unknown'
