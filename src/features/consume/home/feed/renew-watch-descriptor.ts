import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { FeedContentItem } from '../../content/feed-item'
import { decodeHomePreviewDescriptor, justArrived, type PlaybackDescriptor } from '../../content/playback-descriptor'
import { rotateFeedCacheToken } from './feed-cache-token'
import type { FeedReader } from './feed-reader'
import { captureFeedScope } from './feed-scope'

const TIMEOUT_MS = 6000

/** Asks for a new address of a preview, which may be denied by now. Failures of the request go to the caller. */
export async function renewWatchDescriptor(
  reader: FeedReader,
  item: FeedContentItem,
): Promise<PlaybackDescriptor | 'access-denied' | null> {
  const scope = captureFeedScope()
  const descriptor = await fetchWatchPreview(item.releaseId)
  if (!scope.isCurrent()) return null
  if (descriptor === 'access-denied') {
    // No cached page may bring the preview back.
    void rotateFeedCacheToken()
    reader.rejectWatchPreview(item)
    return descriptor
  }
  return reader.rememberWatchRenewal(item, descriptor) ? descriptor : null
}

async function fetchWatchPreview(releaseId: string): Promise<PlaybackDescriptor | 'access-denied'> {
  const path = `/api/v1/feed/${encodeURIComponent(releaseId)}/watch-preview`
  try {
    const reply = await getConsumerApiClient().request(path, { method: 'GET', timeoutMs: TIMEOUT_MS })
    return justArrived(decodeHomePreviewDescriptor(reply.data))
  } catch (error) {
    if (failureFacts(error).serverCode === 'watch_preview_access_denied') return 'access-denied'
    throw error
  }
}
