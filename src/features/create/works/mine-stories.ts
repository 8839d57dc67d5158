/*
 * Reads pages of an author's own stories and turns each entry into the shape that the work lists
 * use. `fetchMineStoriesPage` builds the query and passes the reply to `decodePage`, which refuses
 * a page for one bad entry. `listProductionSourceStories` builds on it for choosing a story to
 * produce, and turns failures of its requests into a result instead of throwing. The schemas for
 * stored copies mirror the decoded shape.
 */
import * as v from 'valibot'
import type { RequestClient } from '@/api/request-client'
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { filled, lenientOrNull, wholeNumber } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { parseReleasePreset } from '../publishing/release-presets'
import { resolveProductionSourceVersionId } from './production-source'
import { storedWorkFields, textOrNone } from './stored-work'
import type { WorkItem } from './work-item'

/**
 * The last check lets a missing or null `productionVersionId` pass. A given one must be the
 * entry's own: with `versionId` "v1", "v1" passes and "v2" fails.
 */
const entrySchema = v.pipe(
  v.object({
    assetId: filled,
    versionId: filled,
    title: v.string(),
    summary: v.string(),
    tags: v.array(v.string()),
    itemCount: wholeNumber,
    visibility: v.string(),
    releaseId: v.nullable(filled),
    productionVersionId: v.optional(v.nullable(v.string())),
    reviewState: v.picklist(['unsubmitted', 'reviewing', 'rejected', 'published']),
    stats: v.object({ likeCount: wholeNumber, viewCount: wholeNumber }),
    publishedAt: v.optional(v.unknown()),
    releasePreset: v.optional(v.unknown()),
    coverUrl: lenientOrNull(v.string()),
    coverMediaId: lenientOrNull(v.string()),
  }),
  v.check(
    ({ productionVersionId, versionId }) => (productionVersionId ?? versionId) === versionId,
    'A story is produced in another version than its own',
  ),
)

/** A story as its author's own list tells of it. */
export interface MineStoryItem extends Omit<
  WorkItem,
  | 'draftSequence'
  | 'releaseMode'
  | 'premiereEligibility'
  | 'openSubmission'
  | 'coverCandidateUrl'
  | 'coverCandidateMediaId'
  | 'coverSource'
  | 'publication'
> {
  kind: 'novel'
}

/** Of a story that isn't online. A field that these lack doesn't compile. */
const storedStoryFields = {
  ...storedWorkFields,
  kind: v.literal('novel'),
  reviewState: v.optional(v.string()),
  visualStatus: v.picklist(['unpublished', 'pending']),
  confirmedVersionId: filled,
  publishedReleaseId: v.nullish(v.null()),
  publishedVersionId: v.nullish(v.null()),
  publishedAt: v.nullish(v.null()),
} satisfies Record<keyof MineStoryItem, v.GenericSchema>

/** What the phone's copy of a story has to look like. */
export const storedStorySchema = v.variant('visualStatus', [
  v.object(storedStoryFields),
  v.object({
    ...storedStoryFields,
    visualStatus: v.literal('published'),
    confirmedVersionId: textOrNone,
    publishedReleaseId: filled,
    publishedVersionId: filled,
    publishedAt: v.string(),
  }),
])

export interface MineStoriesPage {
  items: MineStoryItem[]
  nextCursor: string | null
  cursors: string[]
}

function decodePage(reply: unknown): MineStoriesPage {
  if (!isObjectRecord(reply)) throw new Error('故事列表无效')
  const { items, nextCursor } = reply
  // The cursor has to be there, as null at the end of the list. A missing one is refused, so a
  // cut-off reply isn't taken for the last page.
  if (!Array.isArray(items) || !v.is(v.nullable(filled), nextCursor)) throw new Error('故事分页无效')
  const stories = items.map(decodeStory)
  // Ids "a", "a", "b" make a set of two for three stories, so the page is refused.
  if (new Set(stories.map(({ assetId }) => assetId)).size < stories.length) throw new Error('故事数据无效')
  return { items: stories, nextCursor, cursors: [] }
}

function decodeStory(value: unknown): MineStoryItem {
  const decoded = v.safeParse(entrySchema, value)
  if (!decoded.success) throw new Error('故事数据无效')
  // These fields are taken out so that the spread below carries none of them over unexamined; each
  // is set anew or left out.
  const { releaseId, versionId, publishedAt, releasePreset, reviewState, visibility, ...story } = decoded.output
  const isReleased = releaseId !== null
  const isDated = typeof publishedAt === 'string' && !Number.isNaN(Date.parse(publishedAt))
  // Only a released story needs a readable date. Otherwise the date is ignored and becomes null.
  if (isReleased && !isDated) throw new Error('故事发布时间无效')
  // `releaseId` decides the rest. With "r1" and version "v2" the story is published and
  // `publishedVersionId` is "v2". With null it is a private draft, "v2" becomes
  // `confirmedVersionId`, and a review under way makes it pending. A released story gets no
  // `confirmedVersionId` key at all. The reply has no count of plays, so it is set to 0.
  return {
    ...story,
    kind: 'novel',
    reviewState,
    publishedReleaseId: releaseId,
    stats: { ...story.stats, playCount: 0 },
    visibility: isReleased ? visibility : 'private_draft',
    releasePreset: isReleased ? parseReleasePreset(releasePreset) : null,
    publishedVersionId: isReleased ? versionId : null,
    publishedAt: isReleased && isDated ? publishedAt : null,
    visualStatus: isReleased ? 'published' : reviewState === 'reviewing' ? 'pending' : 'unpublished',
    ...(!isReleased && { confirmedVersionId: versionId }),
  }
}

/** Only stories that can be produced, or one of them. */
export interface ProductionFilter {
  storyAssetId?: string
  sourceVersionId?: string
}

/**
 * An empty `production` object still asks for producible stories only; leaving it out asks for
 * all.
 */
interface PageQuery {
  limit: number
  cursor?: string | null
  production?: ProductionFilter
  signal?: AbortSignal
}

/**
 * The story's id wins over the version: when both are given, only `storyAssetId` is sent. Values
 * that are undefined stay out of the query.
 */
export async function fetchMineStoriesPage(
  client: RequestClient,
  { limit, cursor, production, signal }: PageQuery,
): Promise<MineStoriesPage> {
  const { storyAssetId, sourceVersionId } = production ?? {}
  const path = withQuery('/api/v1/creator/mine-stories', {
    limit,
    cursor: cursor ?? undefined,
    productionOnly: production ? 'true' : undefined,
    storyAssetId,
    sourceVersionId: storyAssetId ? undefined : sourceVersionId,
  })
  return decodePage((await client.request(path, { signal })).data)
}

/**
 * `resumeCursor` is there only when more pages follow. Pass it back as `cursor` to go on.
 */
export type ProductionStories =
  | { ok: true; data: MineStoryItem[]; resumeCursor?: string }
  | { ok: false; kind: 'unknown' | 'blocked_by_env'; message: string; status?: number }

const PAGE = 20
const STALE: ProductionStories = { ok: false, kind: 'unknown', message: '作品列表已失效' }

interface ProductionQuery {
  cursor?: string
  requestedStoryAssetId?: string
  requestedVersionId?: string
}

/** The stories that can be produced; the one that was asked for alone, when it can. */
export async function listProductionSourceStories(
  isCurrent: () => boolean,
  { cursor, requestedStoryAssetId, requestedVersionId }: ProductionQuery = {},
): Promise<ProductionStories> {
  if (!isCurrent()) return STALE
  const client = getConsumerApiClient()
  try {
    // A cursor means that a list is being continued, so the search for one story belongs to the
    // first call only.
    if (!cursor && (requestedStoryAssetId || requestedVersionId)) {
      const production = { storyAssetId: requestedStoryAssetId, sourceVersionId: requestedVersionId }
      const { items } = await fetchMineStoriesPage(client, { limit: 1, production })
      if (!isCurrent()) return STALE
      // The server's answer is checked again. By id, the story must match and have a version to
      // produce; by version alone, that version must be the one asked for.
      const wanted = items.find((story) => {
        const source = resolveProductionSourceVersionId(story)
        return requestedStoryAssetId ? story.assetId === requestedStoryAssetId && source : source === requestedVersionId
      })
      // Without a match the general list below is fetched, so the person can choose another story.
      if (wanted) return { ok: true, data: [wanted] }
    }
    const { items, nextCursor } = await fetchMineStoriesPage(client, { limit: PAGE, cursor, production: {} })
    // A cursor that leads back to itself would have the caller load the same page for ever. The
    // throw lands in the catch below.
    if (nextCursor && nextCursor === cursor) throw new Error('故事分页重复')
    // Asked again after the wait, since the caller may have moved on in the meantime.
    return isCurrent() ? { ok: true, data: items, ...(nextCursor && { resumeCursor: nextCursor }) } : STALE
  } catch (error) {
    // Replies that can't be decoded end here just as failed requests do. The status is added only
    // when there is one.
    const status = failureFacts(error).status
    return { ok: false, kind: 'blocked_by_env', message: '作品列表暂不可用', ...(status && { status }) }
  }
}
