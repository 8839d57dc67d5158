/*
 * Asks the API for one episode's playback descriptor and gives back either the decoded descriptor
 * or a content failure. Blank ids end the call before any request. Otherwise the reply is decoded
 * as a full episode over HLS, its expiry is passed through `justArrived`, and its episode id is
 * compared with the one asked for. Whatever the request or the decoders throw is caught and turned
 * into a failure, so callers look at `ok`.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { withQuery } from '@/lib/query'
import { contentFailure, contentFailureOf, type ContentResult } from './content-failure'
import { decodePlaybackDescriptor, justArrived, type PlaybackDescriptor } from './playback-descriptor'

export interface PlaybackDescriptorOptions {
  /** The expiry of the descriptor that is replaced. */
  previousExpiry?: string
  /** The watch grant's token of the descriptor that is replaced: the same watching goes on. */
  watchContinuation?: string
  shareToken?: string
}

/** Asks for the signed addresses of a full episode. */
export async function fetchPlaybackDescriptor(
  releaseId: string,
  episodeId: string,
  options: PlaybackDescriptorOptions = {},
): Promise<ContentResult<PlaybackDescriptor>> {
  if (!releaseId.trim() || !episodeId.trim()) return contentFailure('invalid', '缺少合法作品或分集 ID')
  const { previousExpiry, watchContinuation, shareToken } = options
  try {
    const episode = `/api/v1/releases/${encodeURIComponent(releaseId)}/episodes/${encodeURIComponent(episodeId)}`
    const path = withQuery(`${episode}/playback-descriptor`, {
      previousUntil: secondsOf(previousExpiry),
      t: shareToken,
    })
    const headers = watchContinuation ? { 'X-LUMO-Watch-Continuation': watchContinuation } : undefined
    const reply = await getConsumerApiClient().request(path, { method: 'GET', headers })
    const descriptor = justArrived(decodePlaybackDescriptor(reply.data, 'full_episode', ['hls']))
    if (descriptor.episodeId === episodeId) return { ok: true, data: descriptor }
    return contentFailure('episode_mismatch', '分集播放信息不匹配，请重试')
  } catch (error) {
    return contentFailureOf(error, 'network', '播放资源不可用')
  }
}

/**
 * Whole seconds, rounded down: "1970-01-01T00:01:30.900Z" gives 90. A missing or unreadable
 * instant parses to NaN, which `||` turns into null.
 */
function secondsOf(instant: string | undefined): number | null {
  return Math.floor(Date.parse(instant ?? '') / 1000) || null
}
