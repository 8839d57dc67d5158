/*
 * Reads one page of a chat's messages and, for a request whose fate is open, insists on proof of
 * what became of it. The query is narrowed to one way of paging and the reply is decoded; then the
 * binding from the raw reply is held against the decoded items. Without a pending request the page
 * is returned as decoded, and no binding is looked at.
 */
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { decodeChatMessagePage, type HistoryItem, type ChatMessagePage } from './chat-records'
import type { MessageQuery } from './creation-chat-api'
import { creationPath, requestCreation } from './creation-request'

// Spoken messages come with what is known of them now, without waiting for their transcript.
const HEADERS = { 'X-LUMO-Voice-Presentation': 'deferred-v1' }

export async function fetchMessages(query: MessageQuery): Promise<ChatMessagePage> {
  const { chatId, userMessageEventId, pendingClientRequestId, signal } = query
  const path = withQuery(creationPath`/chats/${chatId}/messages`, { ...placeOf(query), pendingClientRequestId })
  const data = await requestCreation(path, { headers: HEADERS, signal })
  const page = decodeChatMessagePage(data)
  if (!pendingClientRequestId) return page

  const binding = isObjectRecord(data) ? data.requestBinding : undefined
  const boundEventId = checkBinding(binding, page.items, pendingClientRequestId)
  // An absent request gives null, so asking for a particular message fails here too.
  if (userMessageEventId && boundEventId !== userMessageEventId) {
    throw new Error('creation_chat_request_identity_conflict')
  }
  return page
}

/**
 * The three ways of paging exclude each other: an event id beats a direction, and a backward read
 * ignores afterSeq. By default the read goes forward from 0.
 */
function placeOf({ userMessageEventId, direction, afterSeq = 0, beforeSeq, limit }: MessageQuery) {
  if (userMessageEventId) return { userMessageEventId, limit: limit ?? 200 }
  if (direction === 'backward') return { direction, beforeSeq, limit: limit ?? 50 }
  return { afterSeq, limit: limit ?? 50 }
}

/**
 * The page must prove which stored message a request has become, or that it has become none. Gives the message's event id.
 * Without that proof the app might send a message twice.
 */
function checkBinding(binding: unknown, items: readonly HistoryItem[], clientRequestId: string): string | null {
  const claiming = items.filter((item) => item.clientRequestId !== undefined)
  if (!isObjectRecord(binding) || binding.clientRequestId !== clientRequestId) throw unproven()
  // A message that carries any request id contradicts "absent"; that case falls through and fails
  // on the status.
  if (binding.status === 'absent' && claiming.length === 0) return null
  const { status, userMessageEventId, messageSeq, source } = binding
  if (status !== 'bound' || typeof userMessageEventId !== 'string' || !userMessageEventId.trim()) throw unproven()
  if (!Number.isSafeInteger(messageSeq) || Number(messageSeq) < 1) throw unproven()

  const isBound = (item: HistoryItem): boolean =>
    item.role === 'user' &&
    item.seq === messageSeq &&
    item.userMessageEventId === userMessageEventId &&
    item.clientRequestId === clientRequestId &&
    (!isObjectRecord(source) || hasSource(item, source))
  // Collects each message that shares the place or the event id, or carries a request id, so that
  // a half match counts against the binding. An empty list passes: the message is then on another
  // page.
  const concerned = items.filter(
    (item) =>
      item.seq === messageSeq || item.userMessageEventId === userMessageEventId || item.clientRequestId !== undefined,
  )
  if (concerned.length > 1 || !concerned.every(isBound)) throw unproven()
  return userMessageEventId
}

const hasSource = (item: HistoryItem, source: Record<string, unknown>): boolean =>
  item.source?.sessionId === source.sessionId &&
  item.source?.messageSeq === source.messageSeq &&
  item.source?.userMessageEventId === source.userMessageEventId

const unproven = (): Error => new Error('creation_chat_request_identity_unavailable')
