import * as v from 'valibot'
import { filled, filledTrimmed, instant, nonEmpty, positiveInteger, wholeNumber } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { NOTIFICATION_KIND_NAMES, NOTIFICATION_TARGET_NAMES } from './notification-kinds'

/*
 * What the server tells of conversations, messages and notifications. Nothing is left out or repaired, since counts and places
 * depend on each other: one record without its place makes the whole answer useless. What only newer versions of the app know
 * keeps its place, and says so.
 */
const TOO_NEW = '当前版本暂不支持查看'

const textOrNone = v.nullable(v.string())

const previewSchema = v.union([
  v.object({ kind: v.literal('text'), text: v.string() }),
  v.object({ kind: v.picklist(['image', 'watch_party_invite']), text: v.null() }),
  v.pipe(
    v.object({ kind: v.string() }),
    v.transform(() => ({ kind: 'text' as const, text: TOO_NEW })),
  ),
])
export type LatestMessagePreview = Readonly<v.InferOutput<typeof previewSchema>>

const peerSchema = v.object({ userId: filled, displayName: filled, avatarUrl: textOrNone })
export type ConversationPeer = Readonly<v.InferOutput<typeof peerSchema>>

export const conversationSchema = v.pipe(
  v.object({
    conversationId: filledTrimmed,
    /** Of two people who talk to each other. Any other talk is with nobody in particular. */
    participantIds: v.pipe(
      v.array(filledTrimmed),
      v.check((ids) => new Set(ids).size === ids.length),
      v.transform((ids) => (ids.length === 2 ? ids : [])),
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
  v.check(({ peer, participantIds: ids }) => !peer || ids.length === 0 || ids.includes(peer.userId)),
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

const notification = {
  notificationId: filledTrimmed,
  /** Its place among all notifications of the account. */
  cursor: positiveInteger,
  payload: v.custom<Readonly<Record<string, unknown>>>(isObjectRecord),
  /** Null: it is unread. Without it, it counts as read. */
  readAt: v.nullish(instant),
  createdAt: v.nullish(instant),
}
const kindSchema = v.picklist(NOTIFICATION_KIND_NAMES)
export const notificationSchema = v.object({
  ...notification,
  kind: kindSchema,
  deepLinkKind: v.picklist(NOTIFICATION_TARGET_NAMES),
  resourceRef: textOrNone,
})
export type NotificationItem = Readonly<v.InferOutput<typeof notificationSchema>>

/** As the server sends it. What is new leads nowhere. */
export const sentNotificationSchema = v.union([
  notificationSchema,
  v.pipe(
    v.object({ ...notification, kind: v.string(), deepLinkKind: v.string() }),
    v.transform(({ kind, payload, ...item }): NotificationItem => {
      const told = v.is(kindSchema, kind)
        ? { kind, payload }
        : { kind: 'system' as const, payload: { title: payload.title, body: TOO_NEW } }
      return { ...item, ...told, deepLinkKind: 'none', resourceRef: null }
    }),
  ),
])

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

const knownMessageSchema = v.variant('kind', [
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
export type ThreadMessage = Readonly<v.InferOutput<typeof knownMessageSchema>>

export const threadMessageSchema = v.union([
  knownMessageSchema,
  v.pipe(
    v.object({ ...message, kind: v.string() }),
    v.transform((sent): ThreadMessage => {
      const nothing = { mediaId: null, resourceRef: null, inviteCapabilityId: null }
      return { ...sent, ...nothing, kind: 'text', text: TOO_NEW }
    }),
  ),
])
