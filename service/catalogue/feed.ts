/*
 * Serves the pages of the feed and renews the preview of a single work. The cursor carries the
 * time of the first page and the next start, so all pages share one asOf and paging ends fifteen
 * minutes after it began, however many pages were read. Blocked owners are taken out after the
 * slice: a page can be shorter than its limit, while total and cursor still count the hidden
 * entries.
 */
import type { FeedPageHeader } from '@/features/consume/content/feed-envelope'
import { Refusal, success } from '../replies'
import { signedIn, type Call, type Routes } from '../router'
import { findSession } from '../sessions'
import { describeEntry, describePreview, type EntryReply } from './entries'
import { listEntries } from './listing'
import { ownerIdOf, requireWork } from './works'

type PageReply = Omit<FeedPageHeader, 'sourceItemCount'> & { items: EntryReply[] }

interface Cursor {
  asOf: string
  start: number
}

const CURSOR_MS = 15 * 60_000
const USUAL_LIMIT = 20

const writeCursor = (cursor: Cursor): string => Buffer.from(JSON.stringify(cursor)).toString('base64url')

function readCursor(text: string | null): Cursor {
  if (text === null) return { asOf: new Date().toISOString(), start: 0 }
  try {
    const { asOf, start } = JSON.parse(Buffer.from(text, 'base64url').toString()) as Partial<Cursor>
    // The age is that of the first page, as asOf is handed on unchanged. A missing or unreadable
    // asOf fails this comparison.
    const isYoung = Date.parse(asOf ?? '') > Date.now() - CURSOR_MS
    if (asOf && isYoung && Number.isInteger(start)) return { asOf, start: Number(start) }
  } catch {
    // Told below, like a cursor that has grown too old.
  }
  throw new Refusal(400, 'invalid_cursor', '列表已更新，请刷新')
}

function answerFeed({ world, request, url: { searchParams } }: Call): Response {
  const viewerId = findSession(world, request)?.userId
  if (searchParams.get('feed_type') === 'following' && !viewerId) throw new Refusal(401, 'unauthorized', '请先登录')
  const { asOf, start } = readCursor(searchParams.get('cursor'))
  // A limit that is missing, 0 or no number becomes 20.
  const end = start + (Number(searchParams.get('limit')) || USUAL_LIMIT)
  const entries = listEntries(world, searchParams, viewerId)
  const items = entries
    .slice(start, end)
    .map((entry, index) => describeEntry(world, entry, start + index, viewerId))
    .filter((item) => item.itemType === 'ad' || !world.blocks.has(`${viewerId} ${item.publicContentCard.ownerUserId}`))
  // With 45 entries, a page that ends at 40 gets a cursor and one that ends at 60 gets null.
  const nextCursor = end < entries.length ? writeCursor({ asOf, start: end }) : null
  return success<PageReply>({ items, nextCursor, asOf, total: entries.length })
}

export const feedRoutes: Routes = {
  'GET /api/v1/feed': answerFeed,

  'GET /api/v1/feed/:releaseId/watch-preview': signedIn(({ world, params, account }) => {
    const work = requireWork(world, params.releaseId)
    if (work.kind === 'novel') throw new Refusal(404, 'preview_not_found')
    // The key names the one who blocks first, then the blocked owner.
    const isBlocked = world.blocks.has(`${account.userId} ${ownerIdOf(work)}`)
    if (isBlocked) throw new Refusal(403, 'watch_preview_access_denied')
    return success(describePreview(world, work, true))
  }),
}
