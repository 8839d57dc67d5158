/*
 * Decodes the state of an interview's handoff, lays down the commands that can be given to it, and
 * mixes the handoff's own history into the rows of the chat. The decoded history is what
 * mergeHandoffHistory takes; it places entries by timestamp and leaves out ids that the chat
 * already shows.
 */
import * as v from 'valibot'
import { decodeOrNull, filled, instant, lenient, listOrEmpty } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'

const filledIfGiven = lenient(filled)
/**
 * An invitation is passed on only when the status is completed; otherwise the key is left out
 * altogether, not set to undefined.
 */
const handoffSchema = v.pipe(
  v.object({
    status: v.picklist([
      'interview',
      'awaiting_confirmation',
      'preparing',
      'ready_to_start',
      'organizing',
      'completed',
      'failed',
    ]),
    questionId: filledIfGiven,
    authorizationId: filledIfGiven,
    projectId: filledIfGiven,
    notice: filledIfGiven,
    architectInvitationId: lenient(v.pipe(v.string(), v.regex(/^[\w.:-]{1,160}$/))),
    storyline: lenient(listOrEmpty(filled)),
    characters: lenient(listOrEmpty(v.object({ name: v.pipe(v.string(), v.trim()), text: filled }))),
    history: lenient(
      listOrEmpty(
        v.object({
          id: filled,
          text: filled,
          role: v.picklist(['assistant', 'user']),
          createdAt: instant,
        }),
      ),
    ),
  }),
  v.transform(({ architectInvitationId, ...handoff }) => ({
    ...handoff,
    ...(handoff.status === 'completed' && architectInvitationId && { architectInvitationId }),
  })),
)

/** An interview on its way to a story: ended, prepared and organised by the server. */
export type M2Handoff = v.InferOutput<typeof handoffSchema>

/**
 * Throws instead of giving null, so a caller can't take a missing or malformed m2 for an empty
 * handoff.
 */
export function decodeM2Handoff(reply: unknown): M2Handoff {
  const handoff = decodeOrNull(handoffSchema, isObjectRecord(reply) ? reply.m2 : undefined)
  if (!handoff) throw new Error('creation_m2_handoff_invalid')
  return handoff
}

/**
 * Answers to a question must name it. An authorizationId may be missing, and a retry carries no
 * text.
 */
export type M2Command =
  | { action: 'finish' | 'finish_and_organize' | 'continue'; questionId: string; text: string }
  | { action: 'cancel' | 'start'; authorizationId?: string; text: string }
  | { action: 'ask'; text: string }
  | { action: 'retry'; authorizationId?: string }

interface Row {
  id: string
  timestamp: number
}
type HistoryEntry = NonNullable<M2Handoff['history']>[number]
type HistoryRow = Row & { role: 'assistant' | 'user'; content: string }

/**
 * Keyed by the entry object, not by its id, so a history that is decoded again gives new rows.
 * Entries that nothing holds any more can go together with their rows.
 */
const knownRows = new WeakMap<HistoryEntry, HistoryRow>()

/** The same entry always gives the same row, which is then drawn only once. */
function rowOf(entry: HistoryEntry): HistoryRow {
  const { id, role, text, createdAt } = entry
  const row = knownRows.get(entry) ?? { id, role, content: text, timestamp: Date.parse(createdAt) }
  knownRows.set(entry, row)
  return row
}

/** Puts the handoff's own words among the rows of the chat. */
export function mergeHandoffHistory<Message extends Row>(
  messages: readonly Message[],
  history: M2Handoff['history'] = [],
): (Message | HistoryRow)[] {
  // A copy, as splice below would otherwise change the caller's list.
  const rows: (Message | HistoryRow)[] = [...messages]
  for (const entry of history) {
    const row = rowOf(entry)
    // This also sees rows put in by the loop itself, so an id that comes twice in the history is
    // shown once.
    if (rows.some(({ id }) => id === row.id)) continue
    // Equal times go behind: among 10, 20 and 30, a new row of 20 lands right before 30, so
    // entries of one moment keep their order.
    const later = rows.findIndex(({ timestamp }) => timestamp > row.timestamp)
    rows.splice(later < 0 ? rows.length : later, 0, row)
  }
  return rows
}
