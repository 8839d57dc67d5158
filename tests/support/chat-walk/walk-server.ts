/*
 * Plays the chat server in memory, with chats, attempts, messages and voices held in shared
 * collections that its methods read and change. Text comes in through startStream and speech
 * through answerByPath; both end in accept, which stores the message and sets a timer for reply.
 * The reply adds an item, may begin a story or put a question, and then tells the listeners, so
 * that waiting streams and voice calls get their results. Nothing here waits for a network: calls
 * answer from the present state, and later events come from setTimeout. A text has to pass its
 * checks before it is accepted, because a refusal must leave no message behind.
 */
import { ApiClientError, type FieldError } from '@/api/api-client-error'
import type {
  ChatRecord,
  HistoryItem,
  ChatMessagePage,
  MessageRequest,
  TurnResult,
} from '@/features/create/chat/api/chat-records'
import type { MessageQuery } from '@/features/create/chat/api/creation-chat-api'
import type { ConversationApi } from '@/features/create/chat/conversation/conversation-types'
import type { CreationDeliveryState, DeliveryReceipt } from '@/features/create/chat/creation-delivery-decode'
import type { StreamVoiceSending } from '@/features/create/chat/voice/delivery/voice-message-api'
import type { VoiceMessageInput } from '@/features/create/chat/voice/delivery/voice-message-records'
import type { InboxGeneration } from '@/features/create/stories/inbox/story-inbox-records'
import { createListeners } from '@/lib/listeners'
import { createWalkQuestions } from './walk-questions'

interface Attempt {
  /**
   * Also the key of the message that comes of it: startStream stores its clientRequestId as the
   * attemptId.
   */
  attemptId: string
  logicalMessageId: string
  medium: 'text' | 'voice'
  draftText: string
  /**
   * Moves once, from reserved to one of the other two. Accepting refuses a superseded attempt, and
   * cancelling refuses an accepted one, so a message can't be both taken and withdrawn.
   */
  state: 'reserved' | 'accepted' | 'superseded'
}

interface Message {
  chatId: string
  attemptId: string
  /** What was typed; of a spoken message its length, which no other has. */
  words: string
  /** Taken, and never begun: it costs nothing and may be sent once more. */
  isUnbegun: boolean
  eventId: string
  /**
   * Its place in the chat, counted from 1. It stays 0 for a message that was never begun, since
   * that one gets no item.
   */
  seq: number
  /**
   * Unset until the reply is there. The rest of the server takes its presence as the sign that the
   * turn is over.
   */
  replySeq?: number
  /** The question that it answers. */
  answered?: DeliveryReceipt
  /** What the end of the reply tells of the chat's questions, when it puts one. */
  asked?: CreationDeliveryState
  /** How far the story was with the answer; 0 before it. */
  storyAt: number
}

interface Chat {
  /**
   * Its lastSeq stays at 0 here; recordOf counts the items afresh for each answer, so read the
   * length from there.
   */
  record: ChatRecord
  /** The chat that this one continues. */
  before?: Chat
  /**
   * Items are appended and replaced in place, never removed. That keeps seq equal to index + 1 and
   * the last seq equal to the length.
   */
  items: HistoryItem[]
  attempts: Attempt[]
}

/**
 * One object per voice message, changed in place as it is understood and gets its sound, so
 * whoever holds it sees the later state.
 */
type VoiceStatus = VoiceMessageInput & { clientRequestId: string }
/**
 * Ties the arguments to the real interface but leaves the results open, because the server returns
 * plain values where the interface may promise them.
 */
type Answers = {
  [Name in keyof ConversationApi]?: (...args: Parameters<NonNullable<ConversationApi[Name]>>) => unknown
}

const REPLY = '后来她说了什么？'
/**
 * Passes once for a typed message, before its reply. A spoken one takes it twice, first to be
 * understood and then to be answered: 2000 + 2000 = 4000 ms.
 */
const THINKING_MS = 2000
/** So few that talks have several pages. */
const PAGE_OF_MESSAGES = 6
const PAGE_OF_ATTEMPTS = 5
const NO_POINTS = {
  field: 'points',
  message: '',
  requiredPoints: 1,
  availablePoints: 0,
  comparison: 'gte',
  mode: 'turn',
}
/** The sound of a message comes later. */
const SOUND_AFTER_MS = 10_000
const NO_SOUND = {
  mediaId: null,
  archiveState: 'pending',
  waveform: null,
  waveformState: 'absent',
  transcript: '',
} as const

/**
 * Returns never, so it can stand after ?? and the compiler knows that the value before it exists
 * from then on.
 */
function refuse(serverCode: string, status: number, fieldErrors?: FieldError[]): never {
  throw new ApiClientError('unknown_error', '', { serverCode, status, fieldErrors })
}

export type WalkServer = ReturnType<typeof createWalkServer>

/** So many chats a talk comes through at most. */
const CHATS_OF_TALK = 3
/**
 * For so long the task says "preparing" and no next chat exists yet.
 */
const PREPARING_MS = 3000

interface ServerChances {
  /** A message is taken, and never begun. */
  isUnlucky(): boolean
  /** Enough was told with this message: the story begins, and the talk goes on in another chat. */
  isEnough(): boolean
  /** What was spoken can be heard later. Otherwise the page goes on asking for it. */
  hasSounds: boolean
  /** Somebody has been here before. Otherwise the first visit finds no chat. */
  hasChat: boolean
  /** A reply puts a question about the story. Without it, pages can't ask for any. */
  isAsking?(): boolean
  /** The call that brings something spoken lasts until it is answered, and returns the reply. */
  isAwaited?(): boolean
}

/** A server that lists every attempt to tell it something. It answers at once; the way to it takes the time. */
export function createWalkServer({ isUnlucky, isEnough, hasSounds, hasChat, isAsking, isAwaited }: ServerChances) {
  // Kept in order of creation, which talkOf and listTalks rely on to give the first chat of a talk
  // first.
  const chats = new Map<string, Chat>()
  const messages: Message[] = []
  const voices = new Map<string, VoiceStatus>()
  const questions = createWalkQuestions()
  /** Answers that came when their question was over. */
  const outdated = new Set<string>()
  const listeners = createListeners()
  /** The story grows with every answer. */
  const state = { points: 8, story: 0 }

  function addChat(conversationId: string | null): Chat {
    // Numbered by the size of the map, so the ids stay distinct as long as no chat is taken out.
    const chatId = `chat-${chats.size + 1}`
    const chat: Chat = { record: { chatId, conversationId, lastSeq: 0 }, items: [], attempts: [] }
    chats.set(chatId, chat)
    return chat
  }
  if (hasChat) addChat('first')

  const chatOf = (chatId = ''): Chat => chats.get(chatId) ?? refuse('creation_chat_not_found', 404)
  // Counts the earlier chat's items at the time of reading, so the prefix grows if that chat still
  // gets items.
  const prefixOf = ({ before }: Chat) =>
    before && { historyPrefix: { chatId: before.record.chatId, throughSeq: before.items.length } }
  const recordOf = (chat: Chat): ChatRecord => ({ ...chat.record, ...prefixOf(chat), lastSeq: chat.items.length })
  // A chat without a rootChatId is the root of its own talk; chats that continue it carry the
  // root's id.
  const rootOf = ({ chatId, rootChatId = chatId }: ChatRecord): string => rootChatId
  /** The chats of a talk, in their order. */
  const talkOf = (rootChatId: string): Chat[] =>
    [...chats.values()].filter(({ record }) => rootOf(record) === rootChatId)

  function beginStory(chat: Chat, startRequestId: string): void {
    const { chatId } = chat.record
    const rootChatId = rootOf(chat.record)
    // One story per chat, and none once the talk has three chats: chat-1 and chat-2 may each lead
    // on, but chat-3 may not. The chance is asked last, so it isn't drawn where no story could
    // begin.
    if (chat.record.creationTask !== undefined || talkOf(rootChatId).length === CHATS_OF_TALK || !isEnough()) return
    const at = new Date(Date.now()).toISOString()
    const task = {
      creationTaskId: `task-${chatId}`,
      storyId: `story-${chatId}`,
      startRequestId,
      publicChatId: chatId,
      createdAt: at,
      updatedAt: at,
      revision: 1,
      stage: 'planning',
      status: 'running',
      activity: 'planning',
      foregroundStatus: 'preparing',
      title: '',
    }
    chat.record.creationTask = task
    setTimeout(() => {
      const next = addChat(null)
      next.before = chat
      // With the root set, the new chat counts towards the same talk, and so towards its limit.
      Object.assign(next.record, { rootChatId, activePreset: 'novel-architect' })
      chat.record.creationTask = { ...task, revision: 2, foregroundStatus: 'ready' }
      // Set together with the "ready" task, so a reader never finds the story ready without a chat
      // to go on in.
      chat.record.foregroundChat = { chatId: next.record.chatId, conversationId: null, lastSeq: 0 }
    }, PREPARING_MS)
  }

  /** What a chat says of the story that was begun in it. */
  const storyOf = ({ record: { creationTask, foregroundChat } }: Chat) => ({
    ...(creationTask !== undefined && { creationTask }),
    ...(foregroundChat && { foregroundChat }),
  })
  const findAttempt = (chatId: string, attemptId: string): Attempt | undefined =>
    chatOf(chatId).attempts.find((one) => one.attemptId === attemptId)
  const findMessage = (attemptId: string): Message | undefined => messages.find((one) => one.attemptId === attemptId)

  // The given fields come last and win over the defaults, so a reply can replace the role "user".
  function addItem({ items }: Chat, item: Partial<HistoryItem>): number {
    const seq = items.length + 1
    items.push({ role: 'user', text: '', seq, createdAt: new Date(Date.now()).toISOString(), ...item })
    return seq
  }

  function requirePoints(): void {
    if (state.points < 1) refuse('creation_points_required', 422, [NO_POINTS])
  }

  /** Nobody can answer what they haven't seen. An answer that comes after its question is over would be taken for another. */
  function requireOpen(chatId: string, text: string, answered?: DeliveryReceipt): void {
    // A message that answers nothing passes, even while a question is open. An answer to
    // question-1 while question-2 is open, or while none is, counts as over and its text is noted.
    // An answer to the open question is refused without a note if nobody reported it as seen.
    const question = questions.openIn(chatId)
    const isOver = answered !== undefined && question?.deliveryId !== answered.deliveryId
    if (isOver) outdated.add(text)
    if (isOver || (answered && !question?.renderedAt)) refuse('creation_input_scope_changed', 409)
  }

  // The common way in for typed and spoken messages. It settles the attempt first and then records
  // the message, so a cancelled attempt leaves nothing behind.
  function accept(
    { chatId, attemptId, words, answered }: Pick<Message, 'chatId' | 'attemptId' | 'words' | 'answered'>,
    item: Partial<HistoryItem>,
  ): Message {
    const attempt = findAttempt(chatId, attemptId)
    if (attempt?.state === 'superseded') refuse('creation_input_superseded', 409)
    if (attempt) attempt.state = 'accepted'
    // Taken before the push, so the first message gets event-0.
    const eventId = `event-${messages.length}`
    const message: Message = {
      chatId,
      attemptId,
      words,
      answered,
      isUnbegun: !item.voice && isUnlucky(),
      eventId,
      seq: 0,
      storyAt: 0,
    }
    messages.push(message)
    // Leaves before a point is spent, an item is added or a reply is timed. The message stays in
    // the list, so requestOf can report that it failed and may be retried.
    if (message.isUnbegun) return message
    state.points -= 1
    message.seq = addItem(chatOf(chatId), { ...item, userMessageEventId: eventId, inputAttemptId: attemptId })
    setTimeout(() => reply(message), THINKING_MS)
    return message
  }

  // The order matters: the story comes before the question, because a chat whose story has begun
  // gets no question, and the listeners come last, because they read replySeq and the asked state
  // at once.
  function reply(message: Message): void {
    const answer = { role: 'assistant', text: REPLY, replyToUserMessageEventId: message.eventId } as const
    const chat = chatOf(message.chatId)
    message.replySeq = addItem(chat, answer)
    state.story += 1
    beginStory(chat, message.attemptId)
    ask(chat, message, message.replySeq)
    message.storyAt = state.story
    listeners.tell()
  }

  /** The next question comes once the last one is answered. Where the talk has gone on, none is put in this way. */
  function ask({ record: { chatId, creationTask }, before }: Chat, message: Message, replySeq: number): void {
    // Closes the answered question first; otherwise it would still count as open and keep the next
    // one from being put.
    questions.settle(message.answered)
    if (before || creationTask !== undefined || questions.openIn(chatId) || !isAsking?.()) return
    questions.ask(chatId, replySeq, REPLY)
    // A snapshot for the result of this reply. It isn't updated when the question is seen or
    // settled later.
    message.asked = questions.stateOf(chatId)
  }

  const resultOf = ({ chatId, eventId, seq, replySeq, asked }: Message): TurnResult => ({
    ...storyOf(chatOf(chatId)),
    reply: REPLY,
    replySeq,
    lastSeq: replySeq,
    userMessageEventId: eventId,
    messageSeq: seq,
    ...(asked && { creationDeliveryState: asked }),
  })

  // Tells a sender who missed the answer what became of the message: unknown, reserved, failed
  // before it began, pending or succeeded.
  function requestOf(chatId: string, clientRequestId: string): MessageRequest {
    const message = findMessage(clientRequestId)
    if (!message) {
      const isReserved = findAttempt(chatId, clientRequestId)?.state === 'reserved'
      return { found: false, accepted: false, status: 'not_found', inputState: isReserved ? 'reserved' : undefined }
    }
    if (message.isUnbegun) {
      return { found: true, outcome: 'failed', turnComplete: true, executionStarted: false, retryAllowed: true }
    }
    const accepted = { found: true, accepted: true, executionStarted: true }
    if (!message.replySeq) return { ...accepted, outcome: 'pending' }
    const { eventId: userMessageEventId, seq: messageSeq, asked } = message
    // Leaves the reply's text empty, unlike resultOf, so the words have to be read from the
    // messages.
    const receipt = { reply: '', userMessageEventId, messageSeq, ...(asked && { creationDeliveryState: asked }) }
    return { ...accepted, ...storyOf(chatOf(chatId)), outcome: 'succeeded', turnComplete: true, receipt }
  }

  function pageOf({ chatId, userMessageEventId, beforeSeq = Infinity }: MessageQuery): ChatMessagePage {
    const chat = chatOf(chatId)
    const { items } = chat
    const lastSeq = items.length
    if (userMessageEventId) {
      // Both halves of a turn: the user's item carries the event id itself, the reply names it as
      // the one it replies to.
      const ofTurn = items.filter((item) =>
        [item.userMessageEventId, item.replyToUserMessageEventId].includes(userMessageEventId),
      )
      return { items: ofTurn, lastSeq, hasOlder: false, hasMore: false }
    }
    const before = items.filter(({ seq }) => seq < beforeSeq)
    // The newest of what lies before beforeSeq, which is itself excluded. With 14 items the pages
    // are 9–14, 3–8 and 1–2, and nextBeforeSeq is 9, then 3, then null.
    const page = before.slice(-PAGE_OF_MESSAGES)
    const hasOlder = before.length > page.length
    const nextBeforeSeq = hasOlder ? page[0]?.seq : null
    return { ...storyOf(chat), ...prefixOf(chat), items: page, lastSeq, hasOlder, nextBeforeSeq, hasMore: false }
  }

  function executionStateOf({ attemptId, state: standing }: Attempt): string {
    if (standing === 'reserved') return 'reserved'
    const message = findMessage(attemptId)
    return message && !message.replySeq && !message.isUnbegun ? 'pending' : 'terminal'
  }

  const api = {
    ensureChat({ operation, chatId, conversationId = null }) {
      if (operation === 'resume') return recordOf(chatOf(chatId))
      // A known conversationId gets its chat again, even for "new", so a repeated call adds no
      // second one. Otherwise all but "new" fall back to chat-1, if there is one.
      const known = [...chats.values()].find(({ record }) => record.conversationId === conversationId)
      return recordOf(known ?? (operation === 'new' ? undefined : chats.get('chat-1')) ?? addChat(conversationId))
    },
    fetchChat: (chatId) => recordOf(chatOf(chatId)),
    fetchMessages: pageOf,
    fetchMessageRequest: ({ chatId, clientRequestId }) => requestOf(chatId, clientRequestId),
    fetchInputIntents({ chatId, beforeSequence = Infinity }) {
      const listed = chatOf(chatId).attempts.map((attempt, index) => ({ ...attempt, chatId, sequence: index + 1 }))
      // Newest first, below the given sequence. Twelve attempts come as 12–8, 7–3 and 2–1. The
      // filter makes a new array, so reversing it leaves the chat's own order alone.
      const older = listed.filter(({ sequence }) => sequence < beforeSequence).reverse()
      const page = older.slice(0, PAGE_OF_ATTEMPTS)
      const hasMore = older.length > page.length
      const items = page.map((attempt) => ({ ...attempt, executionState: executionStateOf(attempt) }))
      return { items, hasMore, nextBeforeSequence: hasMore ? page.at(-1)?.sequence : null }
    },
    reserveInputIntent({ chatId, ...attempt }) {
      const { attemptId, logicalMessageId } = attempt
      // A repeated reservation changes nothing, so it can't set an accepted or cancelled attempt
      // back to reserved.
      if (!findAttempt(chatId, attemptId)) chatOf(chatId).attempts.push({ ...attempt, state: 'reserved' })
      return { chatId, attemptId, logicalMessageId }
    },
    cancelReservedInput({ chatId, attemptId }) {
      const attempt = findAttempt(chatId, attemptId) ?? refuse('creation_input_not_found', 404)
      if (attempt.state === 'accepted') refuse('creation_input_already_accepted', 409)
      // Cancelling twice gives the same answer. A message sent under this attempt later is refused
      // by accept or hear.
      attempt.state = 'superseded'
      return { chatId, attemptId, state: 'superseded' }
    },
    startStream({ chatId, clientRequestId, text, creationDeliveryRef: answered }) {
      // A repeated call for a stored message skips the checks and costs no second point; it just
      // gets the path again. Sending an unbegun message once more therefore takes a new id.
      if (!findMessage(clientRequestId)) {
        requireOpen(chatId, text, answered)
        requirePoints()
        accept({ chatId, attemptId: clientRequestId, words: text, answered }, { text, clientRequestId })
      }
      // The stream is found again by this clientRequestId: the road reads it out of the path and
      // hands it to listenTo.
      const query = `afterSeq=0&clientRequestId=${clientRequestId}&autoRead=0`
      return {
        ...storyOf(chatOf(chatId)),
        afterSeq: 0,
        streamPath: `/api/v1/creation/chats/${chatId}/messages/stream?${query}`,
      }
    },
    ...(isAsking && { fetchCreationDeliveries: questions.stateOf }),
  } satisfies Answers

  /** What is spoken is understood a little later. */
  function hear({ chatId, voiceMessageId, clientRequestId, inputTicket, durationMs, ...sending }: StreamVoiceSending) {
    // A voice message sent again after a lost answer isn't heard twice.
    if (voices.has(voiceMessageId)) return
    const attemptId = inputTicket?.attemptId ?? clientRequestId
    const attempt = findAttempt(chatId, attemptId)
    if (attempt?.state === 'superseded') refuse('creation_input_superseded', 409)
    requirePoints()
    // Done at once and not when it is understood, so that the attempt can't be cancelled in the
    // two seconds between.
    if (attempt) attempt.state = 'accepted'
    const ids = { voiceMessageId, chatId, clientRequestId, deliveryRequestId: attemptId }
    const progress = {
      deliveryRevision: 1,
      state: 'received',
      deliveryOutcome: 'pending',
      deliveryAttempted: true,
    } as const
    const { creationDeliveryRef } = sending
    const status: VoiceStatus = { ...NO_SOUND, ...ids, ...progress, durationMs, creationDeliveryRef }
    voices.set(voiceMessageId, status)
    setTimeout(() => understand(status, attemptId), THINKING_MS)
  }

  function understand(status: VoiceStatus, attemptId: string): void {
    const { chatId, clientRequestId, voiceMessageId, durationMs, creationDeliveryRef: answered } = status
    const voice = { ...NO_SOUND, voiceMessageId, durationMs, state: 'delivered' }
    const words = String(durationMs)
    // Accepted before the status changes, because the status needs the event id of the new
    // message.
    const { eventId } = accept({ chatId, attemptId, words, answered }, { kind: 'voice', clientRequestId, voice })
    const outcome = { state: 'delivered', deliveryOutcome: 'succeeded', userMessageEventId: eventId } as const
    Object.assign(status, outcome, { transcript: '好', deliveryRevision: 2 })
    if (hasSounds) setTimeout(() => bringSound(status), SOUND_AFTER_MS)
  }

  async function answerSpoken(message: StreamVoiceSending): Promise<object> {
    hear(message)
    if (!isAwaited?.()) return { accepted: true }
    const voiceMessage = voices.get(message.voiceMessageId)
    // Stays open until the reply is there. The check runs once right away, since a repeated call
    // may come after the reply, when no listener would be told of it; stop has to exist by then.
    return new Promise((resolve) => {
      function check(): void {
        const heard = findMessage(voiceMessage?.deliveryRequestId ?? '')
        if (!heard?.replySeq) return
        stop()
        resolve({ voiceMessage, chat: resultOf(heard) })
      }
      const stop = listeners.add(check)
      check()
    })
  }

  function bringSound(status: VoiceStatus): void {
    const sound = { mediaId: `sound-${status.voiceMessageId}`, archiveState: 'ready' } as const
    Object.assign(status, sound)
    const { items } = chatOf(status.chatId)
    const index = items.findIndex(({ userMessageEventId }) => userMessageEventId === status.userMessageEventId)
    const item = items[index]
    // Puts a new item in place of the old one, so pages handed out earlier keep the message
    // without its sound.
    if (item) items[index] = { ...item, voice: { ...(item.voice as object), ...sound } }
  }

  return {
    state,
    api,
    chats,
    talkOf,
    /** The talks as the list of chats shows them: by their first chats. */
    listTalks: (): string[] => [...new Set([...chats.values()].map(({ record }) => rootOf(record)))],
    messages,
    questions,
    outdated,
    /** The stories that are being written, as the inbox tells of them. */
    listTasks: () => [...chats.values()].flatMap(({ record }) => record.creationTask ?? []) as InboxGeneration[],
    /** What somebody tried to send under this id. */
    textOf: (id?: string): string | undefined =>
      [...chats.values()].flatMap(({ attempts }) => attempts).find(({ attemptId }) => attemptId === id)?.draftText,
    /** Answers what voice messages and questions ask for by their paths. */
    answerByPath(method: string, path: string, body: object): object | Promise<object> {
      if (path.endsWith('/voice-stream-commands')) return answerSpoken(body as StreamVoiceSending)
      // The path "/chats/chat-1/creation-deliveries/question-2" gives chat-1, then the subject
      // creation-deliveries and the id question-2. For other subjects the id is looked up among
      // the voices.
      const [, chatId = '', rest = ''] = /\/chats\/([^/]+)\/(.+)$/.exec(path) ?? []
      if (rest === 'input-intents') return api.reserveInputIntent({ ...(body as Attempt), chatId } as never)
      const [subject, id = ''] = rest.split('/')
      if (subject === 'creation-deliveries') return questions.answer(method, id)
      const status = voices.get(id) ?? refuse('creation_voice_not_found', 404)
      return method === 'GET' ? { voiceMessage: status } : { accepted: true }
    },
    /** Tells the end of a reply. Gives the call that ends the listening. */
    listenTo(clientRequestId: string, onEnd: (result: TurnResult) => void, onFailure: () => void): () => void {
      const message = findMessage(clientRequestId)
      function check(): void {
        if (!message?.replySeq) return
        stop()
        onEnd(resultOf(message))
      }
      const stop = listeners.add(check)
      // Put off by a timer, so the caller has the function that ends the listening before it hears
      // anything. A reply that is already there is told then; an unknown or unbegun message fails,
      // since no reply will come for it.
      setTimeout(message && !message.isUnbegun ? check : onFailure)
      return stop
    },
  }
}
