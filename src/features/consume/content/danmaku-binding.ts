/*
 * Reads which danmaku belong to a feed entry and checks them against the release, episode and
 * preview that the caller already knows. The binding to an episode is read first, then the one to
 * a video. A missing binding becomes null, while a malformed or foreign one throws, so the caller
 * never gets half a result.
 */
import { isObjectRecord } from '@/lib/object-record'
import { FeedItemDecodeError, isMissing, readCount, readPositive, readText, type RawRecord } from './field-checks'
import type { PlaybackDescriptor } from './playback-descriptor'

/** Where a preview's danmaku stand on the timeline of its episode. */
export interface DanmakuTimelineBinding {
  bindingId: string
  bindingRevision: number
  releaseId: string
  episodeId: string
  episodeStartMs: number
}

/** The danmaku of a video that belongs to no episode. */
export interface VideoDanmakuBinding {
  releaseId: string
  mediaId: string
}

const TIMELINE_KEYS = ['bindingId', 'bindingRevision', 'releaseId', 'episodeId', 'episodeStartMs']

/** A feed entry has one of the two or none. Danmaku of another work must never fly over this one. */
export function readDanmakuBindings(
  raw: RawRecord,
  releaseId: string,
  preview: PlaybackDescriptor | null,
  episodeId: string | undefined,
): { danmakuTimeline: DanmakuTimelineBinding | null; videoDanmaku: VideoDanmakuBinding | null } {
  // This comes before the look at the video, so a broken timeline throws whether or not there is a
  // video binding.
  const danmakuTimeline = readTimeline(raw.danmakuTimeline, releaseId, episodeId)
  const { videoDanmaku } = raw
  if (isMissing(videoDanmaku)) return { danmakuTimeline, videoDanmaku: null }
  const isBound =
    isObjectRecord(videoDanmaku) && videoDanmaku.releaseId === releaseId && videoDanmaku.mediaId === preview?.mediaId
  // The preview needs its own test: without one, a binding that has no mediaId would compare
  // undefined with undefined and count as bound. A timeline beside the video binding is refused
  // too, as an entry can't have both.
  if (!isBound || !preview || danmakuTimeline) throw new FeedItemDecodeError('video danmaku identity mismatch')
  return { danmakuTimeline, videoDanmaku: { releaseId, mediaId: preview.mediaId } }
}

function readTimeline(value: unknown, releaseId: string, episodeId: string | undefined): DanmakuTimelineBinding | null {
  if (isMissing(value)) return null
  if (!isObjectRecord(value)) throw new FeedItemDecodeError('danmakuTimeline must be an object or null')
  // Asks only whether the key is there. A null value passes this step and is left to the readers
  // below, and the error names the first absent key in the order of the list.
  const missing = TIMELINE_KEYS.find((key) => !(key in value))
  if (missing) throw new FeedItemDecodeError(`danmakuTimeline.${missing} is missing`)
  const bindingId = readText(value, 'bindingId', 'danmakuTimeline.bindingId')
  const bindingRevision = readPositive(value, 'bindingRevision', 'danmakuTimeline.bindingRevision')
  if (readText(value, 'releaseId', 'danmakuTimeline.releaseId') !== releaseId) {
    throw new FeedItemDecodeError('danmakuTimeline release identity mismatch')
  }
  const boundEpisodeId = readText(value, 'episodeId', 'danmakuTimeline.episodeId')
  // When the caller knows no episode, the one named in the binding is taken as it is and returned.
  if (episodeId !== undefined && boundEpisodeId !== episodeId) {
    throw new FeedItemDecodeError('danmakuTimeline episode identity mismatch')
  }
  const episodeStartMs = readCount(value, 'episodeStartMs', 'danmakuTimeline.episodeStartMs')
  return { bindingId, bindingRevision, releaseId, episodeId: boundEpisodeId, episodeStartMs }
}
