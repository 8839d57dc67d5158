/*
 * Keeps an account's first page of tickets in the snapshot cache and rebuilds hub sections from
 * it, with every section but the tickets empty. Tickets are checked before they are written and
 * again when they are read, so a record that doesn't fit the schema reads as null. Once validUntil
 * has passed, only the tickets that had already ended are given back.
 */
import * as v from 'valibot'
import { createAccountSnapshotCache, type AccountSnapshotCache } from '@/features/account/account-snapshot-cache'
import { decodeOrNull, nonEmpty } from '@/lib/decode'
import { serverNowMs } from '@/platform/clock'
import { PAGE_CACHE_DOMAIN_PREMIERE_HUB } from '@/platform/page-cache'
import { expireTicketPage } from './hub-times'
import { emptyPremiereHubSections, type HubTicket, type PremiereHubSections } from './premiere-hub-records'

// Kept as the server sent it; only what a card can't do without is looked at.
const looseTicket = v.looseObject({
  ticketId: nonEmpty,
  premiereId: nonEmpty,
  title: v.string(),
  startsAt: nonEmpty,
  entryLabel: v.string(),
})
const isTicket = (value: unknown): value is HubTicket => v.is(looseTicket, value)

/**
 * A total that isn't a whole number from 0 up is merely forgotten, but a bad validUntil or a
 * single bad ticket fails the whole record.
 */
const recordSchema = v.object({
  tickets: v.pipe(v.array(v.custom<HubTicket>(isTicket)), v.nonEmpty()),
  total: v.fallback(v.optional(v.pipe(v.number(), v.integer(), v.minValue(0))), undefined),
  validUntil: v.optional(v.pipe(v.number(), v.finite())),
})

export interface HubSnapshot {
  /** When the tickets that aren't over can't be trusted any more. */
  validUntil: number | null
  sections: PremiereHubSections
}
export type PremiereHubSnapshot = ReturnType<typeof createPremiereHubSnapshot>

/** Keeps the first tickets of an account over a restart. Each change of a ticket drops them. */
export function createPremiereHubSnapshot(cache: AccountSnapshotCache = hubCache()) {
  return {
    async read(): Promise<HubSnapshot | null> {
      const record = decodeOrNull(recordSchema, await cache.read())
      if (!record) return null
      const { tickets: items, total = items.length, validUntil = null } = record
      // The cursor isn't stored, so this page offers no next one, even when total is greater than
      // the number of tickets held.
      const page = { items, total, hasMore: false, nextCursor: null }
      // At exactly validUntil the page is already old. Without a validUntil it never gets old
      // here.
      const isOld = validUntil !== null && serverNowMs() >= validUntil
      const tickets = isOld ? expireTicketPage(page) : page
      return tickets.items.length > 0 ? { validUntil, sections: { ...emptyPremiereHubSections(), tickets } } : null
    },

    async writeFirstPage({ tickets: page }: PremiereHubSections, validUntil: number | null): Promise<void> {
      const { items: tickets, total } = page
      // An empty list would fail the schema on reading, so it clears the record instead. With one
      // unfit ticket nothing is written, and the earlier record stays.
      if (tickets.length === 0) await cache.drop()
      else if (tickets.every(isTicket)) await cache.write({ tickets, total, validUntil: validUntil ?? undefined })
    },

    drop: (): Promise<void> => cache.drop(),
  }
}

const hubCache = (): AccountSnapshotCache =>
  createAccountSnapshotCache({ domain: PAGE_CACHE_DOMAIN_PREMIERE_HUB, schemaVersion: 2, ttlMs: 24 * 3_600_000 })
