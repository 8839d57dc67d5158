/*
 * Keeps two entries per account in the page cache: the last inbox snapshot and the mark of what
 * was looked at. Both lie in one domain under a hashed account key, and both are decoded again
 * when read.
 */
import * as v from 'valibot'
import { createSerialQueue } from '@/api/serial-queue'
import { hashAccountKey } from '@/lib/account-key'
import { decodeOrNull, lenientOrNull, listOrEmpty, nonEmpty } from '@/lib/decode'
import { PAGE_CACHE_TTL_MS, type PageCache } from '@/platform/page-cache'
import { decodeInboxPage } from './inbox-decode'
import type { StoryInboxSnapshot } from './story-inbox-records'

const DOMAIN = 'create.storyInbox'
const VERSION = 2
/**
 * The mark gets this lifetime of its own, apart from the page cache's usual one that the snapshot
 * has.
 */
const YEAR_MS = 365 * 24 * 3_600_000

const markSchema = v.object({
  acknowledgedCursor: lenientOrNull(nonEmpty),
  acknowledgedFailures: listOrEmpty(v.string()),
})

/** What the user has looked at: the last finished story, and every task that has failed. */
export interface ReadMark {
  cursor: string | null
  failures: readonly string[]
}

export type InboxCache = ReturnType<typeof createInboxCache>

/** What the phone remembers of an account's inbox. */
export function createInboxCache(pageCache: PageCache) {
  // Snapshot writes run one after another, so an older one can't land on top of a newer one. Marks
  // don't pass through this queue.
  const inOrder = createSerialQueue()
  // The suffix keeps the mark from overwriting the snapshot, whose key is the bare hash.
  const markKey = (accountId: string): string => `${hashAccountKey(accountId)}.ack`
  return {
    async readSnapshot(accountId: string): Promise<StoryInboxSnapshot | null> {
      const entry = await pageCache.read(DOMAIN, hashAccountKey(accountId), VERSION)
      // A stored snapshot passes the same decoder as a server answer; one that no longer fits
      // counts as none.
      const decoded = entry && decodeInboxPage(entry.data)
      return decoded?.ok ? decoded.data : null
    },
    writeSnapshot: (accountId: string, snapshot: StoryInboxSnapshot): Promise<boolean> =>
      inOrder(() => pageCache.write(DOMAIN, hashAccountKey(accountId), VERSION, snapshot, PAGE_CACHE_TTL_MS)),
    async readMark(accountId: string): Promise<ReadMark | null> {
      const mark = decodeOrNull(markSchema, (await pageCache.read(DOMAIN, markKey(accountId), VERSION))?.data)
      return mark && { cursor: mark.acknowledgedCursor, failures: mark.acknowledgedFailures }
    },
    writeMark: (accountId: string, { cursor, failures }: ReadMark): Promise<boolean> =>
      pageCache.write(
        DOMAIN,
        markKey(accountId),
        VERSION,
        { acknowledgedCursor: cursor, acknowledgedFailures: failures, acknowledgedAt: Date.now() },
        YEAR_MS,
      ),
  }
}
