/*
 * Makes entries for a creator's list of earnings from two kinds of server data. Advertising
 * postings are checked strictly, added up by day and sorted from the newest day to the oldest.
 * Flower shares become one entry for each decoded allocation, in the order in which they came.
 */
import * as v from 'valibot'
import { decode, filled, readableEntries } from '@/lib/decode'
import { formatPaymentTime } from '../payments/money-texts'

export interface EarningsEntry {
  id: string
  category: 'traffic' | 'flower'
  title: string
  description: string
  /** In fen; below zero when more was taken back than came in. */
  amountCents: number
  occurredLabel: string
}

const integer = v.pipe(v.number(), v.safeInteger())
/**
 * The time must name its zone. `Date.parse` takes a date and time without one as the phone's local
 * time, which could move money to another day.
 */
const postingsSchema = v.array(
  v.object({
    postingId: filled,
    signedAmountMinor: integer,
    createdAt: v.pipe(
      v.string(),
      v.regex(/(?:z|[+-]\d\d:\d\d)$/i),
      v.check((text) => Number.isFinite(Date.parse(text))),
    ),
  }),
)

const BEIJING_MS = 8 * 3_600_000
/**
 * Moves the instant ahead by eight hours and then reads the UTC date: 2026-03-06T16:30:00Z becomes
 * 00:30 on 2026-03-07.
 */
const beijingDay = (instant: string): string => new Date(Date.parse(instant) + BEIJING_MS).toISOString().slice(0, 10)

/** What advertising brought on each day, by Beijing's calendar. Fails rather than showing a wrong sum. */
export function decodeAdvertisingEarnings(items: unknown): EarningsEntry[] {
  const postings = decode(postingsSchema, items)
  // A posting that came twice would be counted twice, so a repeated id ends the whole sum.
  if (new Set(postings.map(({ postingId }) => postingId)).size < postings.length) throw new Error('repeated posting')
  const days = new Map<string, number>()
  for (const { createdAt, signedAmountMinor } of postings) {
    const day = beijingDay(createdAt)
    // Checks the sum again: two safe integers can add up to one that is no longer exact.
    days.set(day, decode(integer, (days.get(day) ?? 0) + signedAmountMinor))
  }
  return [...days]
    .sort(([one], [other]) => other.localeCompare(one))
    .map(([day, amountCents]) => ({
      id: `advertising-${day}`,
      category: 'traffic',
      title: '流量广告收益',
      amountCents,
      description: '按北京时间汇总 · 含收益调整',
      occurredLabel: day.replaceAll('-', '/'),
    }))
}

/**
 * A missing list counts as an empty one here, unlike the postings above.
 */
const allocationsSchema = v.optional(
  readableEntries(v.object({ allocationId: v.string(), creatorShareMinor: integer, createdAt: v.string() })),
  [],
)

export const decodeFlowerShares = (items: unknown): EarningsEntry[] =>
  decode(allocationsSchema, items).map(({ allocationId: id, creatorShareMinor: amountCents, createdAt }) => ({
    id,
    category: 'flower',
    title: '献花分成',
    description: '收益分配',
    amountCents,
    occurredLabel: formatPaymentTime(createdAt) ?? '',
  }))
