/*
 * Keeps the wishes of readers for a story to be made into a drama. One route sets or withdraws a
 * wish and the other reads it, and both answer with describeWish, so a client sees the same shape
 * either way. A wish is a "userId releaseId" mark in the world.
 */
import type { WishStatus } from '@/features/consume/content/wish-status'
import { requireStory } from '../novels/chapters'
import { Refusal, success } from '../replies'
import { signedIn, type Routes } from '../router'
import type { World } from '../world'
import { dramas } from './dramas'
import type { Story } from './work'

const markOf = ({ releaseId }: Story, viewerId?: string): string => `${viewerId} ${releaseId}`

/**
 * Searches only the dramas of this one list and gives undefined if none was made from the story.
 */
export const adaptationOf = ({ releaseId }: Story) => dramas.find(({ storyId }) => storyId === releaseId)

export function describeWish(world: World, story: Story, viewerId?: string): WishStatus {
  const { releaseId, views } = story
  // The space before the id makes the whole id match, so one that merely ends alike isn't counted.
  const made = [...world.wishes].filter((mark) => mark.endsWith(` ${releaseId}`)).length
  // Views give a base to which real wishes are added: 284,600 views make 3,162, and two marks
  // raise that to 3,164.
  return { releaseId, wished: world.wishes.has(markOf(story, viewerId)), wishCount: Math.round(views / 90) + made }
}

/** The story is named in the body, or in the address. */
const storyOf = (call: Parameters<typeof requireStory>[0], releaseId: unknown): Story =>
  requireStory({ ...call, params: { releaseId: String(releaseId) } })

export const wishRoutes: Routes = {
  'POST /api/v1/wishes': signedIn((call) => {
    const { world, account, body } = call
    const story = storyOf(call, body.releaseId)
    if (typeof body.enabled !== 'boolean') throw new Refusal(400, 'validation_error')
    // Comes before the mark is touched, so once a drama exists a wish can be neither set nor
    // withdrawn.
    if (adaptationOf(story)) throw new Refusal(409, 'wish_closed_by_adaptation')
    const mark = markOf(story, account.userId)
    if (body.enabled) world.wishes.add(mark)
    else world.wishes.delete(mark)
    return success(describeWish(world, story, account.userId))
  }),
  'GET /api/v1/wishes/me': signedIn((call) =>
    success(describeWish(call.world, storyOf(call, call.url.searchParams.get('release_id')), call.account.userId)),
  ),
}
