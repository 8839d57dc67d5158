/*
 * Lists the works that the signed-in viewer has liked or kept, page by page. It reads the marks
 * that the like and favorite routes write, turns each back into a work and drops those that no
 * longer lead to one. Filtering comes before paging, so the total and the cursor count only what
 * can be shown.
 */
import type { CollectionPage } from '@/features/consume/content/collection-page'
import { describeCard } from './catalogue/cards'
import { findWork } from './catalogue/works'
import { success } from './replies'
import { signedIn, type Routes } from './router'

/** What the viewer likes or keeps, the latest first. */
const answerCollection = (kind: 'likes' | 'favorites') =>
  signedIn(({ world, account, url: { searchParams } }) => {
    // A missing, zero or unreadable limit becomes 20.
    const [contentKind, limit] = [searchParams.get('content_kind'), Number(searchParams.get('limit')) || 20]
    const start = Number(searchParams.get('cursor')) || 0
    // Marks come out in the order in which they were added, hence the reversal. The space after
    // the user id keeps a longer id with the same beginning out.
    const works = [...world[kind]]
      .filter((mark) => mark.startsWith(`${account.userId} `))
      .map((mark) => findWork(world, mark.slice(account.userId.length + 1)))
      .filter((work) => work !== undefined)
      .filter((work) => work.kind !== 'promo_video' && (!contentKind || work.kind === contentKind))
      .reverse()
    const items = works.slice(start, start + limit).map((work) => {
      const { releaseId, title, subtitle, coverUrl, coverMediaId } = describeCard(world, work)
      const contentKind = work.kind === 'novel' ? ('novel' as const) : ('drama' as const)
      const resource = {
        releaseId,
        title,
        subtitle,
        coverUrl,
        coverMediaId,
        contentKind,
        availability: 'available' as const,
      }
      return { interactionId: `${kind} ${account.userId} ${releaseId}`, releaseId, state: 'enabled', resource }
    })
    // The cursor is a plain offset: 45 works at 20 a page give "20", then "40", then null.
    const nextCursor = start + limit < works.length ? String(start + limit) : null
    return success<CollectionPage>({ items, nextCursor, asOf: new Date().toISOString(), total: works.length })
  })

export const collectionRoutes: Routes = {
  'GET /api/v1/likes': answerCollection('likes'),
  'GET /api/v1/favorites': answerCollection('favorites'),
}
