/*
 * Lists the works that a person has liked or kept, with one handler for both that differs only in
 * the set it reads. A mark is a string of user id, space and release id. The asker's own marks are
 * cut down to the release id, freed of trailers, described as resources and then handed out in
 * pages.
 */
import type { CollectionPage } from '@/features/consume/content/collection-page'
import { describeResource, isListed } from './resource'
import { success } from '../replies'
import { signedIn, type Routes } from '../router'

/** What the viewer likes or keeps, the latest first. */
const answerCollection = (kind: 'likes' | 'favorites') =>
  signedIn(({ world, account: { userId }, url: { searchParams } }) => {
    const [contentKind, limit] = [searchParams.get('content_kind'), Number(searchParams.get('limit')) || 20]
    const start = Number(searchParams.get('cursor')) || 0
    // A set keeps the order in which marks were added, so reversing it puts the latest first.
    const all = [...world[kind]]
      .filter((mark) => mark.startsWith(`${userId} `))
      .map((mark) => mark.slice(userId.length + 1))
      .filter((releaseId) => isListed(world, releaseId))
      .map((releaseId) => describeResource(world, releaseId))
      .filter((resource) => !contentKind || resource.contentKind === contentKind)
      .reverse()
    const items = all.slice(start, start + limit).map((resource) => {
      const { releaseId } = resource
      return { interactionId: `${kind} ${userId} ${releaseId}`, releaseId, state: 'enabled', resource }
    })
    // The cursor counts from the top of the filtered list: 25 works with a limit of 20 give "20",
    // then null.
    const nextCursor = start + limit < all.length ? String(start + limit) : null
    return success<CollectionPage>({ items, nextCursor, asOf: new Date().toISOString(), total: all.length })
  })

export const collectionRoutes: Routes = {
  'GET /api/v1/likes': answerCollection('likes'),
  'GET /api/v1/favorites': answerCollection('favorites'),
}
