import { randomUUID } from 'node:crypto'
import type { CursorPage } from '@/features/consume/content/cursor-page'
import type { HistoryEntry } from '@/features/me/activity/history'
import { Refusal, success } from '../replies'
import { signedIn, type Routes } from '../router'
import type { ReadingProgress } from '../kept-activity'
import type { World } from '../world'
import { describeResource, isListed } from './resource'

/** Each work stands there once, where it was last watched or read, the latest first. */
function historyOf(world: World, userId: string): HistoryEntry[] {
  const clearedUpTo = world.clearedHistories.get(userId)?.upToRevision ?? 0
  const latest = new Map<string, ReadingProgress>()
  for (const progress of world.readingProgress.values()) {
    const { userId: ownerId, releaseId, revision } = progress
    if (ownerId !== userId || revision <= clearedUpTo || !isListed(world, releaseId)) continue
    if (revision > (latest.get(releaseId)?.revision ?? 0)) latest.set(releaseId, progress)
  }
  return [...latest.values()]
    .map(({ releaseId, componentId, lastPosition, updatedAt, revision }) => {
      // Two works may be told of in the same millisecond.
      const cursor = [updatedAt, String(revision).padStart(9, '0'), releaseId].join(' ')
      return { releaseId, componentId, lastPosition, updatedAt, cursor, resource: describeResource(world, releaseId) }
    })
    .sort((one, other) => (one.cursor < other.cursor ? 1 : -1))
}

export const historyRoutes: Routes = {
  /** What is watched again meanwhile has moved up, so it isn't on a later page. */
  'GET /api/v1/history': signedIn(({ world, account, url: { searchParams } }) => {
    const [kind, cursor] = [searchParams.get('content_kind'), searchParams.get('cursor')]
    const all = historyOf(world, account.userId).filter(({ resource }) => !kind || resource.contentKind === kind)
    const rest = all.filter((entry) => !cursor || entry.cursor < cursor)
    const items = rest.slice(0, Number(searchParams.get('limit')) || 20)
    const nextCursor = (items.length < rest.length && items.at(-1)?.cursor) || null
    return success<CursorPage<HistoryEntry>>({ items, nextCursor, asOf: new Date().toISOString(), total: all.length })
  }),

  /** People go on where they stopped, also after they have cleared what others may read over their shoulder. */
  'POST /api/v1/history/clear': signedIn(({ world, account, body }) => {
    const { reason, idempotencyKey } = body
    if (typeof reason !== 'string' || typeof idempotencyKey !== 'string') throw new Refusal(400, 'invalid_request')
    const { userId } = account
    const before = world.clearedHistories.get(userId)
    const known = before?.receipts.get(idempotencyKey)
    if (known) return success({ ...known, deduplicated: true })
    const receipt = { receiptId: randomUUID(), deletedCount: historyOf(world, userId).length }
    const upToRevision = Math.max(0, ...Array.from(world.readingProgress.values(), ({ revision }) => revision))
    const receipts = new Map(before?.receipts).set(idempotencyKey, receipt)
    world.clearedHistories.set(userId, { upToRevision, receipts })
    return success({ ...receipt, deduplicated: false })
  }),
}
