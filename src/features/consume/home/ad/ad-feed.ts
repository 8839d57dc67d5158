import { writeLog } from '@/platform/log'
import type { useHomeFeedPage } from '../../use-home-feed-page'

type HomeFeed = ReturnType<typeof useHomeFeedPage>
type ReadMembers = 'activeIndex' | 'items' | 'mode' | 'feedTab' | 'recommendationCursor'

/** What the ad needs of the feed that it stands in. */
export interface AdFeed extends Pick<HomeFeed, ReadMembers | 'onActiveIndex'> {
  readonly playback: Pick<HomeFeed['playback'], 'snapshot'>
  /** Takes the ad out of the feed for as long as the page lives. */
  skipHomeAdProbe(): void
}

export function writeAdLog(text: string): void {
  writeLog({
    level: 'info',
    source: 'features/consume/home/ad/use-home-ad-item',
    message: `[home-ad-item] ${text}`,
    androidTag: 'LUMOHomeAdHost',
  })
}
