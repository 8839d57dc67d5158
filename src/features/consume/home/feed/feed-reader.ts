/*
 * Fetches pages of the feed and finds a playback descriptor that still works for an entry. Each
 * read takes a revision when it begins, and its rows are stored per release unless a later
 * revision already holds that release, so a slow answer can't overwrite a newer one. Descriptors
 * come from a remembered renewal or from those rows, and a renewal asks the server again only when
 * both give nothing. A scope key must be set first: without one nothing is stored or given out.
 */
import { monotonicNowMs } from '@/platform/clock'
import type { FeedContentItem, FeedItem } from '../../content/feed-item'
import { isPreviewable, isSameContentItem } from '../../content/feed-item-identity'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import { HomePreviewDescriptorError, type RefreshOptions } from '../../playback/home/home-playback-types'
import { isDescriptorExpired } from '../../playback/playback-eligibility'
import { pickPlaybackSource } from '../../playback/playback-source'
import type { FeedFetchResult } from './fetch-feed'

/**
 * A renewal without refresh options skips a page that finished less than this long ago: finished
 * at 5000, it is skipped at 5600 and asked for again at 6000.
 */
const FRESH_PAGE_MS = 1000

export interface FeedReaderOptions {
  /**
   * Called as a read begins; the function it gives is asked when the answer arrives, and false
   * throws the answer away.
   */
  captureScope: () => () => boolean
  /** The place in the feed that brought an entry; null for the first page. */
  cursorForItem: (item: FeedContentItem) => string | null
  fetch: (cursor: string | null) => Promise<FeedFetchResult>
  onUpdate: (rows: readonly FeedContentItem[]) => void
}

/**
 * Empty rows mark a rejected release, which differs from a release that has no record at all.
 */
interface ReleaseRows {
  readonly revision: number
  readonly rows: readonly FeedContentItem[]
}

export type FeedReader = ReturnType<typeof createFeedReader>

const addressOf = (descriptor: PlaybackDescriptor): string | undefined => pickPlaybackSource(descriptor)?.url
const contentOf = (items: readonly FeedItem[]): FeedContentItem[] => items.filter((item) => item.itemType === 'content')

/** The feed's one road to the server. It knows the latest rows of every release, and finds fresh addresses in them. */
export function createFeedReader(options: FeedReaderOptions) {
  const { fetch, onUpdate } = options
  let scopeKey: string | undefined
  // Raising this makes reads under way worthless: they compare it with the value they took at
  // their start.
  let pendingGeneration = 0
  let revisions = 0
  const running = new Map<string | null, Promise<FeedFetchResult>>()
  // Holds failed requests too, since the time is set however the request ended.
  const finishedAtMs = new Map<string | null, number>()
  const freshRows = new Map<string, ReleaseRows>()
  // Descriptors handed in from outside the feed's pages, at most one for a release; a good one
  // goes before the rows.
  const renewed = new Map<string, PlaybackDescriptor>()
  let presentedReleases = new Set<string>()
  let lastReadReleases = new Set<string>()

  function invalidatePending(): void {
    pendingGeneration += 1
    // With the map empty, the next request for a cursor starts its own fetch instead of joining
    // one whose rows will be dropped.
    running.clear()
    finishedAtMs.clear()
  }

  function clear(): void {
    invalidatePending()
    scopeKey = undefined
    freshRows.clear()
    renewed.clear()
    presentedReleases = new Set()
    lastReadReleases = new Set()
  }

  function forgetUnseen(): void {
    for (const known of [freshRows, renewed]) {
      for (const releaseId of known.keys()) {
        if (!presentedReleases.has(releaseId) && !lastReadReleases.has(releaseId)) known.delete(releaseId)
      }
    }
  }

  /** Gives what takes the read entries, as long as nothing newer came. */
  function beginRead(): (items: readonly FeedItem[]) => void {
    const generation = pendingGeneration
    revisions += 1
    // The order of starting counts, not of answering. If read 2 answers before read 1, the
    // releases it stored keep revision 2 and read 1 skips them.
    const revision = revisions
    const isCurrent = options.captureScope()
    return (items) => {
      if (generation !== pendingGeneration || scopeKey === undefined || !isCurrent()) return
      const byRelease = new Map<string, FeedContentItem[]>()
      for (const item of contentOf(items)) {
        // A release can have several rows on a page. All are kept, so that a contradiction between
        // them can be noticed later.
        byRelease.set(item.releaseId, [...(byRelease.get(item.releaseId) ?? []), item])
      }
      // Replaced by each accepted read, so releases of earlier pages survive only while they are
      // presented.
      lastReadReleases = new Set(byRelease.keys())
      const updated: FeedContentItem[] = []
      for (const [releaseId, rows] of byRelease) {
        if ((freshRows.get(releaseId)?.revision ?? 0) > revision) continue
        freshRows.set(releaseId, { revision, rows })
        updated.push(...rows)
      }
      forgetUnseen()
      if (updated.length > 0) onUpdate(updated)
    }
  }

  /** Nothing when the entry can't be watched, or its release says different things. */
  function rowsOf(item: FeedContentItem): readonly FeedContentItem[] {
    if (scopeKey === undefined || !isPreviewable(item)) return []
    const rows = freshRows.get(item.releaseId)?.rows ?? [item]
    // A rejected release passes this check with its empty list, so callers see no rows either way.
    return rows.every((row) => isPreviewable(row) && isSameContentItem(row, item)) ? rows : []
  }

  function read(item: FeedContentItem, addressToAvoid?: string): PlaybackDescriptor | null {
    const rows = rowsOf(item)
    const isGood = (descriptor: PlaybackDescriptor): boolean => {
      const address = addressOf(descriptor)
      return address !== undefined && address !== addressToAvoid && !isDescriptorExpired(descriptor)
    }
    const renewal = renewed.get(item.releaseId)
    // The check for rows comes first, or a remembered renewal would still serve a release that was
    // rejected or contradicts itself.
    if (rows.length > 0 && renewal && isForItem(renewal, item) && isGood(renewal)) return renewal
    return rows.reduce<PlaybackDescriptor | null>((best, { previewPlayback: candidate }) => {
      if (candidate?.purpose !== 'home_preview' || !isGood(candidate)) return best
      // The latest end wins, and on a tie the earlier row stays: with ends at 12:00, 12:05 and
      // 12:05 the second row is taken.
      return best && Date.parse(best.expiresAt) >= Date.parse(candidate.expiresAt) ? best : candidate
    }, null)
  }

  /** An address that only ended may come back with a later end; one that was refused may not. */
  function readBeside(item: FeedContentItem, current: PlaybackDescriptor | null, isRefused: boolean) {
    const mayRepeat = !current || (isDescriptorExpired(current) && !isRefused)
    return read(item, mayRepeat ? undefined : addressOf(current))
  }

  function request(cursor: string | null = null): Promise<FeedFetchResult> {
    const shared = running.get(cursor)
    if (shared) return shared
    // Taken before the fetch starts, so that a rejection during the fetch gets the higher
    // revision.
    const accept = beginRead()
    const started = load(cursor, accept).finally(() => {
      // After an invalidation another request may hold this cursor, and the old one must neither
      // remove it nor mark the page as finished.
      if (running.get(cursor) !== started) return
      running.delete(cursor)
      finishedAtMs.set(cursor, monotonicNowMs())
    })
    running.set(cursor, started)
    return started
  }

  async function load(cursor: string | null, accept: (items: readonly FeedItem[]) => void): Promise<FeedFetchResult> {
    const result = await fetch(cursor)
    // Rows are stored before the result is passed on, so whoever awaits the request can read them
    // at once.
    if (result.ok) accept(result.data.items)
    return result
  }

  /** Reads the page again that brought the entry. Throws `HomePreviewDescriptorError` when there is no network. */
  async function renew(
    item: FeedContentItem,
    current: PlaybackDescriptor | null,
    refresh?: RefreshOptions,
  ): Promise<PlaybackDescriptor | null> {
    const generation = pendingGeneration
    if (rowsOf(item).length === 0) return null
    const renewal = renewed.get(item.releaseId)
    // A renewal with the address the caller already has can't help, so it makes room for the rows.
    if (renewal && current && addressOf(renewal) === addressOf(current)) renewed.delete(item.releaseId)
    const isRefused = refresh?.rejectedAddress ?? false
    const known = readBeside(item, current, isRefused)
    if (known) return known

    const cursor = options.cursorForItem(item)
    const shared = running.get(cursor)
    const isFresh = monotonicNowMs() - (finishedAtMs.get(cursor) ?? Number.NEGATIVE_INFINITY) < FRESH_PAGE_MS
    if (!refresh && !shared && isFresh) return null
    // A page already under way may bring the answer, so it is awaited first. Its promise settles
    // after its own cleanup, so the request further down starts a new fetch.
    if (refresh && shared) {
      const page = await shared.catch(() => null)
      // The wait may have outlived the scope, the release or the permission to ask, so all three
      // are checked again.
      if (generation !== pendingGeneration || rowsOf(item).length === 0 || !refresh.canRequest()) return null
      const found = page && holdsRelease(page, item) ? readBeside(item, current, isRefused) : null
      if (found) return found
    }
    if (refresh && !refresh.canRequest()) return null
    const page = await request(cursor).catch(() => null)
    if (!page || generation !== pendingGeneration) return null
    if (!page.ok) {
      const isNetworkFailure = page.status === null && ['network_error', 'timeout'].includes(page.kind)
      if (isNetworkFailure) throw new HomePreviewDescriptorError()
      return null
    }
    // When the page no longer holds the release, the stored rows are older than this answer and
    // don't count.
    return holdsRelease(page, item) ? readBeside(item, current, isRefused) : null
  }

  /** False when it is of no use, or an even later one is known. */
  function rememberWatchRenewal(item: FeedContentItem, descriptor: PlaybackDescriptor): boolean {
    if (rowsOf(item).length === 0 || !isForItem(descriptor, item)) return false
    if (addressOf(descriptor) === undefined || isDescriptorExpired(descriptor)) return false
    const known = renewed.get(item.releaseId)
    if (known && Date.parse(known.expiresAt) > Date.parse(descriptor.expiresAt)) return false
    renewed.set(item.releaseId, descriptor)
    return true
  }

  return {
    clear,
    invalidatePending,
    beginRead,
    /** Another scope forgets everything. */
    setScope(key: string): void {
      if (key === scopeKey) return
      clear()
      scopeKey = key
    },
    setPresented(items: readonly FeedItem[]): void {
      presentedReleases = new Set(contentOf(items).map(({ releaseId }) => releaseId))
      forgetUnseen()
    },
    read,
    request,
    renew,
    rememberWatchRenewal,
    /** The viewer may not watch it any more: no earlier reading brings it back. */
    rejectWatchPreview({ releaseId }: FeedContentItem): void {
      // The new revision outranks reads that have already begun; one that begins later may bring
      // the release back.
      revisions += 1
      renewed.delete(releaseId)
      freshRows.set(releaseId, { revision: revisions, rows: [] })
    },
  }
}

/**
 * Puts the descriptor into a copy of the entry, so that the same identity check used for rows can
 * judge it.
 */
function isForItem(descriptor: PlaybackDescriptor, item: FeedContentItem): boolean {
  return isSameContentItem({ ...item, previewPlayback: descriptor }, item)
}

function holdsRelease(page: FeedFetchResult, { releaseId }: FeedContentItem): boolean {
  return page.ok && page.data.items.some((item) => item.itemType === 'content' && item.releaseId === releaseId)
}
