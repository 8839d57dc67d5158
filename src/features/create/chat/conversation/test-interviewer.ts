/*
 * Plays the chat server in memory: a message that is taken becomes a turn, and its reply enters
 * the history once the clock has passed the due time. A turn usually goes from a reservation to
 * startStream, which puts the request id into a path, and on to openStream, which finds the turn
 * by that id. Replies are not filed by a timer; reading messages or a request's status files those
 * that are due. Calls share one carrier for delay and faults, while streams handle their own.
 * Tests steer both through the break settings, the setters and the shared maps.
 */
import { refuseCall } from '@/api/api-client-error'
import { pause } from '@/lib/pause'
import type { ChatRecord, HistoryItem, ChatMessagePage, MessageRequest, TurnResult } from '../api/chat-records'
import type { EnsureChatRequest, MessageQuery, TurnRequest } from '../api/creation-chat-api'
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
/**
 * Its 21 characters make six pieces at the default size of 4, the last of them a single character.
 */
export const REPLY = '后来她说了什么？那天晚上，家里是什么样子？'

interface TestChat {
  record: ChatRecord
  items: HistoryItem[]
}

const newChat = (record: Partial<ChatRecord> & { chatId: string }): TestChat => ({
  record: { conversationId: null, lastSeq: 0, ...record },
  items: [],
})

const itemAt = (seq: number, item: Partial<HistoryItem>): HistoryItem => ({
  role: 'user',
  text: '',
  seq,
  createdAt: new Date().toISOString(),
  ...item,
})

interface Turn {
  chatId: string
  eventId: string
  seq: number
  answeredAt: number
}

/**
 * Stands both for a call that never arrived and for one whose answer got lost, so the caller can't
 * tell from the error whether the server has acted.
 */
const offline = (): Error => refuseCall('network_error', '网络不可用')

/** A server of one chat, for tests with a false clock. It answers every message after two seconds, also when nobody listens. */
export function createTestInterviewer() {
  const first = newChat({ chatId: CHAT_ID, conversationId: 'conversation-1' })
  const { items } = first
  // Insertion order matters: openChat falls back to the first entry when a request names no known
  // conversation.
  const chats = new Map([[CHAT_ID, first]])
  // Keyed by client request id across all chats. The size gives the next sequence number, so
  // removing an entry would hand out a number twice.
  const turns = new Map<string, Turn>()
  const reserved = new Set<string>()
  const fenced = new Set<string>()
  /** What the server says about a request, in place of the truth. */
  const requests = new Map<string, MessageRequest>()
  const breaks: { reserve?: Break; post?: Break; stream?: Break } = {}
  let isOnline = true
  let chunkSize = 4
  let replyTimeMs = 2000

  function chatOf(chatId: string): TestChat {
    const chat = chats.get(chatId)
    if (!chat) throw refuseCall('not_found', '', { serverCode: 'creation_chat_not_found', status: 404 })
    return chat
  }

  // The last number is worked out from the items at the time of the call and replaces the stored
  // one; an empty chat has 0.
  const recordOf = ({ record, items: own }: TestChat): ChatRecord => ({ ...record, lastSeq: own.at(-1)?.seq ?? 0 })

  function openChat({ operation, chatId, conversationId }: EnsureChatRequest): ChatRecord {
    if (operation === 'resume') return recordOf(chatOf(chatId ?? ''))
    const known = conversationId && [...chats.values()].find(({ record }) => record.conversationId === conversationId)
    // Asking for a new chat twice with the same conversation id gives the same chat, so a repeated
    // call creates nothing.
    if (known || operation !== 'new') return recordOf(known || ([...chats.values()][0] ?? first))
    const added = newChat({ chatId: `chat-${chats.size + 1}`, conversationId: conversationId ?? null })
    chats.set(added.record.chatId, added)
    return recordOf(added)
  }

  /** What has been answered meanwhile. */
  function settle(): void {
    for (const { chatId, eventId, seq, answeredAt } of turns.values()) {
      const own = chats.get(chatId)?.items ?? []
      // Since this runs on repeated reads, the reply's link to its message keeps it from being
      // added again.
      const isAnswered = own.some((item) => item.replyToUserMessageEventId === eventId)
      if (isAnswered || answeredAt > Date.now()) continue
      own.push(itemAt(seq + 1, { role: 'assistant', text: REPLY, replyToUserMessageEventId: eventId }))
      // Messages 1 and 3 may both be in before reply 2 is appended. The order has to be restored,
      // because the last item's number counts as the chat's last one and pages are cut from the
      // end.
      own.sort((first, second) => first.seq - second.seq)
    }
  }

  function take({ chatId, clientRequestId, text }: TurnRequest): void {
    if (fenced.has(clientRequestId)) {
      throw refuseCall('conflict', '', { serverCode: 'creation_input_superseded', status: 409 })
    }
    // A repeated post of the same request is accepted without a second message or a new due time.
    if (turns.has(clientRequestId)) return
    // The next number is the reply's.
    const seq = 2 * turns.size + 1
    const eventId = `event-${seq}`
    const item = { text, userMessageEventId: eventId, inputAttemptId: clientRequestId, clientRequestId }
    // This comes before the turn is noted, so a missing chat throws and leaves no turn behind.
    chatOf(chatId).items.push(itemAt(seq, item))
    turns.set(clientRequestId, { chatId, eventId, seq, answeredAt: Date.now() + replyTimeMs })
  }

  /** Carries a call to the server and its answer back. */
  async function carry<T>(how: Break | undefined, call: () => T): Promise<T> {
    // The order decides what the server knows: a refusal comes before the call has run, an
    // unanswered call fails after it. The network is checked after the delay, so what counts is
    // its state on arrival.
    await pause(20)
    if (how === 'refused') throw refuseCall('conflict', '', { serverCode: 'insufficient_available', status: 409 })
    if (how === 'late') await pause(70_000)
    if (!isOnline || how === 'lost') throw offline()
    const answer = call()
    if (how === 'unanswered') throw offline()
    return answer
  }

  function resultOf({ eventId, seq }: Turn): TurnResult {
    return { reply: REPLY, replySeq: seq + 1, lastSeq: seq + 1, userMessageEventId: eventId, messageSeq: seq }
  }

  function pageOf({ chatId, userMessageEventId, beforeSeq = Infinity, limit = 50 }: MessageQuery): ChatMessagePage {
    settle()
    const own = chatOf(chatId).items
    const lastSeq = own.at(-1)?.seq ?? 0
    const ofTurn = own.filter((item) => {
      return [item.userMessageEventId, item.replyToUserMessageEventId].includes(userMessageEventId)
    })
    if (userMessageEventId) return { items: ofTurn, lastSeq, hasOlder: false, hasMore: false }
    const before = own.filter(({ seq }) => seq < beforeSeq)
    const page = before.slice(-limit)
    const hasOlder = before.length > page.length
    // With 60 items numbered 1 to 60 and a limit of 50, the page holds 11 to 60, and 11 is the
    // bound for the next older page.
    return { items: page, lastSeq, hasOlder, nextBeforeSeq: hasOlder ? page[0]?.seq : null, hasMore: false }
  }

  function requestOf(clientRequestId: string): MessageRequest {
    settle()
    const scripted = requests.get(clientRequestId)
    if (scripted) return scripted
    const turn = turns.get(clientRequestId)
    if (!turn) {
      // A reservation without a message is still not found; only the input state tells it from a
      // request that the server has never heard of.
      const inputState = reserved.has(clientRequestId) ? 'reserved' : undefined
      return { found: false, accepted: false, status: 'not_found', inputState }
    }
    const isAnswered = turn.answeredAt <= Date.now()
    if (!isAnswered) return { found: true, accepted: true, outcome: 'pending', executionStarted: true }
    // The receipt carries no reply text, only the numbers that lead to the message in the history.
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
      // With 2000 ms left and six pieces, they come about 286 ms apart, the last at about 1714 ms,
      // and the end follows at 2010 ms. With nothing left to wait for there are no pieces, just
      // the end after 10 ms.
      const steps = leftMs === 0 ? 0 : Math.ceil(REPLY.length / chunkSize)
      for (let step = 0; step < steps; step++) {
        const text = REPLY.slice(step * chunkSize, (step + 1) * chunkSize)
        later((leftMs * (step + 1)) / (steps + 1), () => {
          // A cut stream lets three pieces through. Pieces that fall due while offline are dropped
          // and not sent later.
          if (isOnline && !(how === 'cut' && step > 2)) handlers.onChunk({ seq: turn.seq + 1, text })
        })
      }
      if (how === 'cut') later(leftMs / 2, fail)
      else later(leftMs + 10, () => (isOnline ? handlers.onDone(resultOf(turn)) : fail()))
    }
    return () => timers.forEach(clearTimeout)
  }

  const api: ConversationApi = {
    ensureChat: (request) => carry(undefined, () => openChat(request)),
    fetchChat: (chatId) => carry(undefined, () => recordOf(chatOf(chatId))),
    fetchMessages: (query) => carry(undefined, () => pageOf(query)),
    fetchMessageRequest: ({ chatId, clientRequestId }) =>
      carry(undefined, () => {
        // Checks the chat first, so a deleted one gives a 404 and not the answer that the request
        // is unknown.
        chatOf(chatId)
        return requestOf(clientRequestId)
      }),
    reserveInputIntent: ({ chatId, attemptId, logicalMessageId }) =>
      carry(breaks.reserve, () => {
        reserved.add(attemptId)
        return { chatId, attemptId, logicalMessageId }
      }),
    cancelReservedInput: ({ chatId, attemptId }) =>
      carry(undefined, () => {
        // Whichever comes first wins: a message already taken stays accepted, otherwise the
        // attempt is barred and a later post of it gets a 409.
        if (!turns.has(attemptId)) fenced.add(attemptId)
        return { chatId, attemptId, state: turns.has(attemptId) ? 'accepted' : 'superseded' }
      }),
    startStream: (request) =>
      carry(breaks.post, () => {
        take(request)
        const query = `afterSeq=0&clientRequestId=${request.clientRequestId}&autoRead=0`
        return { afterSeq: 0, streamPath: `/api/v1/creation/chats/${request.chatId}/messages/stream?${query}` }
      }),
    openStream({ streamPath }, handlers) {
      const clientRequestId = new URLSearchParams(streamPath.split('?')[1]).get('clientRequestId') ?? ''
      const how = breaks.stream
      // Used up on opening, so the next stream works again, whereas the breaks for reserving and
      // posting stay until the test clears them.
      breaks.stream = undefined
      return { close: tellReply(turns.get(clientRequestId), how, handlers), suspendReconnect: () => undefined }
    },
  }

  return {
    api,
    items,
    /** How the next calls of a kind go wrong; a stream only once. */
    breaks,
    // Counts for messages taken from now on, since a turn gets its due time when it is taken.
    set replyTimeMs(durationMs: number) {
      replyTimeMs = durationMs
    },
    /** How much of a reply arrives at once. */
    set chunkSize(length: number) {
      chunkSize = length
    },
    setOnline(value: boolean): void {
      isOnline = value
    },
    chats,
    requests,
    addChat(record: Partial<ChatRecord> & { chatId: string }): TestChat {
      const chat = newChat(record)
      chats.set(record.chatId, chat)
      return chat
    },
    /** Written on another phone. */
    write(text: string, chatId = CHAT_ID): void {
      // Goes past the carrier, so it takes effect at once, even while the server is set offline.
      take({ chatId, clientRequestId: `other-${turns.size}`, text })
    },
    // Looks at the first chat only; messages in added chats don't count.
    countOf: (text: string): number => items.filter((item) => item.role === 'user' && item.text === text).length,
  }
}

export type TestInterviewer = ReturnType<typeof createTestInterviewer>
