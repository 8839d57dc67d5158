import { hasConsumerSession } from '@/features/account/session-guard'
import { pause } from '@/lib/pause'
import type { FeedContentItem } from '../../content/feed-item'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import { HomePreviewDescriptorError, type RefreshOptions } from '../../playback/home/home-playback-types'
import { isDescriptorExpired } from '../../playback/playback-eligibility'
import type { PreviewEndMode } from './full-player'
import type { HomeFeedCore } from './home-feed-core'
import { renewWatchDescriptor } from './renew-watch-descriptor'

const SECOND_TRY_MS = 500

/**
 * Finds a preview's new address. Recommendations are others with each reading, so the page that brought a work seldom has it again.
 * Members then ask for the work itself. Everybody else gets a new list in place of one whose addresses have ended.
 */
export function createPreviewRenewal(core: HomeFeedCore, endMode: () => PreviewEndMode) {
  const { memory, reader } = core

  /** Only what its viewer looks at, and nothing else, brings another list. */
  const mayReplaceList = ({ feedItemId }: FeedContentItem): boolean =>
    memory.presentedTab === 'recommend' && core.activeItem()?.feedItemId === feedItemId && endMode() === 'advance'

  /** A single answer that is lost must not cost anybody their list. */
  async function askForWork(item: FeedContentItem, isWanted: () => boolean) {
    const ask = () => renewWatchDescriptor(reader, item)
    try {
      return await ask()
    } catch {
      await pause(SECOND_TRY_MS)
      return isWanted() ? await ask().catch(() => null) : null
    }
  }

  return async function renewPreview(
    item: FeedContentItem,
    current: PlaybackDescriptor,
    refresh?: RefreshOptions,
  ): Promise<PlaybackDescriptor | null> {
    const isWanted = (): boolean => memory.isVisible && (refresh?.canRequest() ?? true)
    const known = await reader.renew(item, current, refresh)
    if (known || !isWanted()) return known

    const own = hasConsumerSession() ? await askForWork(item, isWanted) : null
    if (own === 'access-denied') return null
    if (own || !isWanted()) return own

    // No new list brings an address that has ended. So a video that is broken or withdrawn never leads from list to list.
    if (isDescriptorExpired(current) && mayReplaceList(item)) {
      await core.load({ recoverRecommendations: true, mayReplaceList: () => isWanted() && mayReplaceList(item) })
    }
    // Nobody waits for it any more when there is another list.
    throw new HomePreviewDescriptorError()
  }
}
