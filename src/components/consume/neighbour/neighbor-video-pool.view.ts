/*
 * Holds the page's spare video elements in two slots, one prepared ahead and one parked after
 * being watched, and hands them to a card's surface that asks for them. A task enters through
 * prepare, take empties a slot for the surface, setForeground notes what is shown, and
 * releaseForeground may bring that video back as the parked one. These calls share the slots, the
 * foreground and the hold timer, so whoever empties a slot must drop its entry, move it or hand it
 * over.
 */
import { serverNowMs } from '@/platform/clock'
import type { PageScope } from '@/platform/view-link'
import { createDecodeQueue, type DecodeQueue } from './decode-queue'
import { recordNextVideoEvent, type RecordNextVideoEvent } from './next-video-events.view'
import type { NextVideoTask } from './next-video-task'
import { videoRegionOf } from './opening-mark'
import { canPark, parkVideo, settleParkedVideo, type ForegroundDeparture, type ParkedVideo } from './parked-video'
import { releaseVideo, type PooledVideo } from './pooled-video'
import { prepareVideo } from './prepared-video.view'

const EXPIRY_MARGIN_MS = 3000
const HOST_SELECTOR = '.episode-warm-host, .home-next-video-host'
const CARD_SELECTOR = '[data-next-video-feed]'
const PAGER_SELECTOR = '.video-card-pager'

/** The video that a card is about to show, or shows. */
export interface ForegroundSurface {
  readonly mediaId: string
  readonly mediaGeneration: number
  readonly sourceUrl: string
  readonly expiresAt: string | null
}

export type NeighborVideoPool = ReturnType<typeof createNeighborVideoPool>

/** One pool and one queue for each page. */
export const neighborVideoPoolOf = (page: PageScope): NeighborVideoPool =>
  page.shared('lumo.home.nextVideoPreparation', () => createNeighborVideoPool(page, neighborDecodeQueueOf(page)))

export const neighborDecodeQueueOf = (page: PageScope): DecodeQueue =>
  page.shared('lumo.video.neighborDecodeQueue', createDecodeQueue)

/**
 * Keeps at most two videos that nobody watches: the one that will probably come next, and the one that was just left.
 * A swipe to them brings the very element, which shows its picture already.
 */
export function createNeighborVideoPool(
  page: Pick<PageScope, 'find' | 'visible'>,
  queue: DecodeQueue,
  recordEvent: RecordNextVideoEvent = recordNextVideoEvent,
) {
  let prepared: PooledVideo | undefined
  let parked: ParkedVideo | undefined
  let foreground: { video: HTMLVideoElement; departure?: ForegroundDeparture } | undefined
  let holdTimer: ReturnType<typeof setTimeout> | undefined
  let preparedKey = ''
  // Set by an accepted preparation and reset by clear. While it is false, a video that is left
  // goes back to the caller instead of being parked.
  let mayPark = false
  let resourceCount = 0
  let lastEpoch = 0

  // No foreground counts as paused, so prepare starts nothing new until setForeground has named a
  // video that plays.
  const isForegroundPaused = (): boolean => foreground?.video.paused ?? true

  function record(entry: { resource: number; mediaId: string }, stage: string, fields = {}): void {
    recordEvent({ stage, resource: entry.resource, mediaId: entry.mediaId, ...fields })
  }
  const recordOf = ({ resource, task }: PooledVideo, stage: string, fields = {}): void =>
    record({ resource, mediaId: task.mediaId }, stage, fields)

  /** False when the task can't be prepared now. Without a task, only the selected entry's video is kept. */
  function prepare(task: NextVideoTask | null, selectedFeedItemId: string | null): boolean {
    clearTimeout(holdTimer)
    if (!task) {
      if (prepared && prepared.task.feedItemId !== selectedFeedItemId) cancelPrepared('policy')
      return false
    }
    const key = keyOf(task)
    // The same task is under way or ready already. A failure resets the key, which lets the task
    // through again.
    if (key === preparedKey) return true
    const root = page.find(task.targetRootId)
    // More than the margin must be left: at a server time of 10000, a task that expires at 13000
    // is refused and one at 13001 passes.
    const isGoodMoment = page.visible() && !isForegroundPaused() && task.expiresAtMs > serverNowMs() + EXPIRY_MARGIN_MS
    if (!root?.isConnected || !isGoodMoment) return false
    cancelPrepared('replaced')
    mayPark = true
    // The wanted video may be the one just left, lying in the same host. It is kept instead of
    // loading a second copy, and announces its opening again if it stands at its start.
    if (parked && parked.root === root && fits(parked, surfaceOf(task), task.feedItemId)) {
      parked.checkRewound()
      return true
    }
    // A video parked at 5000 is held until 6000, so a call at 5200 tries again after 800 ms, with
    // all checks made afresh. The answer is true although nothing loads yet.
    const holdMs = (parked?.holdUntilMs ?? 0) - serverNowMs()
    if (holdMs > 0) {
      holdTimer = setTimeout(() => prepare(task, selectedFeedItemId), holdMs)
      return true
    }
    releaseParked('prepare-neighbor')
    preparedKey = key
    start(task, root)
    return true
  }

  function start(task: NextVideoTask, root: HTMLElement): void {
    resourceCount += 1
    const resource = resourceCount
    prepared = prepareVideo({
      task,
      root,
      resource,
      queue,
      isEnvironmentGood: page.visible,
      record: (stage, fields) =>
        record({ resource, mediaId: task.mediaId }, stage, { ...fields, foregroundPaused: isForegroundPaused() }),
      onFailed: cancelPrepared,
    })
  }

  /** Gives a video that shows its beginning already, ready to be moved into the surface. */
  function take(surface: ForegroundSurface, mountRoot: HTMLElement): PooledVideo | null {
    clearTimeout(holdTimer)
    const feedItemId = mountRoot.closest<HTMLElement>(CARD_SELECTOR)?.dataset.nextVideoFeed ?? ''
    // This comes before the search, because what the old card gives up can still change the slots.
    retireNeighbour(feedItemId, mountRoot)
    const isInRegion = ({ root }: PooledVideo): boolean => videoRegionOf(root) === videoRegionOf(mountRoot)
    if (prepared && fits(prepared, surface, feedItemId) && prepared.isAtStart()) {
      // A freshly prepared video may move to another region; one that was watched before returns
      // only to its own.
      if (!prepared.isRetained || isInRegion(prepared)) return handOver(prepared, () => (prepared = undefined))
    }
    // A prepared video that doesn't match is dropped even when the parked one then serves.
    cancelPrepared('take-miss')
    if (parked && fits(parked, surface, feedItemId) && parked.isAtStart() && isInRegion(parked)) {
      return handOver(parked, () => (parked = undefined))
    }
    // With no foreground, another card's parked video survives the miss.
    if (parked && (foreground || parked.task.feedItemId === feedItemId)) releaseParked('identity-or-readiness')
    return null
  }

  /** The card that is left gives its video away first, so that swiping back finds it. */
  function retireNeighbour(feedItemId: string, mountRoot: HTMLElement): void {
    const departure = foreground?.departure
    if (!departure || departure.task.feedItemId === feedItemId) return
    if (departure.root.closest(PAGER_SELECTOR) === mountRoot.closest(PAGER_SELECTOR)) departure.retire()
  }

  function handOver(entry: PooledVideo, emptySlot: () => void): PooledVideo {
    if (foreground) {
      foreground.video.muted = true
      foreground.video.pause()
    }
    // The slot is emptied without drop, because the element lives on in the caller's surface.
    // Detaching then ends the timers and listeners that could still cancel it.
    emptySlot()
    preparedKey = ''
    entry.detach()
    if (entry.isRetained) recordOf(entry, 'return-take')
    const { currentTime, muted, readyState } = entry.video
    recordOf(entry, 'take', { currentTime, muted, foregroundPaused: isForegroundPaused(), readyState })
    return entry
  }

  function setForeground(
    video: HTMLVideoElement,
    surface: ForegroundSurface,
    mountRoot: HTMLElement,
    retire: () => void,
  ): void {
    foreground = { video, departure: departureOf(surface, mountRoot, retire) }
    // Beside the shown video and a prepared one, a parked one would be the third, so it gives way.
    if (prepared && parked) releaseParked('capacity')
  }

  /** True when the pool keeps the video; otherwise the caller has to release it. */
  function releaseForeground(video: HTMLVideoElement): boolean {
    if (foreground?.video !== video) return false
    const { departure } = foreground
    foreground = undefined
    if (!mayPark || !departure || !page.visible() || !canPark(video, departure)) return false
    makeRoom()
    resourceCount += 1
    // Expiry looks in both slots, because makeRoom may have moved the entry from parked to
    // prepared meanwhile.
    const entry = parkVideo(video, departure, resourceCount, () => {
      if (parked === entry) releaseParked('expired')
      else if (prepared === entry) cancelPrepared('expired')
    })
    parked = entry
    // Settling may throw. The entry is in its slot by then, so releaseParked can free it, and the
    // answer stays true because the caller has nothing left to release.
    try {
      settleParkedVideo(entry)
      recordOf(entry, 'return-parked')
    } catch {
      releaseParked('unavailable')
    }
    return true
  }

  function makeRoom(): void {
    // Leaving A and then B with nothing prepared moves A to the prepared slot and parks B. If C is
    // prepared, A is dropped instead.
    if (parked && !prepared) {
      prepared = parked
      parked = undefined
      preparedKey = ''
    } else releaseParked('newer-departure')
  }

  function cancelPrepared(reason: string): void {
    preparedKey = ''
    const entry = prepared
    prepared = undefined
    if (entry) drop(entry, 'cancelled', reason)
  }

  function releaseParked(reason: string): void {
    const entry = parked
    parked = undefined
    if (entry) drop(entry, 'return-released', reason)
  }

  function drop(entry: PooledVideo, stage: string, reason: string): void {
    // Detaching comes first, so that the entry's own error listener can't take the teardown for a
    // failed preparation.
    entry.detach()
    releaseVideo(entry.video)
    recordOf(entry, stage, { reason })
  }

  function clear(reason = 'cancel'): void {
    clearTimeout(holdTimer)
    cancelPrepared(reason)
    releaseParked(reason)
    mayPark = false
  }

  return {
    prepare,
    take,
    setForeground,
    releaseForeground,
    clear,
    /** Epochs only grow: a late one must not end a newer preparation. */
    cancel(epoch: number): void {
      if (epoch <= lastEpoch) return
      lastEpoch = epoch
      clear('lifecycle-or-policy')
    },
  }
}

/**
 * A change of any of these values starts a new preparation. A change of the load-ahead time or the
 * timeout alone doesn't.
 */
function keyOf({ id, targetRootId, mediaId, generation, sourceUrl, expiresAtMs }: NextVideoTask): string {
  return JSON.stringify([id, targetRootId, mediaId, generation, sourceUrl, expiresAtMs])
}

const surfaceOf = ({ mediaId, generation, sourceUrl }: NextVideoTask): ForegroundSurface => ({
  mediaId,
  mediaGeneration: generation,
  sourceUrl,
  expiresAt: null,
})

function fits({ task }: PooledVideo, surface: ForegroundSurface, feedItemId: string): boolean {
  if (task.feedItemId !== feedItemId || serverNowMs() >= task.expiresAtMs) return false
  // Beyond the safe integers two different generations can compare as equal, so such numbers never
  // match.
  const isSameVersion = Number.isSafeInteger(surface.mediaGeneration) && surface.mediaGeneration === task.generation
  return isSameVersion && task.mediaId === surface.mediaId && task.sourceUrl === surface.sourceUrl
}

function departureOf(
  { sourceUrl, mediaId, mediaGeneration, expiresAt }: ForegroundSurface,
  mountRoot: HTMLElement,
  retire: () => void,
): ForegroundDeparture | undefined {
  const root = videoRegionOf(mountRoot)?.querySelector<HTMLElement>(HOST_SELECTOR)
  const feedItemId = mountRoot.closest<HTMLElement>(CARD_SELECTOR)?.dataset.nextVideoFeed
  if (!root || !feedItemId) return undefined
  // A date that can't be parsed gives NaN, which fails the comparison in canPark, so that video
  // isn't parked.
  const expiresAtMs = Date.parse(expiresAt ?? '')
  return { root, retire, task: { feedItemId, sourceUrl, mediaId, generation: mediaGeneration, expiresAtMs } }
}
