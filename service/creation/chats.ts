/*
 * Runs the chats in which a person talks a story through with the assistant. A message may first
 * be reserved as an intent; sending it starts a turn under the same id, and the answer names the
 * stream on which to follow it. That shared id, called attemptId in intents and clientRequestId in
 * turns, ties reservation, turn, stream and status together. A talk can span several chats, each
 * later one pointing back to the first and to the one it continues.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { filled, nonEmpty } from '@/lib/decode'
import { shownMessages } from '../mood'
import { Refusal, success } from '../replies'
import { signedIn, type Routes } from '../router'
import { inChat, inCreation, requireChat, ROOT, type ChatCall, type CreationCall } from './creation-call'
import { quoteOf, requirePoints, TURN_POINTS } from './creation-points'
import type { Chat, ChatMessage, CreationWorld, InputIntent } from './creation-world'
import { createChat } from './sample-chats'
import { INTERVIEW_VERSION, startsAsInterview, taskBefore } from './stories/interview-handoffs'
import { storyOfChat } from './stories/story-world'
import { approvalsOf } from './stories/writing-offers'
import { startTurn, streamTurn } from './turns'

export const WELCOME =
  '你好，我是 Miroo。每个人心里都有一个还没讲完的故事，今天想从哪儿讲起？一个人、一件旧东西、一句忘不掉的话，都可以。'

/**
 * A chat without messages counts from its creation.
 */
const lastChangeOf = ({ messages, createdAt }: Chat): string => messages.at(-1)?.createdAt ?? createdAt

const ownChats = ({ creation, account }: CreationCall): Chat[] =>
  [...creation.chats.values()]
    .filter(({ ownerId }) => ownerId === account.userId)
    .sort((one, other) => lastChangeOf(other).localeCompare(lastChangeOf(one)))

/** The first chats of all talks. What is said in a later chat makes the whole talk the newest. */
function ownTalks(call: CreationCall): Chat[] {
  // A Set keeps the order of first insertion, so each talk stands where its newest chat stood.
  // Chats c3 (root c1), c2 and c1, newest first, become c1, c2.
  const firstIds = new Set(ownChats(call).map(({ chatId, rootChatId }) => rootChatId ?? chatId))
  return [...firstIds].map((chatId) => requireChat(call, chatId))
}

function openChat(call: CreationCall): Chat {
  const { body, account, creation } = call
  // Resuming never creates a chat, unlike the ways below.
  if (body.operation === 'resume') return requireChat(call, String(body.chatId))
  const conversationId = typeof body.conversationId === 'string' ? body.conversationId : null
  const chats = ownChats(call)
  // A conversation id decides alone: its chat is returned even for the operation "new", and a chat
  // is created if none has it. Without an id, the newest chat is taken up unless a new one is
  // asked for.
  const known = conversationId
    ? chats.find((chat) => chat.conversationId === conversationId)
    : body.operation !== 'new' && chats[0]
  if (known) return known
  const createdAt = new Date().toISOString()
  const chat = createChat({
    chatId: randomUUID(),
    ownerId: account.userId,
    createdAt,
    conversationId,
    ...(startsAsInterview(creation) && { state: { interviewPresetVersion: INTERVIEW_VERSION, m2Available: true } }),
  })
  creation.chats.set(chat.chatId, chat)
  return chat
}

const PLAIN_STATE = { activePreset: 'story-interview', assetCuratorAvailable: false, m2Available: false }
/**
 * Later spreads win, so what the chat has stored replaces the plain defaults.
 */
const stateOf = ({ state, foregroundChat }: Chat) => ({
  ...PLAIN_STATE,
  ...state,
  ...(foregroundChat && { foregroundChat }),
})

/** The architect goes on with somebody who has been welcomed before. */
function welcomeOf({ chatId, createdAt, state }: Chat) {
  if (state?.activePreset === 'novel-architect') return undefined
  // The welcome is made afresh for each answer and isn't among the chat's messages, so it has no
  // seq. Its id is derived from the chat's and stays the same between requests.
  const welcome = { id: `${chatId}-welcome`, kind: 'welcome', role: 'assistant', text: WELCOME, createdAt }
  return { ...welcome, sessionId: chatId }
}

/** To the end: what reaches the earlier chat after the talk has gone on is a part of it, too. */
function prefixOf({ creation }: CreationCall, { continues: chatId }: Chat) {
  const throughSeq = creation.chats.get(chatId ?? '')?.messages.length
  // Compared with undefined because an earlier chat with 0 messages still gives a prefix. A chat
  // that continues none gives false, which adds nothing when spread.
  return throughSeq !== undefined && { historyPrefix: { chatId, throughSeq } }
}

/**
 * creationTask stands after the spread state on purpose: a task from taskBefore has to win over
 * the stored one.
 */
const describeChat = (call: CreationCall, chat: Chat) => ({
  ...stateOf(chat),
  creationTask: taskBefore(call.creation, chat) ?? chat.state?.creationTask,
  chatId: chat.chatId,
  conversationId: chat.conversationId,
  createdAt: chat.createdAt,
  lastSeq: shownMessages(call.world, chat).length,
  rootChatId: chat.rootChatId,
  welcomeMessage: welcomeOf(chat),
  ...prefixOf(call, chat),
})

function describeMessage({ chatId }: Chat, message: ChatMessage, pendingRequest: string | null) {
  const { clientRequestId, presetId = PLAIN_STATE.activePreset, ...told } = message
  // While the client waits for one request, only the messages of that request carry their id;
  // otherwise all that have one do. The id is taken out of `told` above so that it can't slip
  // through.
  const isNamed = clientRequestId && (pendingRequest === null || pendingRequest === clientRequestId)
  return {
    ...told,
    ...(isNamed && { clientRequestId }),
    ...(message.role === 'assistant' && { readAloudRef: { kind: 'message', seq: message.seq } }),
    source: { sessionId: chatId, messageSeq: message.seq, presetId },
  }
}

/** A page of the history: onwards from a message, back from one, or a message with what answers it. */
function answerMessages(call: ChatCall): Response {
  const { world, creation, chat, url } = call
  const messages = shownMessages(world, chat)
  const query = url.searchParams
  const numberOf = (name: string, usual: number): number => Number(query.get(name) ?? usual)
  const limit = numberOf('limit', 50)
  const eventId = query.get('userMessageEventId')
  const pending = query.get('pendingClientRequestId')
  const isBackward = query.get('direction') === 'backward'
  const wanted = messages.filter((message) => {
    // An event id overrides direction and bounds: only the message itself and its replies are
    // wanted.
    if (eventId) return [message.userMessageEventId, message.replyToUserMessageEventId].includes(eventId)
    return isBackward ? message.seq < numberOf('beforeSeq', Infinity) : message.seq > numberOf('afterSeq', 0)
  })
  // Going back, the page is the end of what was found, next to beforeSeq; going onwards, it is the
  // start. With messages 1 to 120 and a limit of 50, the first page back is 71 to 120 and
  // nextBeforeSeq is 71, which leads to 21 to 70.
  const items = isBackward && !eventId ? wanted.slice(-limit) : wanted.slice(0, limit)
  // An empty page counts as starting at 1, so it never claims that older messages exist.
  const firstSeq = items[0]?.seq ?? 1
  const hasOlder = !eventId && firstSeq > 1
  return success({
    ...stateOf(chat),
    writingApprovalActions: approvalsOf(creation, chat.chatId),
    items: items.map((message) => describeMessage(chat, message, pending)),
    lastSeq: messages.length,
    hasOlder,
    nextBeforeSeq: hasOlder ? firstSeq : null,
    hasMore: !isBackward && wanted.length > items.length,
    welcomeMessage: welcomeOf(chat),
    ...prefixOf(call, chat),
    ...(pending && { requestBinding: describeBinding(chat, pending) }),
  })
}

function describeBinding({ turns }: Chat, clientRequestId: string) {
  // A turn that is unknown and one without a message are both reported as absent.
  const message = turns.get(clientRequestId)?.message
  if (!message) return { clientRequestId, status: 'absent' }
  const { userMessageEventId, seq } = message
  return { clientRequestId, status: 'bound', userMessageEventId, messageSeq: seq }
}

/**
 * Fields not named here are dropped, so startTurn sees nothing else of the body.
 */
const turnSchema = v.object({
  text: filled,
  clientRequestId: nonEmpty,
  creationDeliveryRef: v.optional(v.object({ deliveryId: v.string() })),
  architectInvitationId: v.optional(v.string()),
  nativeWritingRetryOf: v.optional(v.string()),
})

/** An answer that comes after its question is over would be taken for something else. */
function assertQuestionIsOpen(creation: CreationWorld, { chatId }: Chat, answered?: { deliveryId: string }): void {
  // A message that names no question passes. One that does must name the story's current delivery;
  // if the chat has no story, it is refused.
  if (!answered || storyOfChat(creation, chatId)?.currentDeliveryId === answered.deliveryId) return
  throw new Refusal(409, 'creation_input_scope_changed')
}

function answerTurn({ creation, chat, body }: ChatCall): Response {
  const order = v.safeParse(turnSchema, body)
  if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
  const { clientRequestId } = order.output
  // A cancelled attempt stays refused. This comes first so that it costs neither a look at the
  // question nor at the points.
  if (chat.intents.some(({ attemptId, state }) => attemptId === clientRequestId && state === 'superseded')) {
    throw new Refusal(409, 'creation_input_superseded')
  }
  // Only a new turn has to pass these checks. A repeated one was admitted before and mustn't fail
  // because its question has closed or the points have run out since.
  if (!chat.turns.has(clientRequestId)) {
    assertQuestionIsOpen(creation, chat, order.output.creationDeliveryRef)
    requirePoints(creation, chat.ownerId, TURN_POINTS)
  }
  const { message } = startTurn(creation, chat, order.output)
  const path = `${ROOT}/chats/${encodeURIComponent(chat.chatId)}/messages/stream`
  // The stream route finds the turn by this clientRequestId, so the path works only for a turn
  // that has been started.
  const query = new URLSearchParams({ clientRequestId, afterSeq: String(message.seq), autoRead: '0' })
  return success({ ...stateOf(chat), streamPath: `${path}?${query}`, afterSeq: message.seq })
}

/** What became of a turn. */
function answerRequest({ chat, params, url }: ChatCall): Response {
  const clientRequestId = decodeURIComponent(params.clientRequestId ?? '')
  const turn = chat.turns.get(clientRequestId)
  const isAdmission = url.searchParams.get('view') === 'admission'
  const admission = isAdmission && { view: 'admission', admittedRequestId: turn ? clientRequestId : undefined }
  // An unknown request is a normal answer, not a refusal. If it was reserved but not sent,
  // inputState says so.
  if (!turn) {
    const isReserved = chat.intents.some(
      ({ attemptId, state }) => attemptId === clientRequestId && state === 'reserved',
    )
    const unknown = { found: false, accepted: false, status: 'not_found' }
    return success({ ...unknown, ...admission, ...(isReserved && { inputState: 'reserved' }) })
  }
  const { state, hasStarted, receipt } = turn
  // A failed turn is complete, too: turnComplete is false only while it is pending. The error and
  // the leave to retry are added for failures alone.
  return success({
    ...stateOf(chat),
    ...admission,
    ...(receipt?.creationTask && { creationTask: receipt.creationTask }),
    found: true,
    accepted: true,
    outcome: state,
    executionStarted: hasStarted,
    receipt,
    turnComplete: state !== 'pending',
    ...(state === 'failed' && { error: 'creation_chat_turn_failed', retryAllowed: true }),
  })
}

const PAGE_OF_INTENTS = 20

/** What is only reserved may still be sent. */
function executionStateOf({ turns }: Chat, { attemptId, state }: InputIntent): string {
  if (state === 'reserved') return 'reserved'
  // An intent without a turn, such as a cancelled one, has nothing left to run and counts as
  // terminal.
  return turns.get(attemptId)?.state === 'pending' ? 'pending' : 'terminal'
}

function answerIntents({ chat, url }: ChatCall): Response {
  // Sequences are positions counted from 1, and pages run from the newest down. With 45 intents
  // the first page holds 45 to 26 and gives 26 as the next bound; then come 25 to 6 and 5 to 1,
  // after which the bound is null.
  const before = Number(url.searchParams.get('beforeSequence') ?? chat.intents.length + 1)
  const older = chat.intents.map((intent, index) => ({ ...intent, sequence: index + 1 })).slice(0, before - 1)
  const page = older.slice(-PAGE_OF_INTENTS).reverse()
  const hasMore = older.length > page.length
  return success({
    items: page.map((intent) => ({
      ...intent,
      chatId: chat.chatId,
      executionState: executionStateOf(chat, intent),
    })),
    hasMore,
    nextBeforeSequence: hasMore ? (page.at(-1)?.sequence ?? null) : null,
  })
}

const intentSchema = v.object({
  attemptId: v.string(),
  logicalMessageId: v.string(),
  medium: v.optional(v.picklist(['text', 'voice']), 'text'),
  /** What is spoken has no draft. */
  draftText: v.optional(v.string(), ''),
})

export const chatRoutes: Routes = {
  [`POST ${ROOT}/chats`]: inCreation((call) => success(describeChat(call, openChat(call)))),
  [`GET ${ROOT}/chats`]: inCreation((call) => {
    const chats = ownTalks(call)
    // This cursor is an offset from the newest talk: 45 talks at 20 a page give "20", then "40",
    // then null.
    const start = Number(call.url.searchParams.get('cursor') ?? 0)
    const end = start + Number(call.url.searchParams.get('limit') ?? 20)
    const items = chats.slice(start, end).map(({ chatId, title, createdAt }) => ({
      chatId,
      createdAt,
      storyId: storyOfChat(call.creation, chatId)?.storyId ?? null,
      title: title || '新的对话',
      stage: 'interview',
    }))
    const hasMore = end < chats.length
    return success({ items, hasMore, nextCursor: hasMore ? String(end) : null })
  }),
  [`GET ${ROOT}/chats/:chatId`]: inChat((call) => success(describeChat(call, call.chat))),
  [`PATCH ${ROOT}/chats/:chatId`]: inChat(({ chat, body }) => {
    // A title of blanks alone is refused, and spaces around it are cut off before it is stored.
    if (typeof body.title !== 'string' || !body.title.trim()) throw new Refusal(400, 'validation_error')
    chat.title = body.title.trim()
    return success({ chatId: chat.chatId, title: chat.title })
  }),

  [`GET ${ROOT}/chats/:chatId/messages`]: inChat(answerMessages),
  [`POST ${ROOT}/chats/:chatId/messages`]: inChat(answerTurn),
  [`GET ${ROOT}/chats/:chatId/messages/stream`]: inChat(({ chat, url }) => {
    const turn = chat.turns.get(url.searchParams.get('clientRequestId') ?? '')
    if (!turn) throw new Refusal(404, 'creation_chat_turn_not_found')
    return streamTurn(turn)
  }),
  [`GET ${ROOT}/chats/:chatId/message-requests/:clientRequestId`]: inChat(answerRequest),

  [`GET ${ROOT}/chats/:chatId/input-intents`]: inChat(answerIntents),
  [`POST ${ROOT}/chats/:chatId/input-intents`]: inChat(({ chat, body }) => {
    const order = v.safeParse(intentSchema, body)
    if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
    const { attemptId, logicalMessageId } = order.output
    const isKnown = chat.intents.some((intent) => intent.attemptId === attemptId)
    // A repeated attempt changes nothing and gets the same answer. Intents are only appended,
    // never removed, because answerIntents takes their sequence from the position.
    if (!isKnown) chat.intents.push({ ...order.output, state: 'reserved' })
    return success({ attemptId, logicalMessageId, chatId: chat.chatId })
  }),
  [`POST ${ROOT}/chats/:chatId/input-intents/:attemptId/cancel-reserved`]: inChat(({ chat, params }) => {
    const attemptId = decodeURIComponent(params.attemptId ?? '')
    const intent = chat.intents.find((one) => one.attemptId === attemptId)
    if (!intent) throw new Refusal(404, 'creation_input_not_found')
    // What was accepted can't be taken back, but cancelling twice is fine and gives the same
    // answer.
    if (intent.state === 'accepted') throw new Refusal(409, 'creation_input_already_accepted')
    // From here on answerTurn refuses a message with this id.
    intent.state = 'superseded'
    return success({ chatId: chat.chatId, attemptId, state: 'superseded' })
  }),
}

/** What was understood of a chat up to a message: each that told something is a piece of material. */
function answerMaterialSummary({ chat, url }: ChatCall): Response {
  const messageSeq = Number(url.searchParams.get('messageSeq') ?? Infinity)
  // Without messageSeq the whole chat counts.
  const sent = chat.messages.filter(({ role, seq }) => role === 'user' && seq <= messageSeq).length
  // Capped by the messages sent up to that point: with 5 told and 3 sent by then, the total is 3
  // and scenes is 1.
  const total = Math.min(chat.interview.told, sent)
  // Both sequence numbers are the message count, so the capture is reported as having caught up.
  const readyThroughSeq = chat.messages.length
  return success({
    materialCount: { total, nonCorrection: total, scenes: Math.floor(total / 2) },
    stable: true,
    targetStatus: 'captured',
    capture: { lastQueuedSeq: readyThroughSeq, readyThroughSeq, status: 'idle' },
  })
}

export const storyTalkRoutes: Routes = {
  [`GET ${ROOT}/chats/:chatId/material-summary`]: inChat(answerMaterialSummary),
  [`GET ${ROOT}/tts/capability`]: inCreation(() => success({ available: false })),
  [`POST ${ROOT}/metrics`]: inCreation(() => success({})),
  'POST /api/v1/points/model-quote': signedIn(({ body }) => success(quoteOf(body))),
}
