/*
 * Closes the timing of a feed load and writes it as a diagnostic sample. It marks the decoding at
 * once, then waits for Vue's update and an animation frame.
 */
import { nextTick } from 'vue'
import { writeVideoDiagnostic } from '@/platform/video-diagnostics'
import type { FeedItem } from '../../content/feed-item'
import { routePerf, type RouteTiming } from '../route-performance'

/** Ends the measurement of a feed that came from the server, once its first cards are drawn. */
export async function completeFeedTiming(
  timing: RouteTiming,
  items: readonly FeedItem[],
  isCurrent: () => boolean,
): Promise<void> {
  routePerf.markFeedDecoded(timing)
  // Without a titled card that has some picture, the route is not completed here and no sample is
  // written.
  if (!items.some(isWorthSeeing)) return
  await nextTick()
  requestAnimationFrame(() => {
    // Asked inside the frame, because the feed may have changed during the wait.
    if (isCurrent()) writeSample(timing)
  })
}

function isWorthSeeing(item: FeedItem): boolean {
  if (item.itemType !== 'content') return false
  const { publicContentCard: card, previewPlayback, previewPosterUrl } = item
  return Boolean(card.title && (previewPlayback?.posterUrl || previewPosterUrl || card.coverUrl))
}

function writeSample(timing: RouteTiming): void {
  const { routeId, kind, durationMs, feedRequestAt, decodeAt, adjacentPreload } = routePerf.completeRoute(timing)
  writeVideoDiagnostic('home', 'features/consume/use-home-feed-page:162', {
    type: 'route-perf',
    atUnixMs: Date.now(),
    routeId,
    kind,
    durationMs,
    feedRequestAt,
    decodeAt,
    cacheState: 'unknown',
    adjacentPreload,
  })
}
