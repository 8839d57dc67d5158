/*
 * Answers the lists of somebody's own works. Each route gets the creation and the account through
 * inCreation, gathers that person's manuscripts, has them described by story-works and wraps the
 * items in a success reply. The release list adds the releases of dramas after those of stories.
 * The list of adopted stories is the one with filters and pages.
 */
import { success } from '../../replies'
import type { Routes } from '../../router'
import { inCreation, type CreationCall } from '../creation-call'
import { dramasOf } from '../dramas/dramas'
import { describeDramaRelease } from '../dramas/finished-drama'
import { manuscriptsOf } from '../stories/manuscripts'
import { describeMineStory, describeStoryRelease, describeStoryWork } from './story-works'

const storiesFor = ({ creation, account }: CreationCall) => manuscriptsOf(creation, account.userId)

function answerMineStories(call: CreationCall): Response {
  const { searchParams } = call.url
  const [storyId, versionId] = [searchParams.get('storyAssetId'), searchParams.get('sourceVersionId')]
  const stories = storiesFor(call)
    .filter(({ confirmedAt }) => confirmedAt)
    .map(describeMineStory)
    .filter(({ productionVersionId }) => productionVersionId || !searchParams.has('productionOnly'))
    .filter((story) => (!storyId || story.assetId === storyId) && (!versionId || story.versionId === versionId))
  // The cursor is an offset into the filtered stories, so a caller has to repeat the same filters
  // with it. With 5 stories and a limit of 2, the cursors run "2", "4" and then null.
  const start = Number(searchParams.get('cursor') ?? 0)
  const end = start + Number(searchParams.get('limit') ?? 20)
  return success({ items: stories.slice(start, end), nextCursor: end < stories.length ? String(end) : null })
}

/** What somebody has made, as the pages about their own works list it. */
export const workListRoutes: Routes = {
  'GET /api/v1/novels': inCreation((call) => success({ items: storiesFor(call).map(describeStoryWork) })),
  'GET /api/v1/releases': inCreation((call) => {
    // A drama without a release yields an empty array, which flatMap removes.
    const dramaReleases = dramasOf(call.creation, call.account.userId).flatMap((one) => describeDramaRelease(one) ?? [])
    return success({
      items: [...storiesFor(call).flatMap((story) => describeStoryRelease(story) ?? []), ...dramaReleases],
    })
  }),
  'GET /api/v1/creator/mine-stories': inCreation(answerMineStories),
}
