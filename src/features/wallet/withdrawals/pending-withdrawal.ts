import * as v from 'valibot'
import { decode } from '@/lib/decode'
import { createSerialJournalStore, type JournalDecision } from '@/platform/serial-journal-store'

/** In fen. */
export const LEAST_WITHDRAWAL = 100

const wishEntries = {
  amountCents: v.pipe(v.number(), v.safeInteger(), v.minValue(LEAST_WITHDRAWAL)),
  method: v.picklist(['wechat', 'alipay']),
}
const recordSchema = v.object({
  version: v.literal(1),
  ownerId: v.string(),
  serviceScope: v.string(),
  requestId: v.pipe(v.string(), v.regex(/^[\w-]{16,96}$/)),
  fundsScope: v.picklist(['sandbox', 'real']),
  ...wishEntries,
  /** What was asked for before under the same id. The server pays out whichever arrives first. */
  earlierWishes: v.optional(v.array(v.object(wishEntries))),
  /**
   * Its owner knows since then that it was refused, and may ask anew. But an earlier try may still be on its way. It is the server's
   * time: somebody may set the phone's clock right meanwhile.
   */
  refusedAtMs: v.optional(v.number()),
})

/** A request for money as it was sent, written down before it leaves and kept until its owner was told what became of it. */
export type PendingWithdrawal = Readonly<v.InferOutput<typeof recordSchema>>
type Owner = Pick<PendingWithdrawal, 'ownerId' | 'serviceScope'>

const journal = createSerialJournalStore()

/** Fails when what is stored can't be read: it may stand for money, so it is never repaired. */
function readStored(stored: unknown, { ownerId, serviceScope }: Owner): PendingWithdrawal | null {
  if (stored === null || stored === undefined || stored === '') return null
  const record = decode(recordSchema, stored)
  if (record.ownerId !== ownerId || record.serviceScope !== serviceScope) throw new Error('withdrawal of somebody else')
  return record
}

const update = <Result>(
  owner: Owner,
  change: (stored: PendingWithdrawal | null) => JournalDecision<Result>,
): Promise<Result> =>
  journal.update(
    `lumo.withdrawal.pending.v1.${encodeURIComponent(JSON.stringify([owner.ownerId, owner.serviceScope]))}`,
    (stored) => change(readStored(stored, owner)),
  )

/** One request for each person and service. */
export const pendingWithdrawalJournal = {
  read: (owner: Owner): Promise<PendingWithdrawal | null> => update(owner, (stored) => ({ result: stored })),
  /** Refuses a second request while the first one is open. */
  write: (record: PendingWithdrawal): Promise<void> =>
    update(record, (stored) => {
      const isOther = stored && !stored.refusedAtMs && stored.requestId !== record.requestId
      if (isOther) throw new Error('another withdrawal is open')
      return { value: record, result: undefined }
    }),
  /** Its owner knows how it ended. One that was refused stays, as long as an earlier try may arrive. */
  close: (record: PendingWithdrawal): Promise<void> =>
    update(record, (stored) => {
      const isSame = stored?.requestId === record.requestId
      if (isSame && record.refusedAtMs) return { value: record, result: undefined }
      return { remove: isSame, result: undefined }
    }),
}
