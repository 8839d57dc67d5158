import { ApiClientError } from '@/api/api-client-error'
import type { ChatRecord, HistoryItem, MessagePage, MessageRequest, TurnResult } from '../api/chat-records'
import type { MessageQuery, TurnRequest } from '../api/creation-chat-api'
import type { ChatStreamHandlers } from '../stream/reply-stream-types'
import type { ConversationApi } from './conversation-types'

/** What can go wrong on the way of a call. */
export type Break =
  /** It never arrives. */
  | 'lost'
  /** It arrives, and its answer gets lost. */
  | 'unanswered'
  /** It takes 70 seconds. */
  | 'late'
  | 'refused'
  /** Of a stream: it ends in the middle of the reply, or says nothing. */
  | 'cut'
  | 'silent'

export const CHAT_ID = 'chat-1'
export const REPLY = '后来她说了什么？那天晚上，家里是什么样子？'
const REPLY_TIME_MS = 2000
const CHUNK = 4

interface Turn {
  eventId: string
  seq: number
  answeredAt: number
}

const offline = (): ApiClientError => new ApiClientError('network_error', '网络不可用')
const wait = (durationMs: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, durationMs))

/** A server of one chat, for tests with a false clock. It answers every message after two seconds, whoever listens. */
export function createTestInterviewer() {
  const items: HistoryItem[] = []
  const turns = new Map<string, Turn>()
  const reserved = new Set<string>()
  const fenced = new Set<string>()
  const breaks: { reserve?: Break; post?: Break; stream?: Break } = {}
  const chat: ChatRecord = { chatId: CHAT_ID, conversationId: 'conversation-1', lastSeq: 0 }
  let isOnline = true

  const lastSeq = (): number => items.at(-1)?.seq ?? 0
  const itemAt = (seq: number, item: Partial<HistoryItem>): HistoryItem => ({
    role: 'user',
    text: '',
    seq,
    createdAt: new Date().toISOString(),
    ...item,
  })

  /** What has been answered meanwhile. */
  function settle(): void {
    for (const { eventId, seq, answeredAt } of turns.values()) {
      const isAnswered = items.some((item) => item.replyToUserMessageEventId === eventId)
      if (isAnswered || answeredAt > Date.now()) continue
      items.push(itemAt(seq + 1, { role: 'assistant', text: REPLY, replyToUserMessageEventId: eventId }))
      items.sort((first, second) => first.seq - second.seq)
    }
  }

  function take({ clientRequestId, text }: TurnRequest): void {
    if (fenced.has(clientRequestId)) {
      throw new ApiClientError('conflict', '', { serverCode: 'creation_input_superseded', status: 409 })
    }
    if (turns.has(clientRequestId)) return
    const seq = lastSeq() + 1
    const eventId = `event-${seq}`
    items.push(itemAt(seq, { text, userMessageEventId: eventId, inputAttemptId: clientRequestId, clientRequestId }))
    turns.set(clientRequestId, { eventId, seq, answeredAt: Date.now() + REPLY_TIME_MS })
  }

  /** Carries a call to the server and its answer back. */
  async function carry<T>(how: Break | undefined, call: () => T): Promise<T> {
    await wait(20)
    if (how === 'refused') throw new ApiClientError('conflict', '', { serverCode: 'insufficient_available', status: 409 })
    if (how === 'late') await wait(70_000)
    if (!isOnline || how === 'lost') throw offline()
    const answer = call()
    if (how === 'unanswered') throw offline()
    return answer
  }

  function resultOf({ eventId, seq }: Turn): TurnResult {
    return { reply: REPLY, replySeq: seq + 1, lastSeq: seq + 1, userMessageEventId: eventId, messageSeq: seq }
  }

  function pageOf({ userMessageEventId, beforeSeq = Infinity, limit = 50 }: MessageQuery): MessagePage {
    settle()
    const ofTurn = items.filter((item) => {
      return [item.userMessageEventId, item.replyToUserMessageEventId].includes(userMessageEventId)
    })
    if (userMessageEventId) return { items: ofTurn, lastSeq: lastSeq(), hasOlder: false, hasMore: false }
    const before = items.filter(({ seq }) => seq < beforeSeq)
    const page = before.slice(-limit)
    const hasOlder = before.length > page.length
    return { items: page, lastSeq: lastSeq(), hasOlder, nextBeforeSeq: hasOlder ? page[0]?.seq : null, hasMore: false }
  }

  function requestOf(clientRequestId: string): MessageRequest {
    settle()
    const turn = turns.get(clientRequestId)
    if (!turn) {
      const inputState = reserved.has(clientRequestId) ? 'reserved' : undefined
      return { found: false, accepted: false, status: 'not_found', inputState }
    }
    const isAnswered = turn.answeredAt <= Date.now()
    if (!isAnswered) return { found: true, accepted: true, outcome: 'pending', executionStarted: true }
    const receipt = { reply: '', userMessageEventId: turn.eventId, messageSeq: turn.seq }
    return { found: true, accepted: true, outcome: 'succeeded', turnComplete: true, receipt }
  }

  /** Tells the reply from its start. A turn that is answered already is over at once. */
  function tellReply(turn: Turn | undefined, how: Break | undefined, handlers: ChatStreamHandlers): () => void {
    const timers: ReturnType<typeof setTimeout>[] = []
    const later = (delayMs: number, action: () => void): void => void timers.push(setTimeout(action, delayMs))
    const fail = (): void => handlers.onError({ error: 'stream_transport_error' })
    if (!isOnline || !turn) later(20, fail)
    else if (how !== 'silent') {
      const leftMs = Math.max(0, turn.answeredAt - Date.now())
      const steps = leftMs === 0 ? 0 : Math.ceil(REPLY.length / CHUNK)
      for (let step = 0; step < steps; step++) {
        const text = REPLY.slice(step * CHUNK, (step + 1) * CHUNK)
        later((leftMs * (step + 1)) / (steps + 1), () => {
          if (isOnline && !(how === 'cut' && step > 2)) handlers.onChunk({ seq: turn.seq + 1, text })
        })
      }
      if (how === 'cut') later(leftMs / 2, fail)
      else later(leftMs + 10, () => (isOnline ? handlers.onDone(resultOf(turn)) : fail()))
    }
    return () => timers.forEach(clearTimeout)
  }

  const api: ConversationApi = {
    ensureChat: () => carry(undefined, () => ({ ...chat, lastSeq: lastSeq() })),
    fetchChat: () => carry(undefined, () => ({ ...chat, lastSeq: lastSeq() })),
    fetchMessages: (query) => carry(undefined, () => pageOf(query)),
    fetchMessageRequest: ({ clientRequestId }) => carry(undefined, () => requestOf(clientRequestId)),
    reserveInputIntent: ({ chatId, attemptId, logicalMessageId }) =>
      carry(breaks.reserve, () => {
        reserved.add(attemptId)
        return { chatId, attemptId, logicalMessageId }
      }),
    cancelReservedInput: ({ chatId, attemptId }) =>
      carry(undefined, () => {
        if (!turns.has(attemptId)) fenced.add(attemptId)
        return { chatId, attemptId, state: turns.has(attemptId) ? 'accepted' : 'superseded' }
      }),
    startStream: (request) =>
      carry(breaks.post, () => {
        take(request)
        const query = `afterSeq=0&clientRequestId=${request.clientRequestId}&autoRead=0`
        return { afterSeq: 0, streamPath: `/api/v1/creation/chats/${CHAT_ID}/messages/stream?${query}` }
      }),
    openStream({ streamPath }, handlers) {
      const clientRequestId = new URLSearchParams(streamPath.split('?')[1]).get('clientRequestId') ?? ''
      const how = breaks.stream
      breaks.stream = undefined
      return { close: tellReply(turns.get(clientRequestId), how, handlers), suspendReconnect: () => undefined }
    },
  }

  return {
    api,
    items,
    /** How the next calls of a kind go wrong; a stream only once. */
    breaks,
    setOnline(value: boolean): void {
      isOnline = value
    },
    /** Written on another phone. */
    write(text: string): void {
      take({ chatId: CHAT_ID, clientRequestId: `other-${items.length}`, text })
    },
    countOf: (text: string): number => items.filter((item) => item.role === 'user' && item.text === text).length,
  }
}

export type TestInterviewer = ReturnType<typeof createTestInterviewer>
