import * as v from 'valibot'
import { filled, filledTrimmed, instant, nonEmpty, positiveInteger, wholeNumber } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { NOTIFICATION_KIND_NAMES, NOTIFICATION_TARGET_NAMES } from './notification-kinds'

/*
 * What the server tells of conversations, messages and notifications. Nothing is repaired: one record that breaks a rule makes
 * the whole answer useless, since counts and places depend on each other.
 */

const textOrNone = v.nullable(v.string())

const MOST_PREVIEW_CHARACTERS = 120
const previewSchema = v.variant('kind', [
  v.strictObject({
    kind: v.literal('text'),
    text: v.pipe(
      v.string(),
      v.check((text) => Array.from(text).length <= MOST_PREVIEW_CHARACTERS),
    ),
  }),
  v.strictObject({ kind: v.picklist(['image', 'watch_party_invite']), text: v.null() }),
])
export type LatestMessagePreview = Readonly<v.InferOutput<typeof previewSchema>>

const peerSchema = v.object({ userId: filled, displayName: filled, avatarUrl: textOrNone })
export type ConversationPeer = Readonly<v.InferOutput<typeof peerSchema>>

export const conversationSchema = v.pipe(
  v.object({
    conversationId: filledTrimmed,
    participantIds: v.pipe(
      v.strictTuple([filledTrimmed, filledTrimmed]),
      v.check(([one, other]) => one !== other),
    ),
    /** It stands in the strangers' folder. */
    folded: v.boolean(),
    lastSequence: wholeNumber,
    readThroughSequence: wholeNumber,
    unreadCount: wholeNumber,
    latestMessage: v.nullish(previewSchema),
    peer: v.nullish(peerSchema),
    lastMessageAt: v.nullish(instant),
  }),
  v.check(({ lastSequence, readThroughSequence, unreadCount }) => unreadCount <= lastSequence - readThroughSequence),
  v.check(({ peer, participantIds }) => !peer || participantIds.includes(peer.userId)),
)
/** A row of the list of conversations. */
export type ConversationSummary = Readonly<v.InferOutput<typeof conversationSchema>>

/** Stored lists keep no words of anybody's messages. */
export function withoutLatestMessage({
  latestMessage: _latestMessage,
  ...conversation
}: ConversationSummary): ConversationSummary {
  return conversation
}

export const notificationSchema = v.object({
  notificationId: filledTrimmed,
  kind: v.picklist(NOTIFICATION_KIND_NAMES),
  /** Its place among all notifications of the account. */
  cursor: positiveInteger,
  deepLinkKind: v.picklist(NOTIFICATION_TARGET_NAMES),
  resourceRef: textOrNone,
  payload: v.custom<Readonly<Record<string, unknown>>>(isObjectRecord),
  /** Null: it is unread. Without it, it counts as read. */
  readAt: v.nullish(instant),
  createdAt: v.nullish(instant),
})
export type NotificationItem = Readonly<v.InferOutput<typeof notificationSchema>>

/** The finished story is read, not edited. */
export const isNovelReadyNotification = ({ kind, deepLinkKind, payload }: NotificationItem): boolean =>
  kind === 'creation' && deepLinkKind === 'novel' && ['novel_ready', undefined].includes(payload.type as string)

const message = {
  messageId: filledTrimmed,
  conversationId: filledTrimmed,
  sequence: positiveInteger,
  senderId: filledTrimmed,
  createdAt: instant,
}
const INVITE = 'watch_party_invite'

export const threadMessageSchema = v.variant('kind', [
  v.object({
    ...message,
    kind: v.literal('text'),
    text: nonEmpty,
    mediaId: textOrNone,
    resourceRef: textOrNone,
    inviteCapabilityId: textOrNone,
  }),
  v.object({
    ...message,
    kind: v.literal('image'),
    mediaId: nonEmpty,
    text: textOrNone,
    resourceRef: textOrNone,
    inviteCapabilityId: textOrNone,
  }),
  v.pipe(
    v.object({
      ...message,
      kind: v.literal(INVITE),
      text: v.null(),
      mediaId: v.null(),
      resourceRef: v.string(),
      inviteCapabilityId: nonEmpty,
    }),
    v.check(({ resourceRef, inviteCapabilityId }) => resourceRef === `${INVITE}:${inviteCapabilityId}`),
  ),
])
export type ThreadMessage = Readonly<v.InferOutput<typeof threadMessageSchema>>
