/*
 * Reads the stories page by page and asks the server whether one of them has changed its review,
 * its release or its production version. The cursor that comes in is handed on as it is, and
 * `load` itself keeps no place in the list.
 */
import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { filled } from '@/lib/decode'
import { fetchMineStoriesPage, storedStorySchema, type MineStoriesPage } from '../../mine-stories'
import { findWork, readStatus, type MineWorkResource } from './mine-resource'

const PAGE = 20

const areDistinct = (values: readonly string[]): boolean => new Set(values).size === values.length

/**
 * With `cursors` a, b a `nextCursor` of a is refused, as following it would lead back to a page
 * already read. A null `nextCursor` isn't counted.
 */
const storedSchema = v.pipe(
  v.object({ items: v.array(storedStorySchema), nextCursor: v.nullable(filled), cursors: v.array(filled) }),
  v.check(
    ({ items, nextCursor, cursors }) =>
      areDistinct([...cursors, ...(nextCursor === null ? [] : [nextCursor])]) &&
      areDistinct(items.map(({ assetId }) => assetId)),
  ),
)

export const ownStories: MineWorkResource<MineStoriesPage> = {
  load: ({ client, signal }, cursor) => fetchMineStoriesPage(client, { limit: PAGE, cursor, signal }),
  isUnderWay: ({ reviewState }) => reviewState === 'reviewing',
  async hasMovedOn({ items }, id, server) {
    const story = findWork(items, id)
    if (!story) return false
    const path = `/api/v1/novels/${encodeURIComponent(id)}/confirmation`
    const status = await readStatus(server, path).catch((error: unknown): Record<string, unknown> => {
      // Of a story that was taken offline the server tells nothing else.
      const isOffline = failureFacts(error).serverCode === 'release_delisted'
      // `releaseId` is missing here and so becomes null below: a story listed with release r1 has
      // moved on, one listed with null has not.
      if (isOffline) return { reviewState: story.reviewState }
      throw error
    })
    // A missing production version counts as unchanged.
    const { reviewState, releaseId = null, productionVersionId = story.productionVersionId } = status
    const isSame = reviewState === story.reviewState && releaseId === story.publishedReleaseId
    return !isSame || productionVersionId !== story.productionVersionId
  },
  canShowCopy: (copy) => v.is(storedSchema, copy),
}
