/*
 * Keeps what people say about works and lists it again. A list starts from what the viewer may
 * see, is narrowed to a focus, a thread or a kind, is cut into a page, and only then described, so
 * names and friendships are looked up for that page alone. A post is checked and put at the front
 * of its work's list before the people concerned are told. The request id decides whether a post
 * is new, so it is looked up before anything is written.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { COMMENT_KIND_NAMES, COMMENT_KINDS } from '@/features/consume/comments/comment-kinds'
import type { commentItemSchema, commentsPageSchema } from '@/features/consume/comments/comment-records'
import type { CursorPage } from '@/features/consume/content/cursor-page'
import type { MyCommentEntry } from '@/features/me/activity/my-comments'
import { nonEmpty } from '@/lib/decode'
import { describeResource, isListed } from './activity/resource'
import { works } from './catalogue/works'
import { commentsOf } from './kept-comments'
import { findSamplePerson } from './people'
import { areFriends } from './relationships'
import { Refusal, success, type Reply } from './replies'
import { signedIn, type Call, type Routes } from './router'
import { findSession } from './sessions'
import { notifyOfWork } from './social/notifications/notices'
import type { KeptComment } from './kept-activity'
import type { World } from './world'

/**
 * An id without an account, or no id at all, gets the label of a person who has closed their
 * account.
 */
const nameOf = (world: World, userId?: string): string => world.accounts.get(userId ?? '')?.name ?? '已注销用户'

/**
 * `all` has to be the viewer's whole visible list and not just the page, because reply counts and
 * the answered comment are looked up in it.
 */
function describe(world: World, all: KeptComment[], comment: KeptComment, viewerId = '') {
  const { commentId, releaseId, authorId, rootId, parentId, body, kind, rating, createdAt } = comment
  // A direct answer to the thread's first comment has equal parentId and rootId and names nobody.
  // If B answers A and C answers B, both have A as root, and only C gets a label, that of B's
  // author. A parent that the viewer can't see leaves the label null.
  const answered = parentId === rootId ? undefined : all.find((other) => other.commentId === parentId)
  return {
    commentId,
    releaseId,
    body,
    kind,
    rating,
    createdAt,
    parentId,
    authorLabel: nameOf(world, authorId),
    authorUserId: authorId,
    authorAvatarUrl: world.accounts.get(authorId)?.avatarUrl ?? null,
    isOwn: authorId === viewerId,
    isWorkAuthor: authorId === world.authors.get(releaseId),
    isFriend: areFriends(world, authorId, viewerId),
    replyCount: all.filter((other) => other.rootId === commentId).length,
    replyToLabel: answered ? nameOf(world, answered.authorId) : null,
  } satisfies Reply<typeof commentItemSchema>
}

function statisticsOf(reviews: KeptComment[]) {
  // Reviews without a rating drop out here but still count in reviewCount. Ratings 5, 4, 2 and
  // null give an average of 11 / 3, a ratingCount of 3, a recommendPct of about 66.7 and a
  // reviewCount of 4. Without ratings, average and percentage are null, not 0.
  const ratings = reviews.flatMap(({ rating }) => rating ?? [])
  const share = (count: number): number | null => (ratings.length > 0 ? count / ratings.length : null)
  const recommended = share(ratings.filter((rating) => rating >= 4).length)
  return {
    averageRating: share(ratings.reduce((sum, rating) => sum + rating, 0)),
    ratingCount: ratings.length,
    recommendPct: recommended && recommended * 100,
    reviewCount: reviews.length,
  }
}

/** The thread's first comment, then the one that was asked for unless that is the same. */
function findFocus(comments: KeptComment[], focusId: string): KeptComment[] {
  // A first comment has no root to find, so it comes back alone. An unknown or hidden id gives an
  // empty list.
  const focus = comments.find(({ commentId }) => commentId === focusId)
  const root = focus && comments.find(({ commentId }) => commentId === focus.rootId)
  return [root, focus].flatMap((comment) => comment ?? [])
}

/** The cursor is how many are still to come: new comments stand above them, and those of blocked people are gone. */
function cutPage<Entry>(entries: Entry[], url: URL) {
  // With 50 entries the first page is 0 to 19 and the cursor "30". If two are added on top
  // meanwhile, 52 - 30 starts the next page at 22, which is the entry that stood at 20. If fewer
  // entries remain than the cursor says, the page starts at 0.
  const left = Number(url.searchParams.get('cursor')) || entries.length
  const start = Math.max(0, entries.length - left)
  const end = start + Number(url.searchParams.get('limit') ?? 20)
  const nextCursor = end < entries.length ? String(entries.length - end) : null
  return { items: entries.slice(start, end), nextCursor, asOf: new Date().toISOString() }
}

function answerList({ world, url, request }: Call): Response {
  const viewerId = findSession(world, request)?.userId
  const read = (name: string): string => url.searchParams.get(name) ?? ''
  // Blocks are keyed by viewer, then author, so this hides the people whom the viewer has blocked,
  // not those who blocked the viewer.
  const isShown = ({ state, authorId }: KeptComment): boolean =>
    state === 'visible' && !world.blocks.has(`${viewerId} ${authorId}`)
  const all = commentsOf(world, read('release_id')).filter(isShown)
  const rootId = read('thread_root_id')
  // A thread whose first comment is hidden from this viewer is refused as a whole, even if answers
  // in it are visible.
  if (rootId && !all.some(({ commentId }) => commentId === rootId)) throw new Refusal(404, 'invalid_comment_thread')

  // A missing or unknown kind is read as basic instead of being refused.
  const wantedKind = COMMENT_KIND_NAMES.find((kind) => kind === read('kind')) ?? 'basic'
  const ofKind = all.filter(({ kind }) => kind === wantedKind)
  // The focus goes before the thread, and the thread before the kind. The first two search all
  // kinds, so the wanted kind matters only for the plain list and the statistics.
  const wanted = (): KeptComment[] => {
    if (read('focus_comment_id')) return findFocus(all, read('focus_comment_id'))
    if (rootId) return all.filter((comment) => comment.rootId === rootId)
    return ofKind.filter((comment) => !(read('root_only') && comment.rootId))
  }
  const list = wanted()
  const page = cutPage(list, url)
  return success<Reply<typeof commentsPageSchema>>({
    ...page,
    items: page.items.map((comment) => describe(world, all, comment, viewerId)),
    // The count of a work's comments is that of everything that was said.
    total: read('root_only') ? ofKind.length : list.length,
    reviewStats: COMMENT_KINDS[wantedKind].isRated ? statisticsOf(ofKind) : null,
  })
}

const newCommentSchema = v.object({
  release_id: nonEmpty,
  body: v.pipe(v.string(), v.regex(/\S/), v.maxLength(500)),
  kind: v.picklist(COMMENT_KIND_NAMES),
  rating: v.optional(v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(5))),
  parent_id: v.optional(v.string()),
})

/** Advertising waits for somebody who looks at it. */
const ADVERTISING = /加微信|https?:/i

function keepComment(world: World, authorId: string, order: unknown): KeptComment {
  const wanted = v.safeParse(newCommentSchema, order)
  // Only the first problem is reported.
  if (!wanted.success) throw new Refusal(400, 'validation_error', wanted.issues[0].message)
  const { release_id: releaseId, parent_id: parentId, body, kind, rating = null } = wanted.output
  const comments = commentsOf(world, releaseId)
  const parent = comments.find(({ commentId }) => commentId === parentId)
  if (parentId && !parent) throw new Refusal(404, 'invalid_comment_thread')
  // An answer takes over its parent's root, or the parent itself if that starts the thread, so a
  // long chain of answers still shares one root. Text that matches ADVERTISING is kept but hidden:
  // answerList leaves it out, while its author still finds the entry among their own, without the
  // body.
  const comment: KeptComment = {
    commentId: randomUUID(),
    releaseId,
    authorId,
    body,
    kind,
    rating,
    parentId,
    rootId: parent?.rootId ?? parentId,
    createdAt: new Date().toISOString(),
    state: ADVERTISING.test(body) ? 'hidden' : 'visible',
  }
  // New comments come first, answers too.
  comments.unshift(comment)
  // Comment authors share this map with the authors of works. The combined key keeps them apart
  // from the plain releaseId that describe and tellOf look up.
  world.authors.set(`${releaseId}/${comment.commentId}`, authorId)
  return comment
}

/** The work's author hears of it, and whom it answers. Nobody hears of it twice. */
function tellOf(world: World, { commentId, releaseId, authorId, parentId, body, kind }: KeptComment): void {
  const said = { commentId, body, kind }
  notifyOfWork(world, 'comment', authorId, releaseId, said)
  const answered = commentsOf(world, releaseId).find((other) => other.commentId === parentId)?.authorId
  // The work's author was already told by the call above, so an answer to that author sends no
  // second notice.
  if (answered && answered !== world.authors.get(releaseId)) {
    notifyOfWork(world, 'reply', authorId, releaseId, said, answered)
  }
}

type OwnComment = Omit<MyCommentEntry, 'authorLabel'> & Pick<KeptComment, 'rating'>

function describeOwn(world: World, comment: KeptComment): OwnComment {
  // The author of a hidden comment learns its state but gets null for the body. An answer is
  // categorised as a reply even if its kind is rated.
  const { commentId, releaseId, kind, rating, createdAt, parentId = null, state, body } = comment
  return {
    commentId,
    releaseId,
    kind,
    rating,
    createdAt,
    parentId,
    state,
    category: parentId ? 'reply' : COMMENT_KINDS[kind].isRated ? 'review' : 'comment',
    body: state === 'visible' ? body : null,
    resource: describeResource(world, releaseId),
  }
}

/** Replies are comments, too. Without a category, comments of all kinds and places are listed. */
const isWanted = (world: World, { category, releaseId }: OwnComment, wanted: string | null): boolean =>
  !wanted || (isListed(world, releaseId) && (category === 'review') === (wanted === 'review'))

export const commentRoutes: Routes = {
  'GET /api/v1/comments': answerList,

  'POST /api/v1/comments': signedIn(({ world, account, body, request }) => {
    // A browser sends a request again by itself when an old connection breaks. It is still the same one.
    const requestId = request.headers.get('x-request-id') ?? randomUUID()
    // The comment is remembered only after keepComment succeeds, so a refused post can be sent
    // again under the same id. A repetition returns the first comment and tells nobody again.
    // Without the header a fresh id is made, and the post counts as new.
    const known = world.commentRequests.get(requestId)
    const comment = known ?? keepComment(world, account.userId, body)
    world.commentRequests.set(requestId, comment)
    if (!known) tellOf(world, comment)
    return success({ commentId: comment.commentId, state: comment.state, rating: comment.rating })
  }),

  'GET /api/v1/comments/mine': signedIn(({ world, account, url }) => {
    // The results are dropped: the calls are there so that each work's comments are in
    // world.comments before it is read below.
    for (const { releaseId } of works) commentsOf(world, releaseId)
    const wanted = url.searchParams.get('category')
    const mine = [...world.comments.values()]
      .flat()
      .filter(({ authorId }) => authorId === account.userId)
      .map((comment) => describeOwn(world, comment))
      .filter((own) => isWanted(world, own, wanted))
      .sort((one, other) => other.createdAt.localeCompare(one.createdAt))
    // The total counts what is left after the category filter, across all pages.
    const page = { ...cutPage(mine, url), total: mine.length }
    return success<CursorPage<OwnComment>>(page)
  }),
}

/** Lets somebody else say something: `{ as, release_id, body, parent_id }`. */
export const commentTools: Routes = {
  'POST /dev/comments': ({ world, body }) => {
    const author = findSamplePerson(String(body.as))
    if (!author) throw new Refusal(404, 'not_found')
    // A kind in the body overrides the basic one, and the schema drops `as`. tellOf is not called,
    // so no notices are sent.
    return success(keepComment(world, author.userId, { kind: 'basic', ...body }))
  },
}
