/*
 * Keeps one record per invitation, owner and service for an answer that was sent, so that its fate
 * can be settled later. Changes go through the journal: a callback gets the stored value and
 * decides whether to replace it, remove it or leave it. A record is written before sending,
 * confirm swaps its text for the receipt, and clear removes it. Reading also strips a text that is
 * too old, while the ids stay.
 */
import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import { hasOutlived } from '@/platform/clock'
import { createSerialJournalStore, type JournalDecision } from '@/platform/serial-journal-store'
import { storage } from '@/platform/storage'
import type { AnswerReceipt } from './answer-receipt'
import type { InterviewScope } from './interview-scope'

const KEY_PREFIX = 'lumo.interview.pending.v1.'
/** The words of an answer that was sent stay on the phone no longer than this. */
const TEXT_LIFE_MS = 24 * 3_600_000
/** Each of these gives the right to answer: none may be stored. */
const SECRETS = ['capability', 'token', 'capabilityToken']

/**
 * requestId takes 16 to 96 letters, digits, underscores or hyphens. receipt is accepted as it is,
 * without a check of its form.
 */
const recordSchema = v.object({
  version: v.literal(1),
  inviteId: v.string(),
  invitationId: nonEmpty,
  interviewId: nonEmpty,
  questionId: nonEmpty,
  requestId: v.pipe(v.string(), v.regex(/^[\w-]{16,96}$/)),
  ownerScope: v.string(),
  serviceScope: v.string(),
  createdAt: v.number(),
  serverCreatedAt: v.optional(v.number()),
  text: v.optional(v.string()),
  /** Once the server has confirmed the answer. */
  receipt: v.optional(v.unknown()),
})

/** An answer that was sent, written down before it leaves. One that was lost on the way is found again by it. */
export type AnswerRecoveryRecord = v.InferOutput<typeof recordSchema>

/**
 * The parts are encoded as a JSON array so that their borders stay clear: owner "a" with id "b,c"
 * and owner "a,b" with id "c" get different keys, where joining by commas would give the same one.
 */
export const answerRecoveryKey = (inviteId: string, { serviceScope, ownerScope }: InterviewScope): string =>
  KEY_PREFIX + encodeURIComponent(JSON.stringify([serviceScope, ownerScope, inviteId]))

export function isAnswerRecoveryRecord(
  value: unknown,
  inviteId: string,
  scope: InterviewScope,
): value is AnswerRecoveryRecord {
  // v.is lets unknown fields pass, so a secret in the record has to be looked for by name.
  return (
    v.is(recordSchema, value) &&
    value.inviteId === inviteId &&
    value.ownerScope === scope.ownerScope &&
    value.serviceScope === scope.serviceScope &&
    SECRETS.every((name) => !(name in value))
  )
}

/**
 * Nothing stored gives null, but a record that doesn't fit throws. Giving null for it would make
 * an answer that may have been sent look like none, and write would then replace it.
 */
function normalize(stored: unknown, inviteId: string, scope: InterviewScope): AnswerRecoveryRecord | null {
  if (stored === null || stored === undefined || stored === '') return null
  if (!isAnswerRecoveryRecord(stored, inviteId, scope)) throw new Error('interview recovery record unavailable')
  return withoutOldText(stored)
}

/**
 * Gives back the very same object when nothing is dropped. The callers compare by identity to see
 * whether there is anything to write.
 */
const withoutOldText = (record: AnswerRecoveryRecord): AnswerRecoveryRecord =>
  record.text !== undefined && hasOutlived(TEXT_LIFE_MS, record.createdAt, record.serverCreatedAt)
    ? withoutText(record)
    : record

const withoutText = ({ text: _text, ...record }: AnswerRecoveryRecord): AnswerRecoveryRecord => record

const IDENTITY = ['requestId', 'invitationId', 'interviewId', 'questionId', 'createdAt'] as const

/**
 * Texts count as different only when both are there. Stored "Hi" matches the same ids without a
 * text, which is what confirm writes, but not the same ids with "Ho".
 */
function isSameAnswer(one: AnswerRecoveryRecord, other: AnswerRecoveryRecord): boolean {
  const hasOtherText = one.text !== undefined && other.text !== undefined && one.text !== other.text
  return !hasOtherText && IDENTITY.every((name) => one[name] === other[name])
}

function createAnswerRecoveryStore() {
  const journal = createSerialJournalStore()

  const update = <Result>(
    inviteId: string,
    scope: InterviewScope,
    change: (stored: AnswerRecoveryRecord | null, raw: unknown) => JournalDecision<Result>,
  ): Promise<Result> =>
    journal.update(answerRecoveryKey(inviteId, scope), (raw) => change(normalize(raw, inviteId, scope), raw))

  /** Refuses a second answer while the first one's fate is open. */
  const write = (record: AnswerRecoveryRecord, scope: InterviewScope): Promise<void> =>
    journal.update(answerRecoveryKey(record.inviteId, scope), (raw) => {
      // Checked inside the callback, so it is the scope at the moment of writing that counts, not
      // the one at the call.
      if (!scope.current() || !isAnswerRecoveryRecord(record, record.inviteId, scope)) {
        throw new Error('interview context changed')
      }
      const stored = normalize(raw, record.inviteId, scope)
      // Holds for a confirmed record too: a different answer gets through once clear has removed
      // the stored one.
      if (stored && !isSameAnswer(stored, record)) throw new Error('original answer remains unresolved')
      return { value: record, result: undefined }
    })

  return {
    write,
    // May write although it reads: a record of 25 hours ago that still has its text is stored
    // again without it. An unchanged record is the same object as raw and causes no write.
    read: (inviteId: string, scope: InterviewScope): Promise<AnswerRecoveryRecord | null> =>
      update(inviteId, scope, (record, raw) =>
        record === null || record === raw ? { result: record } : { value: record, result: record },
      ),
    /** Its text isn't needed any more. */
    async confirm(record: AnswerRecoveryRecord, receipt: AnswerReceipt, scope: InterviewScope) {
      // Goes through write, so a receipt can't replace the record of a different answer.
      const confirmed: AnswerRecoveryRecord = { ...withoutText(record), receipt }
      await write(confirmed, scope)
      return confirmed
    },
    // Removes nothing unless the request id matches, so a late call for an earlier answer leaves a
    // newer record alone.
    clear: (inviteId: string, requestId: string, scope: InterviewScope): Promise<void> =>
      update(inviteId, scope, (stored) => ({ remove: stored?.requestId === requestId, result: undefined })),
    /** Of all answers that were sent from this phone, by whom it may be. Their records stay. */
    async removeOldTexts(): Promise<void> {
      for (const key of storage.keys().filter((name) => name.startsWith(KEY_PREFIX))) {
        await journal.update(key, (raw) => {
          // Checks the schema alone, since invitation and owner aren't known here. What doesn't
          // fit is left untouched and doesn't stop the loop, whereas normalize would throw.
          const record = v.is(recordSchema, raw) ? withoutOldText(raw) : raw
          return record === raw ? { result: undefined } : { value: record, result: undefined }
        })
      }
    },
  }
}

/**
 * The pages import this one instance, so their changes run through the same journal.
 */
export const answerRecoveryStore = createAnswerRecoveryStore()
