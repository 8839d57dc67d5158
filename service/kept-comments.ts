import { unseenComments } from './activity/sample-activity'
import { makeComments } from './comment-samples'
import type { KeptComment } from './kept-activity'
import type { World } from './world'

/** Any release has comments, whether or not anybody knows it otherwise. */
export function commentsOf(world: World, releaseId: string): KeptComment[] {
  const known = world.comments.get(releaseId)
  if (known) return known
  const comments = [...makeComments(releaseId, world.authors.get(releaseId)), ...unseenComments(releaseId)]
  for (const { commentId, authorId } of comments) world.authors.set(`${releaseId}/${commentId}`, authorId)
  world.comments.set(releaseId, comments)
  return comments
}

export const countComments = (world: World, releaseId: string): number =>
  commentsOf(world, releaseId).filter((comment) => comment.kind === 'basic' && comment.state === 'visible').length
