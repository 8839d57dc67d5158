import { unseenComments } from './activity/sample-activity'
import { findWork, ownerIdOf } from './catalogue/works'
import { makeComments } from './comment-samples'
import type { KeptComment } from './kept-activity'
import { hasSamples } from './people'
import type { World } from './world'

/** Sample people have talked about any release, also an unknown one. What somebody publishes who has signed up is new to them. */
export function isTalkedOf(world: World, releaseId: string): boolean {
  const work = findWork(world, releaseId)
  return !work || hasSamples(ownerIdOf(work))
}

/** They are written when they are first asked for. */
export function commentsOf(world: World, releaseId: string): KeptComment[] {
  const known = world.comments.get(releaseId)
  if (known) return known
  const comments = isTalkedOf(world, releaseId)
    ? [...makeComments(releaseId, world.authors.get(releaseId)), ...unseenComments(releaseId)]
    : []
  for (const { commentId, authorId } of comments) world.authors.set(`${releaseId}/${commentId}`, authorId)
  world.comments.set(releaseId, comments)
  return comments
}

export const countComments = (world: World, releaseId: string): number =>
  commentsOf(world, releaseId).filter((comment) => comment.kind === 'basic' && comment.state === 'visible').length
