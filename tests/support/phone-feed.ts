/*
 * Simulates a feed on an unreliable phone, with random but steerable trouble. Lists of names
 * become entries with numbered, expiring addresses, which go to the reader and to the feed
 * together. What the reader learns later comes back through `takeRows`, which changes the rows on
 * show. The events only alter shared state such as the mood, the reachability and the address
 * ends, and the pending and later requests run into it. `start` has to be called to show the first
 * list.
 */
import type { FeedContentItem, FeedItem } from '@/features/consume/content/feed-item'
import { isSameContentItem } from '@/features/consume/content/feed-item-identity'
import type { PlaybackDescriptor } from '@/features/consume/content/playback-descriptor'
import { reconcileDuplicateReleaseItems } from '@/features/consume/content/reconcile-release-items'
import { createFeedReader } from '@/features/consume/home/feed/feed-reader'
import type { FeedFetchResult } from '@/features/consume/home/feed/fetch-feed'
import type { HomePlaybackOptions } from '@/features/consume/playback/home/home-playback-types'
import { monotonicNowMs, noteServerTime } from '@/platform/clock'
import type { Chance } from './chance'
import { openHomeFeed, sampleAd, sampleEntry, samplePreview } from './home-feed'

/**
 * The server's clock runs ahead of the phone's, so times meant for the server's clock need this
 * added. A lifetime of 90,000 ms is handed to `samplePreview` as 270,000, while `endsAtMs` keeps
 * the end by the phone's own clock.
 */
const SERVER_AHEAD_MS = 3 * 60_000
const FIRST_LIST = ['rain', 'night', 'ad', 'harbour']
const LATER_LISTS = [
  ['night', 'rain'],
  ['harbour', 'ad', 'dawn'],
  ['rain', 'night', 'dawn'],
]
/**
 * Moods that aren't listed answer after 150 ms.
 */
const LATENCIES_MS: Partial<Record<string, number>> = { slow: 4000, silent: 15_000 }
const MOODS = ['good', 'good', 'slow', 'silent', 'broken', 'stale', 'denying'] as const

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
const serverTime = (): number => Date.now() + SERVER_AHEAD_MS
const failure = (kind: string, status: number | null): FeedFetchResult => {
  return { ok: false, kind, status, phase: 'request', message: kind }
}

/**
 * A phone that plays the feed, with the feed's own reader. Its server's addresses end, its answers come late or never, and
 * its network comes and goes. Needs fake timers.
 */
export function openPhoneFeed(chance: Chance) {
  let mood: (typeof MOODS)[number] = 'good'
  let isReachable = true
  let items: readonly FeedItem[] = []
  let activeIndex = 0
  let requestCount = 0
  let addressCount = 0
  let tellActivation = (): void => undefined
  let endPreview: HomePlaybackOptions['onPreviewEnded']
  const endsAtMs = new Map<string, number>()
  const generations = new Map<string, number>()
  const deniedWorks = new Set<string>()
  // With grants the shortest lifetime is 75 seconds, which leaves 15 seconds before the renewal is
  // due. At 20 seconds a grant would be due from the start.
  const hasWatchGrants = chance.isIn(0.5)
  // A grant is renewed a minute before its end.
  const lifetimeMs = chance.pick([hasWatchGrants ? 75_000 : 20_000, 90_000, 600_000]) ?? 0

  // Each offer has an address of its own, such as `rain-1` and then `rain-2`. An older address
  // keeps its own end, so a new offer doesn't prolong it.
  function offerPreview(name: string): PlaybackDescriptor {
    addressCount += 1
    endsAtMs.set(`${name}-${addressCount}`, Date.now() + lifetimeMs)
    const preview = samplePreview(name, addressCount, lifetimeMs + SERVER_AHEAD_MS)
    const watchGrant = { token: `grant-${addressCount}`, issuedAtMs: serverTime() }
    return { ...preview, generation: generations.get(name) ?? 1, ...(hasWatchGrants && { watchGrant }) }
  }

  const entryOf = (name: string): FeedItem =>
    name === 'ad' ? sampleAd : sampleEntry(name, { previewPlayback: deniedWorks.has(name) ? null : offerPreview(name) })

  // Having no network comes before any look at the address. An address that is unknown or was
  // cleared counts as ended at 0, and so gives `http_403`.
  function supplyVideo(sourceUrl: string): 'more' | 'nothing' | 'http_403' {
    if (!isReachable) return 'nothing'
    const address = /([^/]+)\.mp4$/.exec(sourceUrl)?.[1] ?? ''
    return (endsAtMs.get(address) ?? 0) > Date.now() ? 'more' : 'http_403'
  }

  /** Nothing when the answer may be given. */
  async function ask(): Promise<FeedFetchResult | undefined> {
    requestCount += 1
    // The mood counts from when the request was made, but the network from when the answer is due.
    // A request made in a good mood still fails if the network is gone 150 ms later.
    const asked = mood
    await pause(LATENCIES_MS[mood] ?? 150)
    if (!isReachable || asked === 'silent') return failure('network_error', null)
    return asked === 'broken' ? failure('server_error', 500) : undefined
  }

  noteServerTime(serverTime(), monotonicNowMs())
  const reader = createFeedReader({
    captureScope: () => () => true,
    cursorForItem: () => null,
    async fetch() {
      const refusal = await ask()
      if (refusal) return refusal
      // A stale answer repeats the rows on show, with the addresses they already have. Otherwise
      // each row gets a new offer. A row without a `releaseId` is built as the ad.
      const rows = mood === 'stale' ? [...items] : items.map(({ releaseId }) => entryOf(releaseId ?? 'ad'))
      const envelope = { nextCursor: null, asOf: '', total: rows.length, sourceItemCount: rows.length }
      return { ok: true, data: { envelope, items: rows, decodeIssues: [] } }
    },
    onUpdate: takeRows,
  })

  async function renewWatchDescriptor(item: FeedContentItem): Promise<PlaybackDescriptor | 'access-denied' | null> {
    // Kept from before the wait, because the mood may change during it. A failed request goes
    // first and gives null, even in a denying mood. A denial is remembered in `deniedWorks`, so
    // later entries of that work come without a preview.
    const isDenied = mood === 'denying'
    if (await ask()) return null
    if (isDenied) {
      deniedWorks.add(item.releaseId)
      reader.rejectWatchPreview(item)
      return 'access-denied'
    }
    const preview = offerPreview(item.releaseId)
    // A renewal that the reader doesn't accept isn't handed on to the player either.
    return reader.rememberWatchRenewal(item, preview) ? preview : null
  }

  const { feed, video } = openHomeFeed(
    [],
    {
      refreshDescriptor: reader.renew,
      resolveDescriptor: (item) => reader.read(item),
      renewWatchDescriptor,
      // Looked up at each call, since the listener is set only after the feed was opened.
      onPreviewEnded: (snapshot) => endPreview?.(snapshot),
    },
    supplyVideo,
  )

  // The one way to change the rows, so that `items`, the reader and the feed hold the same list.
  function setItems(next: readonly FeedItem[]): void {
    items = next
    reader.setPresented(items)
    feed.setItems(items)
  }

  // The listener is told before the feed acts, so it hears of the activation ahead of its effects.
  function activate(index: number): void {
    activeIndex = index
    tellActivation()
    feed.activate(index)
  }

  /** What the page does with every page of the feed that was read. */
  function takeRows(rows: readonly FeedItem[]): void {
    // Taken before `setItems` replaces the rows. If reconciling gives back the very same objects,
    // the feed isn't touched. The place is activated again only when it now holds different
    // content, so a mere new address doesn't count as a swipe.
    const active = items[activeIndex]
    const next = items.map((item) => reconcileDuplicateReleaseItems(item, rows))
    if (next.every((item, place) => item === items[place])) return
    setItems(next)
    if (next[activeIndex] !== active && !isSameContentItem(active, next[activeIndex])) activate(activeIndex)
  }

  /** The work on stage stays there when the new list has it. */
  function present(names: readonly string[], keptId?: string | null): void {
    const rows = names.map(entryOf)
    reader.beginRead()(rows)
    setItems(rows)
    // With `night` kept, the list `rain, night, dawn` opens at 1. A work that is missing gives -1,
    // which becomes 0.
    activate(Math.max(0, keptId ? names.indexOf(keptId) : 0))
  }

  function work(): FeedContentItem | undefined {
    const item = items[activeIndex]
    return item?.itemType === 'content' ? item : undefined
  }

  function loseNetwork(): void {
    isReachable = false
    // Some phones don't say so.
    if (chance.isIn(0.8)) feed.setNetwork('offline')
  }

  function findNetwork(): void {
    isReachable = true
    feed.setNetwork(chance.pick(['online', 'weak']) ?? 'online')
  }

  // Every address handed out so far is refused from now on, until a new one is offered.
  const endAddresses = (): void => endsAtMs.clear()
  const changeMood = (): void => void (mood = chance.pick(MOODS) ?? 'good')

  // Raises the generation, from 1 to 2 the first time, and gives the reader a new entry for that
  // work alone. Items without a `releaseId` are passed over.
  function changeVideo(): void {
    const name = chance.pick(items)?.releaseId
    if (!name) return
    generations.set(name, (generations.get(name) ?? 1) + 1)
    reader.beginRead()([entryOf(name)])
  }

  async function loadAnew(): Promise<void> {
    // Read before the list is emptied, or there would be nothing left to keep. The feed then stays
    // empty for 10 ms or 2 seconds.
    const keptId = items[activeIndex]?.releaseId
    setItems([])
    activate(0)
    await pause(chance.pick([10, 2000]) ?? 0)
    present(chance.pick(LATER_LISTS) ?? FIRST_LIST, keptId)
  }

  reader.setScope('recommend')
  return {
    feed,
    video,
    work,
    /** Whether there is a video that its viewer may expect to see. */
    hasVideo: () => Boolean(work()?.previewPlayback) && !deniedWorks.has(work()?.releaseId ?? ''),
    requestCount: () => requestCount,
    describe: () => ({ mood, isReachable, activeIndex }),
    onActivation: (listener: () => void) => void (tellActivation = listener),
    onPreviewEnded: (listener: typeof endPreview) => void (endPreview = listener),
    start: () => present(FIRST_LIST),
    // A step past either end of the list does nothing.
    swipe: (step: number) => void (items[activeIndex + step] && activate(activeIndex + step)),
    // Ended addresses and denied works stay as they are; only new requests succeed again.
    recover(): void {
      mood = 'good'
      isReachable = true
      feed.setNetwork('online')
    },
    /** What may happen to a viewer at any moment. */
    events: [loseNetwork, findNetwork, findNetwork, endAddresses, changeMood, changeVideo, loadAnew],
  }
}
