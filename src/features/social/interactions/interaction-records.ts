import * as v from 'valibot'
import { COMMENT_KIND_NAMES } from '@/features/consume/comments/comment-kinds'
import { filledTrimmed, instant, lenientOrNull, positiveInteger } from '@/lib/decode'
import { isAbsoluteHttpUrl } from '@/lib/http-url'
import { isObjectRecord } from '@/lib/object-record'

const INTERACTION_ACTIONS = ['like', 'favorite', 'comment', 'flower', 'follow', 'unknown'] as const

/** The list of new followers, and that of everything else. */
export type InteractionTab = 'feed' | 'followers'

/** Never wrong, and also there when nothing was sent. */
const readAs = <T>(read: (value: unknown) => T) => v.optional(v.pipe(v.unknown(), v.transform(read)), null)
const objectOrNull = <Schema extends v.GenericSchema>(schema: Schema) =>
  v.optional(
    v.pipe(
      v.unknown(),
      v.transform((value) => (isObjectRecord(value) ? value : null)),
      v.nullable(schema),
    ),
    null,
  )
const textOr = (usual: string) => readAs((text) => (typeof text === 'string' && text.trim()) || usual)
const pictureUrl = readAs((url) => (typeof url === 'string' && isAbsoluteHttpUrl(url) ? url : null))

const actorSchema = v.object({
  userId: filledTrimmed,
  displayName: filledTrimmed,
  avatarUrl: pictureUrl,
  /** What they are to the reader. */
  relationship: v.nullable(v.picklist(['following', 'mutual'])),
  followsViewer: v.optional(v.boolean(), false),
})
const contentSchema = v.object({
  releaseId: filledTrimmed,
  kind: v.picklist(['drama', 'novel', 'promo_video']),
  title: filledTrimmed,
  coverUrl: pictureUrl,
  coverMediaId: readAs((id) => (typeof id === 'string' && id.trim()) || null),
})
const commentSchema = v.object({
  commentId: filledTrimmed,
  body: filledTrimmed,
  // Newer versions know more kinds. Their words can be read all the same.
  kind: v.fallback(v.picklist(COMMENT_KIND_NAMES), 'basic'),
})

const interactionSchema = v.pipe(
  v.object({
    notificationId: filledTrimmed,
    cursor: positiveInteger,
    action: v.picklist(INTERACTION_ACTIONS),
    createdAt: lenientOrNull(instant),
    /** Null: it is unread. */
    readAt: v.fallback(v.nullish(instant), undefined),
    title: textOr('互动消息'),
    body: textOr('收到一条互动提醒'),
    canOpenDetail: readAs((value) => value === true),
    actor: objectOrNull(actorSchema),
    content: objectOrNull(contentSchema),
    comment: objectOrNull(commentSchema),
  }),
  v.check(({ comment, content }) => !comment || content !== null),
)
/** What somebody did with a work, or that they follow its author now. */
export type InteractionItem = Readonly<v.InferOutput<typeof interactionSchema>>

export interface InteractionPage {
  /** Newest first. */
  items: readonly InteractionItem[]
  nextCursor: number | null
}

/** One row that breaks a rule makes the page useless: each begins where the last one ended. */
export function decodeInteractionPage(
  reply: unknown,
  tab: InteractionTab,
  beforeCursor: number | null,
): InteractionPage | null {
  const page = v.safeParse(
    v.object({ items: v.array(interactionSchema), nextCursor: v.nullable(positiveInteger) }),
    reply,
  )
  if (!page.success) return null
  const { items, nextCursor } = page.output
  const isInOrder = items.every(
    ({ cursor, action }, place) =>
      cursor < (items[place - 1]?.cursor ?? beforeCursor ?? Infinity) &&
      (action === 'follow') === (tab === 'followers'),
  )
  const isEachOnce = new Set(items.map(({ notificationId }) => notificationId)).size === items.length
  const leadsOn = nextCursor === null || nextCursor === items.at(-1)?.cursor
  return isInOrder && isEachOnce && leadsOn ? page.output : null
}
