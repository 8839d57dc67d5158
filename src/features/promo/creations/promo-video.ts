/*
 * Fetches a promo video, has its vod refreshed or tried again, and decodes covers. Answers count
 * as unknown data: small helpers turn a missing or unfit field into null, a fallback or no key at
 * all, so one odd field does not lose the whole video. The two requests do not throw when they
 * fail, but give ok: false with a kind to branch on. nextPromoVodAttempt works out the attempt
 * number that a retry ticket carries, and the ticket goes into the idempotency key. A retry with a
 * readable answer also tells the work lists.
 */
import { failureFacts, isOutcomeUnknown } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeContentCardState, type ContentCardState } from '@/features/consume/content/public-content-card'
import {
  PROMO_VOD_STATES,
  promoReviewOf,
  readPromoReviewStatus,
  type PromoVodState,
} from '@/features/create/works/promo-states'
import { notifyWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { isObjectRecord } from '@/lib/object-record'

/** The story of a video, which its owner may keep to themselves. */
export type PromoOriginalStory = ContentCardState | { state: 'private'; preview: { assetId: string; title: string } }

/**
 * Follows the decoder, so a field changed there changes here too.
 */
export type PromoVideoMeta = ReturnType<typeof decodePromoVideo>
export type PromoVideoResult<T> = { ok: true; data: T } | { ok: false; kind: string; message: string }

/**
 * An empty string is still a string: it comes back as it is, and the fallback does not replace it.
 */
const textOr = (value: unknown, fallback = ''): string => (typeof value === 'string' ? value : fallback)
/**
 * Here an empty string counts as missing.
 */
const textOrNull = (value: unknown): string | null => textOr(value) || null
const numberOrNull = (value: unknown): number | null => (typeof value === 'number' ? value : null)
/**
 * Gives back the entry of the list, not the value sent, which is how the narrow type comes about
 * without a cast.
 */
const oneOf = <Value extends string>(values: readonly Value[], value: unknown): Value | null =>
  values.find((one) => one === value) ?? null

/**
 * A private story needs both an id and a title after trimming: a title of spaces gives the error
 * state. Everything else, non-objects included, goes to the decoder of public cards.
 */
function decodeOriginalStory(value: unknown): PromoOriginalStory {
  if (!isObjectRecord(value) || value.state !== 'private') return decodeContentCardState(value)
  const preview = isObjectRecord(value.preview) ? value.preview : {}
  const [assetId, title] = [textOr(preview.assetId).trim(), textOr(preview.title).trim()]
  return assetId && title ? { state: 'private', preview: { assetId, title } } : { state: 'error' }
}

/**
 * A starring among the parameters wins even when its value is unknown: 'crowd' there and 'ai' in
 * starringMode give null, not 'ai'. starringMode counts only when the parameters have no such key.
 */
function starringOf({ parameters, starringMode }: Record<string, unknown>): 'self' | 'ai' | null {
  const hasOwn = isObjectRecord(parameters) && Object.hasOwn(parameters, 'starring')
  return oneOf(['self', 'ai'], hasOwn ? parameters.starring : starringMode)
}

function decodePromoVideo(sent: Record<string, unknown>, assetId: string) {
  const reviewStatus = readPromoReviewStatus(sent.reviewStatus)
  const { phase } = promoReviewOf(reviewStatus)
  const vodState = oneOf(PROMO_VOD_STATES, sent.vodState) ?? 'none'
  const duration = numberOrNull(sent.finalCutDurationSeconds)
  const { originalCoverMediaId, originalCoverUrl, novelVersionId, showAiLabel } = sent
  // The original cover is passed on with both its id and its address, or not at all.
  const hasOriginalCover = typeof originalCoverMediaId === 'string' && typeof originalCoverUrl === 'string'
  // Spreading false or an empty string adds no key, so coverUrl, showAiLabel and the like are
  // absent when unfit, not undefined. novelVersionId differs: a null that was sent is kept, and
  // only other unfit values drop the key. The reason of a review is given only in the phase
  // 'refused', and the phase 'published' counts as published even if the flag was not sent.
  return {
    assetId,
    title: textOr(sent.title),
    intro: textOr(sent.intro),
    coverLabel: textOr(sent.coverLabel, '服务端封面'),
    ...(textOr(sent.coverUrl) && { coverUrl: textOr(sent.coverUrl) }),
    coverSource: oneOf(['ai', 'upload'], sent.coverSource),
    coverMediaId: textOrNull(sent.coverMediaId),
    ...(hasOriginalCover && { originalCoverMediaId, originalCoverUrl }),
    ...((typeof novelVersionId === 'string' || novelVersionId === null) && { novelVersionId }),
    ...('originalStory' in sent && { originalStory: decodeOriginalStory(sent.originalStory) }),
    reviewStatus,
    reviewReason: phase === 'refused' ? textOrNull(sent.reviewReason) : null,
    published: sent.published === true || phase === 'published',
    vodState,
    vodAttempt: numberOrNull(sent.vodAttempt) ?? 0,
    /** Where it can be played. */
    assetUrl: vodState === 'ready' ? textOrNull(sent.assetUrl) : null,
    starringMode: starringOf(sent),
    finalCutDurationSeconds: duration !== null && Number.isFinite(duration) && duration > 0 ? duration : null,
    finalCutMediaId: textOrNull(sent.finalCutMediaId),
    finalCutState: oneOf(['confirmed', 'unconfirmed'], sent.finalCutState) ?? ('unknown' as const),
    mediaGeneration: numberOrNull(sent.mediaGeneration),
    serverVersion: numberOrNull(sent.draftSequence) ?? 1,
    releaseId: textOrNull(sent.releaseId),
    releaseRevision: numberOrNull(sent.releaseRevision),
    declaredAiUsage: textOr(sent.declaredAiUsage, 'unknown'),
    ...(typeof showAiLabel === 'boolean' && { showAiLabel }),
    ownerUserId: textOrNull(sent.ownerUserId),
  }
}

/** Sample pages have no video of their own. */
export interface PromoFixtureQuery {
  visualSeed?: unknown
  sandbox?: unknown
  forceBlockedByEnvironment?: unknown
  simulate?: unknown
}
export function isPromoFixtureQuery(query: PromoFixtureQuery): boolean {
  // These values come in as unknown, so both the boolean and its two spellings as text count. The
  // number 1 does not.
  const isOn = (value: unknown): boolean => value === true || value === '1' || value === 'true'
  const { visualSeed, sandbox, forceBlockedByEnvironment, simulate } = query
  // For simulate, text that is not blank is enough, so even '0' makes it a sample.
  return [visualSeed, sandbox, forceBlockedByEnvironment].some(isOn) || textOr(simulate).trim() !== ''
}

/**
 * Encoding keeps an id within one segment of the path: 'a/b' becomes 'a%2Fb'.
 */
export const promoVideoPath = (assetId: string): string => `/api/v1/promo-videos/${encodeURIComponent(assetId)}`

/** For logs: screens have words of their own. */
function failed(error: unknown, fallback: string): { ok: false; kind: string; message: string } {
  // A failure that carries no code of its own is filed under 'network'.
  const kind = failureFacts(error).code ?? 'network'
  return { ok: false, kind, message: error instanceof Error ? error.message : fallback }
}

/** A promo video as its maker sees it. */
export async function fetchPromoVideoMeta(
  options: PromoFixtureQuery & { assetId?: string; refreshVod?: boolean },
): Promise<PromoVideoResult<PromoVideoMeta>> {
  // Comes before the id is looked at, so a sample page never causes a request, even with a valid
  // id.
  if (isPromoFixtureQuery(options)) {
    return { ok: false, kind: 'unavailable', message: '当前页面不可用，请从作品列表重新进入' }
  }
  const assetId = options.assetId?.trim()
  if (!assetId) return { ok: false, kind: 'context', message: '缺少宣发视频信息，请从我的作品重新进入' }
  try {
    // A refresh is a POST to its own path, but its answer is decoded in the same way as that of a
    // plain read.
    const [path, method] = options.refreshVod
      ? [`${promoVideoPath(assetId)}/vod:refresh`, 'POST' as const]
      : [promoVideoPath(assetId), 'GET' as const]
    const { data } = await getConsumerApiClient().request(path, { method })
    // Without an id of its own the answer is not taken for a video. The id passed on is the one in
    // the answer, not the one asked for.
    if (isObjectRecord(data) && typeof data.assetId === 'string') {
      return { ok: true, data: decodePromoVideo(data, data.assetId) }
    }
    return { ok: false, kind: 'decode', message: 'promo_meta_decode_failed' }
  } catch (error) {
    return failed(error, 'promo_meta_failed')
  }
}

/** The kind of a failure after which the server may have done it all the same. */
export const UNHEARD = 'unheard'

/**
 * Names one failure of one piece of media. To press again for the same failure, pass the same
 * three values: a changed one makes another key, and so another request in the server's eyes.
 */
export interface PromoVodRetryTicket {
  mediaId: string
  generation: number
  attempt: number
}

/** However often it is pressed for one failure, the server tries once. */
export async function retryPromoVod(
  assetId: string,
  { mediaId, generation, attempt }: PromoVodRetryTicket,
): Promise<PromoVideoResult<{ vodState: PromoVodState }>> {
  try {
    const { data } = await getConsumerApiClient().request(`${promoVideoPath(assetId.trim())}/vod:retry`, {
      method: 'POST',
      headers: { 'Idempotency-Key': ['promo-vod-retry', assetId, mediaId, generation, attempt].join(':') },
    })
    // An answer without a known state is a decode failure, and the lists hear nothing of it.
    const vodState = isObjectRecord(data) ? oneOf(PROMO_VOD_STATES, data.vodState) : null
    if (!vodState) return { ok: false, kind: 'decode', message: 'promo_vod_retry_decode_failed' }
    notifyWorkListsChanged('promos')
    return { ok: true, data: { vodState } }
  } catch (error) {
    // When nobody can tell whether the request took effect, the kind becomes UNHEARD and the
    // message stays. The caller can then repeat it with the same ticket.
    const failure = failed(error, 'promo_vod_retry_failed')
    return isOutcomeUnknown(error) ? { ...failure, kind: UNHEARD } : failure
  }
}

/**
 * Only a failure earns a new number: 'failed' after 2 gives 3. In the other states the last number
 * stays, and with it the key, so pressing again is no new attempt. A failed one with no usable
 * count starts at 1.
 */
export function nextPromoVodAttempt(state: PromoVodState, last: number): number {
  if (state !== 'failed') return Math.max(1, last)
  return Number.isFinite(last) && last >= 1 ? last + 1 : 1
}

export interface PromoCover {
  mediaId: string
  coverLabel: string
  coverUrl?: string
}

/**
 * Only the media id is required. A missing label becomes empty text, and an empty address leaves
 * the key out.
 */
export function decodePromoCover(data: unknown): { ok: true; data: PromoCover } | { ok: false; message: string } {
  if (!isObjectRecord(data)) return { ok: false, message: 'promo_cover_decode_failed' }
  const [mediaId, coverUrl] = [textOr(data.mediaId), textOr(data.coverUrl)]
  if (!mediaId) return { ok: false, message: 'promo_cover_missing_mediaId' }
  return { ok: true, data: { mediaId, coverLabel: textOr(data.coverLabel), ...(coverUrl && { coverUrl }) } }
}
