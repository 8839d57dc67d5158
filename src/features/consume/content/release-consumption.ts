/*
 * Fetches one release and turns the server's loose reply into a typed result. A blank id is
 * answered without a request. Otherwise the reply must have a capability with a known state and a
 * card that can be decoded, or the whole lookup fails. Counts, dates and the viewer's marks are
 * less strict: what can't be used becomes null or is left out. Whatever the request or a decoder
 * throws meets in one catch, which makes a failure result of it.
 */
import { isObjectRecord } from '@/lib/object-record'
import { contentFailure, contentFailureOf, type ContentResult } from './content-failure'
import type { RawRecord } from './field-checks'
import { decodeNovelReleaseDetail, type NovelReleaseDetail } from './novel-release-detail'
import { nonNegativeSafeIntOrNull } from './public-counts'
import {
  decodeContentCardState,
  decodePublicContentCard,
  type ContentCardState,
  type PublicContentCard,
} from './public-content-card'
import { requestRelease } from './request-release'

/**
 * Both the type of `state` and the check in `decodeCapability` come from this list, so a state
 * added here is accepted by both.
 */
const CAPABILITY_STATES = ['ready', 'unavailable', 'invalid'] as const

/** What a viewer may watch or read of a release. */
export interface ConsumptionCapability {
  kind: string
  state: (typeof CAPABILITY_STATES)[number]
  reasonCode: string | null
  /** The ids of its parts, such as its episodes, in their order. */
  componentIds: string[]
  /**
   * 0 when the server names no number.
   */
  episodeCount: number
}

export interface ReleaseConsumption {
  card: PublicContentCard
  /** Missing when the work is no story, or when the server told too little of it. */
  novelDetail?: NovelReleaseDetail
  capability: ConsumptionCapability
  /**
   * In the counts, null means that the server gave no usable number, which is not the same as 0.
   */
  likeCount: number | null
  commentCount: number | null
  playCount: number | null
  shareCount: number | null
  favoriteCount: number | null
  /** The viewer's own state; missing for guests. */
  viewerLiked?: boolean
  viewerFavorited?: boolean
  originalStory?: ContentCardState
  /**
   * The server's own text, passed on unchanged if `Date.parse` can read it.
   */
  publishedAt: string | null
}

/** `shareToken` comes with a shared link, and opens what only its readers may see. */
export async function fetchReleaseConsumption(
  releaseId: string,
  shareToken?: string | null,
): Promise<ContentResult<ReleaseConsumption>> {
  if (!releaseId.trim()) return contentFailure('invalid', '缺少合法作品 ID')
  try {
    // Decoding happens inside the `try` as well, because the card decoder throws on a missing
    // field.
    return decodeConsumption(await requestRelease(releaseId, { t: shareToken?.trim() }))
  } catch (error) {
    return contentFailureOf(error, 'network', '作品不存在或不可访问')
  }
}

function decodeConsumption(reply: unknown): ContentResult<ReleaseConsumption> {
  if (!isObjectRecord(reply) || !isObjectRecord(reply.consumptionCapability) || !reply.publicContentCard) {
    return contentFailure('decode', '作品详情缺少消费能力声明')
  }
  // Comes before the card is decoded, so an unknown state gets its own message even if the card
  // would throw.
  const capability = decodeCapability(reply.consumptionCapability)
  if (!capability) return contentFailure('decode', '作品消费能力状态无效')
  const { viewerLiked, viewerFavorited, publishedAt } = reply
  // TypeScript narrows `publishedAt` to a string wherever `isDate` is tested, which works because
  // both are constants.
  const isDate = typeof publishedAt === 'string' && !Number.isNaN(Date.parse(publishedAt))
  const card = decodePublicContentCard(reply.publicContentCard)
  const novelDetail = card.contentKind === 'novel' ? novelDetailOf(reply) : undefined
  // Spreading `undefined` or `false` adds no key, so an optional field is absent instead of being
  // present without a value.
  const data: ReleaseConsumption = {
    card,
    ...(novelDetail && { novelDetail }),
    capability,
    likeCount: Number.isInteger(reply.likeCount) ? Number(reply.likeCount) : null,
    commentCount: Number.isInteger(reply.commentCount) ? Number(reply.commentCount) : null,
    playCount: nonNegativeSafeIntOrNull(reply.playCount),
    shareCount: nonNegativeSafeIntOrNull(reply.shareCount),
    favoriteCount: nonNegativeSafeIntOrNull(reply.favoriteCount),
    ...(typeof viewerLiked === 'boolean' && { viewerLiked }),
    ...(typeof viewerFavorited === 'boolean' && { viewerFavorited }),
    ...('originalStory' in reply && { originalStory: decodeContentCardState(reply.originalStory) }),
    publishedAt: isDate ? publishedAt : null,
  }
  return { ok: true, data }
}

/**
 * Catches what the decoder throws, so that a novel with incomplete details still has its card and
 * capability. Without this the error would reach the outer catch and the whole release would fail.
 */
function novelDetailOf(reply: RawRecord): NovelReleaseDetail | undefined {
  try {
    return decodeNovelReleaseDetail(reply)
  } catch {
    return undefined
  }
}

/**
 * Refuses an unknown state alone. Other fields fall back to a default, and ids become strings:
 * `['e1', 2]` gives `['e1', '2']`.
 */
function decodeCapability(raw: RawRecord): ConsumptionCapability | undefined {
  const state = CAPABILITY_STATES.find((known) => known === raw.state)
  if (!state) return undefined
  return {
    kind: typeof raw.kind === 'string' ? raw.kind : 'unknown',
    state,
    reasonCode: typeof raw.reasonCode === 'string' ? raw.reasonCode : null,
    componentIds: Array.isArray(raw.componentIds) ? raw.componentIds.map(String) : [],
    episodeCount: Number(raw.episodeCount) || 0,
  }
}
