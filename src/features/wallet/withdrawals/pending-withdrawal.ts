import * as v from 'valibot'
import { decode } from '@/lib/decode'
import { createSerialJournalStore, type JournalDecision } from '@/platform/serial-journal-store'

/** In fen. */
export const LEAST_WITHDRAWAL = 100

const recordSchema = v.object({
  version: v.literal(1),
  ownerId: v.string(),
  serviceScope: v.string(),
  requestId: v.pipe(v.string(), v.regex(/^[\w-]{16,96}$/)),
  fundsScope: v.picklist(['sandbox', 'real']),
  amountCents: v.pipe(v.number(), v.safeInteger(), v.minValue(LEAST_WITHDRAWAL)),
  method: v.picklist(['wechat', 'alipay']),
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

const WISH = ['ownerId', 'serviceScope', 'fundsScope', 'amountCents', 'method'] as const
type Wish = Pick<PendingWithdrawal, (typeof WISH)[number]>
/** The same money for the same person. */
export const isSameWish = (one: Wish, other: Wish): boolean => WISH.every((name) => one[name] === other[name])

/** One request for each person and service. */
export const pendingWithdrawalJournal = {
  read: (owner: Owner): Promise<PendingWithdrawal | null> => update(owner, (stored) => ({ result: stored })),
  /** Refuses a second request while the first one is open. */
  write: (record: PendingWithdrawal): Promise<void> =>
    update(record, (stored) => {
      const isOther = stored && (stored.requestId !== record.requestId || !isSameWish(stored, record))
      if (isOther) throw new Error('another withdrawal is open')
      return { value: record, result: undefined }
    }),
  clear: (record: PendingWithdrawal): Promise<void> =>
    update(record, (stored) => ({ remove: stored?.requestId === record.requestId, result: undefined })),
}
