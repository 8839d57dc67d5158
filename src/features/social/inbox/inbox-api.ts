/*
 * Turns each inbox action into a server request and its answer into an InboxResult. Ids, cursors
 * and page sizes are checked first, and a bad one gives an 'invalid' failure without a request.
 * Answers then go through a decoder, which for messages, receipts and read marks also compares
 * them with what was asked, so that an answer about something else doesn't count as success. The
 * two read marks note the account before they ask and hand their confirmed result to a bus, which
 * the badge listens to.
 */
import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull, filledTrimmed, instant, nonEmpty, positiveInteger, wholeNumber } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import {
  decodeConversationPage,
  decodeMessagePage,
  decodeNotificationPage,
  type ConversationPage,
  type Decoded,
  type MessagePage,
  type NotificationPage,
} from './inbox-pages'
import { inboxFailure, mapInboxError, type InboxResult } from './inbox-result'
import { ask, checked, post } from './ask-server'
import { conversationReadBus, inboxAccountKey, notificationReadBus } from './read-confirmations'

const MESSAGES = '/api/v1/messages'
const CONVERSATIONS = '/api/v1/conversations'
const NOTIFICATIONS = '/api/v1/notifications'

/**
 * Beyond the safe integers two neighbours can look equal, and the page decoders compare places
 * exactly. Zero is allowed: it asks from the start, where the first message has sequence 1.
 */
const isCount = (value: number): boolean => Number.isSafeInteger(value) && value >= 0
const isPageSize = (value: number): boolean => isCount(value) && value >= 1 && value <= 100

/**
 * Catches its own errors, so that a lost session can be told apart from other failures.
 */
export async function fetchConversations(signal?: AbortSignal): Promise<InboxResult<ConversationPage>> {
  try {
    const { data } = await getConsumerApiClient().request(CONVERSATIONS, { signal })
    const page = decodeConversationPage(data)
    // One broken row fails the whole list, and the decoder's code then stands in for the message.
    return page.ok ? page : inboxFailure('unknown', page.reason, true)
  } catch (error) {
    const { status, code } = failureFacts(error)
    // Either the status or the code is enough.
    const isRefused = status === 401 || status === 403 || code === 'unauthorized' || code === 'forbidden'
    return isRefused
      ? inboxFailure('forbidden', '登录状态已失效或无权读取会话')
      : mapInboxError(error, '会话列表加载结果未知，请重试')
  }
}

export interface MessageQuestion {
  conversationId: string
  afterSequence?: number
  limit?: number
  signal?: AbortSignal
}

/**
 * The same trimmed id and sequence go into the address and into the decoder. Asked after 40, a
 * page has to begin with 41.
 */
export async function fetchMessages(question: MessageQuestion): Promise<InboxResult<MessagePage>> {
  const { afterSequence = 0, limit = 50, signal } = question
  const conversationId = question.conversationId.trim()
  // An id of blanks is empty once trimmed and would leave a hole in the path.
  if (!conversationId || !isCount(afterSequence)) return inboxFailure('invalid', '消息游标不合法')
  if (!isPageSize(limit)) return inboxFailure('invalid', '消息分页大小不合法')
  return ask(
    withQuery(`${CONVERSATIONS}/${encodeURIComponent(conversationId)}/messages`, { afterCursor: afterSequence, limit }),
    { signal },
    (data) => decodeMessagePage(data, conversationId, afterSequence),
    '消息补拉结果未知，请重试',
  )
}

/**
 * Can be called with no argument at all, thanks to the empty default. Unlike messages,
 * notifications may leave gaps between their cursors.
 */
export async function fetchNotifications({
  afterCursor = 0,
  limit = 50,
  signal,
}: { afterCursor?: number; limit?: number; signal?: AbortSignal } = {}): Promise<InboxResult<NotificationPage>> {
  if (!isCount(afterCursor) || !isPageSize(limit)) return inboxFailure('invalid', '通知游标不合法')
  return ask(
    withQuery(NOTIFICATIONS, { afterCursor, limit }),
    { signal },
    (data) => decodeNotificationPage(data, afterCursor),
    '通知加载结果未知，请重试',
  )
}

export interface OutgoingMessage {
  conversationId: string
  /** The server keeps one message for each, however often it is sent. */
  clientMessageId: string
  /**
   * Decides which of the fields below has to be filled.
   */
  kind: 'text' | 'image' | 'watch_party_invite'
  text?: string | null
  mediaId?: string | null
  inviteCapabilityId?: string | null
}

const receiptSchema = v.object({
  messageId: filledTrimmed,
  conversationId: filledTrimmed,
  clientMessageId: filledTrimmed,
  sequence: positiveInteger,
  createdAt: instant,
})
/**
 * The mark is set here after the ids have matched; it isn't read from the answer.
 */
export type SendReceipt = Readonly<v.InferOutput<typeof receiptSchema>> & { serverConfirmed: true }

/**
 * Blank text becomes null: '  ' gives null, ' hi ' gives 'hi'.
 */
const trimmed = (text: string | null | undefined): string | null => text?.trim() || null

/**
 * Gives the reason against sending, or '' when there is none.
 */
function refuseMessage({ kind, text, mediaId, inviteCapabilityId }: OutgoingMessage): string {
  if (kind === 'text') return trimmed(text) ? '' : '消息内容不能为空'
  if (kind === 'image') return trimmed(mediaId) ? '' : '图片资源尚未就绪'
  // An invitation carries nothing else. Even an empty string as text is refused here, since ??
  // passes over null and undefined alone.
  const isInvite = Boolean(trimmed(inviteCapabilityId)) && (text ?? mediaId ?? null) === null
  return isInvite ? '' : '共看邀请只能包含服务端邀请能力标识'
}

/**
 * After an unknown outcome the message may already be stored, so a repeat needs the same
 * clientMessageId to avoid a second one.
 */
export async function sendMessage(message: OutgoingMessage, signal?: AbortSignal): Promise<InboxResult<SendReceipt>> {
  const [conversationId, clientMessageId] = [message.conversationId.trim(), message.clientMessageId.trim()]
  if (!conversationId || !clientMessageId) return inboxFailure('invalid', '会话或发送标识不合法')
  const refusal = refuseMessage(message)
  if (refusal) return inboxFailure('invalid', refusal)
  const { kind } = message
  // Text and media are sent for every kind, as null when blank. The capability's key is there for
  // invitations alone, because spreading false adds nothing.
  const body = {
    conversationId,
    clientMessageId,
    kind,
    text: trimmed(message.text),
    mediaId: trimmed(message.mediaId),
    ...(kind === 'watch_party_invite' && { inviteCapabilityId: trimmed(message.inviteCapabilityId) }),
  }
  const decode = (data: unknown): Decoded<SendReceipt> => {
    const receipt = decodeOrNull(receiptSchema, data)
    // Without a receipt the left side is undefined, which equals no id, so the right side isn't
    // reached.
    const isOwn = receipt?.conversationId === conversationId && receipt.clientMessageId === clientMessageId
    return checked(isOwn ? { ...receipt, serverConfirmed: true } : null, 'message_ack_invalid')
  }
  return ask(MESSAGES, { ...post(body), signal }, decode, '发送结果未知，请回查后重试')
}

const readSchema = v.object({ conversationId: filledTrimmed, throughSequence: wholeNumber, unreadCount: wholeNumber })
export type ReadAck = Readonly<v.InferOutput<typeof readSchema>> & { serverConfirmed: true }

/** The server may know of a later mark, from another phone. */
export async function markConversationRead(mark: {
  conversationId: string
  throughSequence: number
}): Promise<InboxResult<ReadAck>> {
  const { throughSequence } = mark
  const conversationId = mark.conversationId.trim()
  if (!conversationId || !isCount(throughSequence)) return inboxFailure('invalid', '已读位置不合法')
  // Taken before the request, because somebody else may be signed in by the time the answer comes.
  // The bus gets both keys.
  const accountKey = inboxAccountKey()
  const decode = (data: unknown): Decoded<ReadAck> => {
    const ack = decodeOrNull(readSchema, data)
    // For a mark at 12, an answer of 12 or 15 will do, but 11 won't.
    const isEnough = ack?.conversationId === conversationId && ack.throughSequence >= throughSequence
    return checked(isEnough ? { ...ack, serverConfirmed: true } : null, 'read_ack_invalid')
  }
  const request = post({ conversationId, throughSequence })
  const result = await ask(`${MESSAGES}/read`, request, decode, '已读状态结果未知，请重试')
  // Passes on the server's mark, which may be later than the one that was asked for.
  if (result.ok) conversationReadBus.confirm(accountKey, inboxAccountKey(), result.data)
  return result
}

const noticeReadSchema = v.object({ notificationId: v.string(), readAt: instant })
export type NotificationReadAck = Readonly<v.InferOutput<typeof noticeReadSchema>>

export async function markNotificationRead(notificationId: string): Promise<InboxResult<NotificationReadAck>> {
  // Trimmed for this test alone; the path and the comparison below use the id as it was given.
  if (!notificationId.trim()) return inboxFailure('invalid', '通知标识无效')
  const accountKey = inboxAccountKey()
  const decode = (data: unknown): Decoded<NotificationReadAck> => {
    const ack = decodeOrNull(noticeReadSchema, data)
    return checked(ack?.notificationId === notificationId ? ack : null, '通知已读状态未确认')
  }
  // Encoding keeps a slash inside an id from adding a step to the path: 'a/b' becomes 'a%2Fb'.
  const path = `${NOTIFICATIONS}/${encodeURIComponent(notificationId)}/read`
  const result = await ask(path, post(), decode, '通知已读状态保存失败，请重新打开重试')
  if (result.ok) notificationReadBus.confirm(accountKey, inboxAccountKey(), result.data)
  return result
}

const openedSchema = v.object({ conversationId: nonEmpty, folded: v.boolean() })

/** The conversation of two people, which is made when there is none. */
export async function createDirectConversation(
  targetUserId: string,
): Promise<InboxResult<v.InferOutput<typeof openedSchema>>> {
  const id = targetUserId.trim()
  if (!id) return inboxFailure('invalid', '缺少目标用户标识')
  const decode = (data: unknown) => checked(decodeOrNull(openedSchema, data), '会话创建结果缺少服务端确认')
  // The list names the other person alone, not the one who asks.
  return ask(CONVERSATIONS, post({ participantIds: [id] }), decode, '会话创建结果未知，请重试')
}

/**
 * The object is loose so that unknown keys survive until the check for secrets; a plain object
 * schema would drop them first, and that check would pass every time. A forbidden key counts even
 * when its value is null. The transform has to stay last: it cuts the party down to its id.
 */
const partySchema = v.pipe(
  v.looseObject({
    partyId: filledTrimmed,
    releaseId: filledTrimmed,
    hostId: filledTrimmed,
    state: v.literal('open'),
    lastSequence: wholeNumber,
    position: wholeNumber,
    playbackState: v.picklist(['playing', 'paused']),
    readyMemberIds: v.pipe(
      v.array(filledTrimmed),
      v.check((ids) => new Set(ids).size === ids.length),
    ),
    readyState: v.picklist(['waiting', 'countdown']),
  }),
  // What opens the room belongs to nobody's answer.
  v.check((party) => !['token', 'capability', 'capabilityId'].some((secret) => secret in party)),
  v.transform(({ partyId }) => ({ partyId })),
)

/** Accepts an invitation to watch something together. */
export async function redeemWatchPartyInvite(messageId: string): Promise<InboxResult<{ partyId: string }>> {
  // The invitation is named by the message that carried it, so callers don't need its capability.
  const id = messageId.trim()
  if (!id) return inboxFailure('invalid', '共看邀请消息标识不合法')
  return ask(
    `${MESSAGES}/${encodeURIComponent(id)}/watch-party-invite/redeem`,
    post(),
    (data) => checked(decodeOrNull(partySchema, data), '共看邀请兑换结果不安全或不完整'),
    '共看邀请兑换结果未知，请重试',
  )
}
