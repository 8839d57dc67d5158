/*
 * Asks the server for a lease on one episode and turns the reply into a single address to play.
 * The reply is decoded first, then its sources are sifted, and the ids are compared with those
 * asked for. Whatever goes wrong on the way, a thrown request included, ends in the same refusal,
 * so callers need no catch of their own.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decode, filled, instant, positiveInteger } from '@/lib/decode'
import { endOnArrival } from '@/platform/arrival'
import { unwrapData } from '../../../works/record-readers'
import { dramaPath } from '../drama-service'

/** The owner's leave to watch one episode for a while. */
export interface DramaPreviewDescriptor {
  assetId: string
  episodeId: string
  mediaId: string
  generation: number
  /** When its address ends. */
  expiresAt: string
  sourceUrl: string
}

export type DramaPreviewResult = { ok: true; data: DramaPreviewDescriptor } | { ok: false; message: string }

/**
 * Sources stay unknown here, so that one malformed entry doesn't cost the whole lease; they are
 * checked one by one later.
 */
const leaseSchema = v.object({
  assetId: v.string(),
  episodeId: v.string(),
  mediaId: filled,
  generation: positiveInteger,
  expiresAt: v.pipe(instant, v.transform(endOnArrival)),
  sources: v.array(v.unknown()),
})
const sourceSchema = v.object({
  protocol: v.picklist(['mp4', 'hls']),
  url: v.pipe(v.string(), v.regex(/^https:\/\/\S+$/)),
})

export async function fetchDramaEpisodePreview(assetId: string, episodeId: string): Promise<DramaPreviewResult> {
  try {
    const path = dramaPath(assetId, `episodes/${encodeURIComponent(episodeId)}/preview`)
    const { sources, ...lease } = decode(leaseSchema, unwrapData((await getConsumerApiClient().request(path)).data))
    const playable = sources.filter((source) => v.is(sourceSchema, source))
    // An mp4 wins wherever it stands in the list: [hls, mp4] gives the mp4, [hls] alone the
    // stream.
    const source = playable.find(({ protocol }) => protocol === 'mp4') ?? playable[0]
    if (source && lease.assetId === assetId && lease.episodeId === episodeId) {
      return { ok: true, data: { ...lease, sourceUrl: source.url } }
    }
  } catch {
    // Told below, as everything else that leaves nothing to play.
  }
  return { ok: false, message: '当前暂不能预览这部视频，请稍后重试' }
}
