/*
 * Runs whole conversations against a simulated interviewer on a fake clock and compares the rows
 * on screen as plain strings. A test opens a chat with `open`, replaces a server method or sets
 * one of its `breaks` to cause a condition, moves time on with `seconds`, and reads the result
 * through `look`. Records go to real `localStorage`, so killing a phone and opening another with
 * the same owner acts as a restart. The order of sending, hiding and waiting is what most cases
 * are about, so moving a `seconds` call can change what a test covers.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { storage } from '@/platform/storage'
import {
  findPointsContinuation,
  readContinuationReturn,
  savePointsContinuation,
  setContinuationReturn,
} from '../../billing/points-continuation'
import type { InputIntent, TurnResult } from '../api/chat-records'
import { createChatWindowScope } from '../records/chat-window-scope'
import { listPendingTurns, savePendingTurn } from '../records/pending-turns'
import type { ChatStreamHandlers } from '../stream/reply-stream-types'
import { historyCacheMessages } from '../support/chat-snapshots'
import type { CreateChatConversationOptions } from './conversation-types'
import { CHAT_ID, createTestInterviewer, REPLY, type TestInterviewer } from './test-interviewer'
import { createTestPhones, look } from './test-phone'

const TEXT = '那年冬天特别冷。'
const MINE = `我：${TEXT}`
/**
 * A row with a status ends in brackets that hold its label, followed by an arrow and the action if
 * one is offered. A missing arrow is therefore part of what a test checks.
 */
const UNSENT = `${MINE} [未发送，内容已保留→resend]`
const ANSWER = `记者：${REPLY}`

let owner = 'writer-0'
const { answered, closeAll, open: openPhone, seconds } = createTestPhones(vi)

/**
 * The resolver reads `owner` when it is called, so it follows the value set before each test. The
 * options are spread last and can override it.
 */
async function open(server: TestInterviewer, options: Partial<CreateChatConversationOptions> = {}) {
  const { chat } = await openPhone(server, { principalKeyResolver: async () => owner, ...options })
  return chat
}

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-05-01T08:00:00Z') })
  // The prefix `writer-` has seven characters, so `slice(7)` leaves the number: the first test
  // runs as `writer-1`, the next as `writer-2`. Anything still held under an earlier owner's key
  // can't be found by a later test.
  owner = `writer-${Number(owner.slice(7)) + 1}`
})

afterEach(() => {
  closeAll()
  localStorage.clear()
  vi.useRealTimers()
})

/** Reads replies aloud. */
const createReader = () => ({
  // The generation 3 comes back as the last argument of `expectRef` in the test about reading
  // aloud.
  captureRequest: () => ({ autoRead: true, generation: 3, deferAudio: true }),
  expectTurn: vi.fn(),
  expectRef: vi.fn(),
  onReady: vi.fn(),
  onError: vi.fn(),
  interrupt: vi.fn(),
})

/** Ends every stream with this. */
function answerWith(server: TestInterviewer, answer: (handlers: ChatStreamHandlers) => void): void {
  // The answer comes 500 ms after the stream is opened, unless the stream is closed first, which
  // clears the timer. Each newly opened stream gets the same ending again.
  server.api.openStream = (_request, handlers) => {
    const timer = setTimeout(() => answer(handlers), 500)
    return { close: () => clearTimeout(timer), suspendReconnect: () => undefined }
  }
}

it.each<[string, (handlers: ChatStreamHandlers) => void, string]>([
  [
    'the server gives the turn up',
    ({ onTool, onError }) => {
      // The tool step comes first so that there is a reply row with steps but no text. The failure
      // still has to take that row away.
      onTool({ name: 'story_ingest' })
      onError({ error: 'creation_chat_turn_failed', terminal: true, lastSeq: 1 })
    },
    '回复未完成，内容已保留',
  ],
  ['the reply is blank', ({ onDone }) => onDone({ reply: ' ', lastSeq: 1 }), '暂时没有收到回复'],
  [
    'the session can not be renewed',
    ({ onError }) => onError({ error: 'unauthorized', authRecoveryFailed: true }),
    '暂未获取最新回复状态→reload',
  ],
])('says so when %s', async (_case, answer, label) => {
  const server = createTestInterviewer()
  answerWith(server, answer)
  const chat = await open(server)
  void chat.send(TEXT)
  await seconds(1)
  // One row is expected, so the empty reply row has to be gone too. The code
  // `creation_chat_turn_failed` has no label of its own and falls back to the general one, while
  // the failed session renewal keeps an offer to reload.
  expect(look(chat)).toEqual([`${MINE} [${label}]`])
  expect(chat.isAIThinking.value).toBe(false)
})

it('goes on with a reply after the page was away for a moment, and after the history was read anew', async () => {
  const server = createTestInterviewer()
  const chat = await open(server)
  void chat.send(TEXT)
  await seconds(0.5)
  chat.interruptStream('page-hide')
  // The result of `restore` isn't waited for, because the test needs the reply to be caught while
  // it is still growing.
  chat.restore().catch(() => undefined)
  await seconds(0.5)
  const [, halfway] = chat.messages.value
  // The `?` makes the check fail when there is no reply row; an empty string would be a prefix of
  // anything and pass.
  expect(REPLY.startsWith(halfway?.content ?? '?')).toBe(true)
  void chat.refreshLatest()
  await seconds(0.5)
  // The refresh was started in the middle of the reply. More text afterwards shows that the row is
  // still tied to its stream and wasn't cut off by the history.
  expect(chat.messages.value[1]?.content.length).toBeGreaterThan(halfway?.content.length ?? 0)
  await seconds(2)
  expect(look(chat)).toEqual([MINE, ANSWER])
})

it('keeps a reply whole that the history has brought before its stream', async () => {
  const server = createTestInterviewer()
  server.api.openStream = (_request, { onChunk }) => {
    // The refresh at 3 s brings the whole reply, while this stream has only its first four
    // characters to give, 5 s after it was opened. By the last check at about 7 s that late chunk
    // must not have shortened the row.
    const timer = setTimeout(() => onChunk({ seq: 2, text: REPLY.slice(0, 4) }), 5000)
    return { close: () => clearTimeout(timer), suspendReconnect: () => undefined }
  }
  const chat = await open(server)
  void chat.send(TEXT)
  await seconds(3)
  await answered(chat.refreshLatest())
  await seconds(4)
  expect(chat.messages.value[1]?.content).toBe(REPLY)
})

it('says early that a message has arrived when the interviewer takes long to answer the post', async () => {
  const server = createTestInterviewer()
  server.breaks.post = 'late'
  // The post itself is slow, so only this lookup can tell that the message was admitted. At 0.5 s
  // the row still says it is being sent; at 1.5 s the status is gone and an empty reply row waits.
  server.api.fetchMessageRequest = async ({ clientRequestId, admissionOnly }) => ({
    ...(admissionOnly && { view: 'admission', admittedRequestId: clientRequestId }),
    found: true,
    accepted: true,
    outcome: 'pending',
  })
  const chat = await open(server)
  void chat.send(TEXT)
  await seconds(0.5)
  expect(look(chat)).toEqual([`${MINE} [发送中…]`])
  await seconds(1)
  expect(look(chat)).toEqual([MINE, '记者：…'])
})

it('says that a message has arrived when its post is answered while the page looks for it', async () => {
  const server = createTestInterviewer()
  server.breaks.post = 'late'
  // The lookup never settles, which leaves the late answer to the post as the only source of news.
  server.api.fetchMessageRequest = () => new Promise(() => undefined)
  const chat = await open(server)
  void chat.send(TEXT)
  await seconds(61)
  expect(look(chat)).toEqual([`${MINE} [暂未获取最新回复状态→reload]`])
  await seconds(10)
  // This label needs both `isObserving` and `streamPostAccepted` in `openLabel`. It shows that the
  // late post was still taken into account after the row had already offered a reload.
  expect(look(chat)).toEqual([`${MINE} [已收到，等待回复]`])
})

it('asks nobody to look for an answer that has come while the app was closed', async () => {
  const server = createTestInterviewer()
  const phone = await openPhone(server, { principalKeyResolver: async () => owner })
  void phone.chat.send(TEXT)
  await seconds(1)
  phone.kill()
  await seconds(5)
  const { api } = server
  // The reply was finished while the app was closed, so the history is enough. Since this request
  // hangs for good, a chat that waited for it would not show the answer in time.
  api.fetchMessageRequest = () => new Promise(() => undefined)
  expect(look(await open(server))).toEqual([MINE, ANSWER])
})

it('shows a reply as it grows when the page comes back while its message is still on the way', async () => {
  const server = createTestInterviewer()
  const chat = await open(server)
  void chat.send(TEXT)
  // After 30 ms the message is still on its way, so the page is hidden and restored before any
  // reply stream has brought text.
  await seconds(0.03)
  chat.interruptStream('page-hide')
  chat.restore().catch(() => undefined)
  await seconds(1)
  // The ending `…` means that the reply is still growing; a finished reply has none.
  expect(look(chat)[1]).toMatch(/^记者：后来.*…$/)
})

it('sends a text whose writer leaves right after it, reads nothing on aloud, and shows its reply when they are back', async () => {
  const server = createTestInterviewer()
  const autoRead = createReader()
  const chat = await open(server, { autoRead })
  void chat.send(TEXT)
  // There is no wait after `send`, so the page is hidden before the text has left. Hiding stops
  // the reading aloud but must not cancel the sending: the server holds the text once 3 s later.
  chat.interruptStream('page-hide')
  expect(autoRead.interrupt).toHaveBeenLastCalledWith('page-hide')
  await seconds(3)
  expect(server.countOf(TEXT)).toBe(1)
  await answered(chat.restore())
  expect(look(chat)).toEqual([MINE, ANSWER])
})

it('shows a reply as it grows when its reader was away only while their text was leaving', async () => {
  const chat = await open(createTestInterviewer())
  void chat.send(TEXT)
  chat.interruptStream('page-hide')
  // Sending, hiding and restoring all happen without time passing. The reply must still be
  // followed live, which the trailing `…` and the thinking flag show.
  chat.restore().catch(() => undefined)
  await seconds(1)
  expect(look(chat)[1]).toMatch(/^记者：后来.*…$/)
  expect(chat.isAIThinking.value).toBe(true)
})

it('reads a chat that could not be read before when its writer is back before their text has arrived', async () => {
  const server = createTestInterviewer()
  const windowScope = createChatWindowScope()
  // The server is offline while the chat opens, so the first read of the history fails. It is back
  // before the text is sent.
  server.setOnline(false)
  const chat = await open(server, { windowScope })
  server.setOnline(true)
  void chat.send(TEXT)
  chat.interruptStream('page-hide')
  // The selection is captured after hiding and handed to `restore`, which must report `applied`
  // even though the text may not have arrived yet.
  const selection = windowScope.captureSelection(owner)
  expect(await answered(chat.restore({ selection }))).toBe('applied')
  await seconds(3)
  expect(look(chat)).toEqual([MINE, ANSWER])
})

it('tells the page when a reply has come while nobody was looking, and only once', async () => {
  const server = createTestInterviewer()
  const onRecoverySettled = vi.fn()
  const chat = await open(server, { onRecoverySettled })
  void chat.send(TEXT)
  await seconds(0.5)
  chat.interruptStream('page-hide')
  // Five seconds are enough for the whole reply, so it is complete before `restore` gets to see
  // it.
  await seconds(5)
  await answered(chat.restore())
  expect(onRecoverySettled).toHaveBeenCalledTimes(1)
})

it('keeps a text that points are missing for, and sends it when they are there', async () => {
  const server = createTestInterviewer()
  const shortfall = {
    field: 'points',
    message: '',
    requiredPoints: 9,
    availablePoints: 2,
    comparison: 'gte',
    mode: 'turn',
  }
  const { startStream } = server.api
  let hasPoints = false
  server.api.startStream = async (request) => {
    const details = { serverCode: 'creation_points_required', status: 422, fieldErrors: [shortfall] }
    // The refusal is thrown before the real `startStream` is called, so the first attempt leaves
    // nothing on the simulated server. That is why the count at the end is 1 although the text was
    // submitted twice.
    if (!hasPoints) throw new ApiClientError('validation_error', '积分不足', details)
    return startStream(request)
  }
  const chat = await open(server)
  expect(await answered(chat.send(TEXT))).toBe(false)
  // This label belongs to `insufficient_available` in the label table, so the server's own code
  // has been translated on the way. The turn counts as unsent and can be sent again.
  expect(look(chat)).toEqual([`${MINE} [积分不足，内容已保留→resend]`])
  const { requestId = '', requirement } = chat.pointsRequirement.value ?? {}
  expect(requirement).toMatchObject({ requiredPoints: 9, mode: 'turn' })

  chat.interruptStream('page-hide')
  hasPoints = true
  await answered(chat.restore())
  // The reference names owner, chat and request together, so it points to this one kept text.
  const reference = { kind: 'turn', ownerId: owner, chatId: CHAT_ID, requestId }
  void chat.resendPendingTurn(requestId, undefined, reference)
  await seconds(5)
  expect(look(chat)).toEqual([MINE, ANSWER])
  expect(server.countOf(TEXT)).toBe(1)
})

it('keeps the answer to a question that is over, and says why it can not be sent', async () => {
  const server = createTestInterviewer()
  const serverCode = 'creation_input_scope_changed'
  server.api.startStream = () => Promise.reject(new ApiClientError('conflict', '', { serverCode, status: 409 }))
  const chat = await open(server)
  expect(await answered(chat.send(TEXT))).toBe(false)
  // No arrow follows the label: the question has changed, so `unsentStatus` returns before it
  // would offer to resend. Asking for it by request id is refused as well.
  expect(look(chat)).toEqual([`${MINE} [当前问题已变化，原文已保留，请按当前问题重新输入]`])
  const requestId = chat.messages.value[0]?.status?.requestId ?? ''
  expect(await answered(chat.resendPendingTurn(requestId))).toBe(false)
})

it('keeps a text that waits for points as unsent once something newer has been said', async () => {
  const chat = await open(createTestInterviewer())
  const record = { kind: 'turn', ownerId: owner, chatId: CHAT_ID, requestId: 'r' } as const
  // The record belongs to a request `r` that has nothing to do with the text sent next. It is both
  // stored and marked as the place to return to, and sending must clear the two.
  setContinuationReturn(owner, savePointsContinuation(storage, record))
  void chat.send(TEXT)
  // Nothing is awaited after `send`, so both have to be cleared by the time the call returns.
  expect(findPointsContinuation(storage, owner)).toBeNull()
  expect(readContinuationReturn(owner)).toBe('')
})

it('asks for the same points once, however often the server says so', async () => {
  const server = createTestInterviewer()
  const missing = {
    field: 'points',
    message: '',
    requiredPoints: 9,
    availablePoints: 2,
    comparison: 'gte',
    mode: 'turn',
  }
  let starts = 0
  answerWith(server, ({ onDone }) => {
    // Every answer carries a new start id, `start-1` and then `start-2`, while the points asked
    // for stay the same. A comparison that included the id would take them for two different
    // requests.
    const billingRequired = { ...missing, mode: 'background', startIntentId: `start-${(starts += 1)}` }
    onDone({ reply: '好', lastSeq: 2, replySeq: 2, billingRequired })
  })
  const chat = await open(server)
  await answered(chat.send(TEXT))
  const asked = chat.pointsRequirement.value
  expect(asked?.requirement).toMatchObject({ requiredPoints: 9 })
  await answered(chat.send('还有'))
  // `toBe` compares identity: the requirement must be the very same object, not an equal one set
  // anew.
  expect(chat.pointsRequirement.value).toBe(asked)
})

it('shows an unsent text with the rows that the phone has kept, and lets it be sent once the server has answered', async () => {
  const server = createTestInterviewer()
  const createdAt = Date.now()
  const turn = { chatId: CHAT_ID, clientRequestId: 'r', text: TEXT, afterSeq: 1, createdAt, streamPostAttempted: false }
  // The record is written straight into the store, as if a former session had left it behind
  // unsent.
  savePendingTurn(owner, { ...turn, state: 'not_sent' })
  const { fetchMessages } = server.api
  server.api.fetchMessages = async (query) => {
    // The history takes 9 s, which leaves time to look at the seeded rows before the server has
    // answered.
    await new Promise((resolve) => setTimeout(resolve, 9000))
    return fetchMessages(query)
  }
  const chat = await open(server)
  chat.seed([{ id: 'seq-1', role: 'assistant', content: REPLY, timestamp: createdAt - 1000, seq: 1 }], owner, CHAT_ID)
  // The server hasn't answered yet, so the unsent row shows its label without the offer to resend.
  expect(look(chat)).toEqual([ANSWER, `${MINE} [未发送，内容已保留]`])
  await seconds(20)
  // After 20 s the history has been read. The offer is there, and the seeded answer is gone
  // because this server never held it.
  expect(look(chat)).toEqual([UNSENT])
})

it('shows a message once that the phone has kept, and that the interviewer was answering when the app was closed', async () => {
  const server = createTestInterviewer()
  // A reply time of one minute keeps the turn open throughout the test.
  server.replyTimeMs = 60_000
  const before = await openPhone(server, { principalKeyResolver: async () => owner })
  void before.chat.send(TEXT)
  await seconds(1)
  before.chat.interruptStream('page-hide')
  await answered(before.chat.restore())
  // Only the user's rows are put into the cache form, so the seed has the message but no reply.
  const kept = historyCacheMessages(before.chat.messages.value.filter(({ role }) => role === 'user'))
  expect(kept).toHaveLength(1)
  before.kill()
  // The history never arrives. What is shown has to come from the seeded row and the pending
  // record, which describe the same message and must end up as one row.
  server.api.fetchMessages = () => new Promise(() => undefined)
  const chat = await open(server)
  chat.seed(kept, owner, CHAT_ID)
  expect(look(chat)).toEqual([`${MINE} [已收到，等待回复]`])
})

it('never shows what an earlier version gave back to the composer, and forgets it after a week', async () => {
  const createdAt = Date.now()
  const turn = { chatId: CHAT_ID, clientRequestId: 'r', text: TEXT, afterSeq: 0, createdAt, streamPostAttempted: false }
  // `isReturned` marks a text that is back in the composer. `showStatus` removes the rows of such
  // a turn, yet the record itself is still in the list at first.
  savePendingTurn(owner, { ...turn, state: 'not_sent', isReturned: true })
  expect(look(await open(createTestInterviewer()))).toEqual([])
  expect(listPendingTurns(owner)).toHaveLength(1)
  // Eight days are one more than the week a record is kept, and it takes another opening of the
  // chat to clear it out.
  vi.setSystemTime(createdAt + 8 * 24 * 3_600_000)
  await open(createTestInterviewer())
  expect(listPendingTurns(owner)).toEqual([])
})

it('tells the page when the creation chat is out of service', async () => {
  const server = createTestInterviewer()
  server.api.startStream = () =>
    Promise.reject(new ApiClientError('unknown_error', '', { serverCode: 'creation_chat_unavailable', status: 503 }))
  const onUnavailable = vi.fn()
  const chat = await open(server, { onUnavailable })
  void chat.send(TEXT)
  // One second is enough for the refusal to reach the page, and it must be reported a single time.
  await seconds(1)
  expect(onUnavailable).toHaveBeenCalledTimes(1)
})

it('sends a prepared answer only when the page says so', async () => {
  const server = createTestInterviewer()
  const chat = await open(server)
  // The token is taken before the answer is prepared and passed on with the admission, so the
  // later `send` belongs to the same input.
  const token = chat.beginInputIntent()
  const admission = await answered(chat.preparePendingTurn(TEXT, { deliveryId: 'question' }))
  expect(admission).toMatchObject({ chatId: CHAT_ID, state: 'awaiting_rendered' })
  // Preparing gets an admission but delivers no text; the server counts it only after `send`.
  expect(server.countOf(TEXT)).toBe(0)
  void chat.send(TEXT, { foregroundToken: token, admission: admission ?? undefined })
  await seconds(4)
  expect(look(chat)).toEqual([MINE, ANSWER])
})

it('tells whose question a text has answered, with a lease for what follows from it', async () => {
  const server = createTestInterviewer()
  const onLoopAnswerIdentity = vi.fn<NonNullable<CreateChatConversationOptions['onLoopAnswerIdentity']>>()
  const chat = await open(server, { onLoopAnswerIdentity })
  const loopAnswer = { loopId: 'loop', questionId: 'question', clientRequestId: 'answer' }
  void chat.send(TEXT, { loopAnswer })
  // The identity is asked for while the message is still on its way, so this promise has to wait
  // for the server. It must settle with the same identity that the callback receives.
  const identity = chat.awaitSentMessageIdentity(chat.messages.value[0]?.id ?? 'u')
  await seconds(4)
  const [told] = onLoopAnswerIdentity.mock.calls[0] ?? []
  expect(told).toMatchObject({ intent: { ...loopAnswer, answerText: TEXT }, sessionId: CHAT_ID })
  expect(told?.identity.userMessageEventId).toBe(server.items[0]?.userMessageEventId)
  expect(told?.writeLease?.isCurrent()).toBe(true)
  // A new input intent ends the lease. Work that follows from the old answer can tell by
  // `isCurrent` that the user has gone on.
  chat.beginInputIntent()
  expect(told?.writeLease?.isCurrent()).toBe(false)
  expect(await identity).toEqual(told?.identity)
})

/**
 * An intent as the server lists it, for an attempt that this phone didn't make. Tests change the
 * message id to tie it to a text of their own.
 */
const intentOf = (changes: Partial<InputIntent>): InputIntent => ({
  chatId: CHAT_ID,
  medium: 'text',
  logicalMessageId: 'message',
  attemptId: 'other-0',
  draftText: TEXT,
  ...changes,
})

it('finds a message that another phone is just sending, and its reply', async () => {
  const server = createTestInterviewer()
  server.api.fetchInputIntents = async () => ({ items: [intentOf({ executionState: 'pending' })], hasMore: false })
  const chat = await open(server)
  // The message is written on the server after the chat was opened, so it can't come from the
  // first read. The pending intent is the sign that there is something to wait for.
  server.write(TEXT)
  await seconds(20)
  expect(look(chat)).toEqual([MINE, ANSWER])
})

it('gives way to another attempt of the same message', async () => {
  const server = createTestInterviewer()
  const intents: InputIntent[] = []
  server.api.fetchInputIntents = async () => ({ items: intents, hasMore: false })
  const chat = await open(server)
  // The reservation gets lost, so the first attempt stays on this phone with a status that holds
  // its request id.
  server.breaks.reserve = 'lost'
  await answered(chat.send(TEXT))
  const { requestId = '' } = chat.messages.value[0]?.status ?? {}
  server.breaks.reserve = undefined
  server.write(TEXT)
  // The intent has this text's request id as its logical message id but another attempt id: the
  // same message is already being sent elsewhere.
  intents.push(intentOf({ logicalMessageId: requestId, executionState: 'pending' }))
  // The resend gives way and returns false. The text then shows up through the history, and the
  // count of 1 proves that it wasn't sent a second time.
  expect(await answered(chat.resendPendingTurn(requestId))).toBe(false)
  expect(chat.isBackendTurnPending.value).toBe(false)
  await seconds(20)
  expect(look(chat)).toEqual([MINE, ANSWER])
  expect(server.countOf(TEXT)).toBe(1)
})

it('shows a message once that another phone has sent after this one could only announce it', async () => {
  const server = createTestInterviewer()
  const intents: InputIntent[] = []
  server.api.fetchInputIntents = async () => ({ items: intents, hasMore: false })
  const chat = await open(server)
  server.breaks.post = 'lost'
  void chat.send(TEXT)
  await seconds(10)
  // This is the `isOnlyReserved` case of `openStatus`: the server knows of the announcement but
  // not of a sent message, so sending again is offered.
  expect(look(chat)).toEqual([`${MINE} [未查到发送记录，内容已保留，可重新发送→resend]`])
  server.write(TEXT)
  // The other phone's attempt is finished and carries the same logical message id. The local row
  // that offers a resend has to merge with the message from the history, or the text would show
  // twice.
  intents.push(intentOf({ logicalMessageId: chat.messages.value[0]?.status?.requestId, executionState: 'terminal' }))
  await seconds(3)
  await answered(chat.restore())
  await seconds(10)
  expect(look(chat)).toEqual([MINE, ANSWER])
})

it('shows a message once that another window has sent while this one was away', async () => {
  const server = createTestInterviewer()
  const chat = await open(server)
  server.breaks.post = 'lost'
  void chat.send(TEXT)
  await seconds(0.1)
  chat.interruptStream('page-hide')
  server.breaks.post = undefined
  // Both chats have the same owner and share `localStorage`, so the second window finds the text
  // that the first one left unfinished.
  const other = await open(server)
  await seconds(10)
  // The second window sends the text successfully while the first is hidden. The first still holds
  // its own entry for it and must drop that on `restore`.
  expect(await answered(other.resendPendingTurn(other.messages.value[0]?.status?.requestId ?? ''))).toBe(true)
  await seconds(10)
  await answered(chat.restore())
  expect(look(chat)).toEqual([MINE, ANSWER])
})

it('looks for a reply as soon as the network is back', async () => {
  const server = createTestInterviewer()
  const chat = await open(server)
  void chat.send(TEXT)
  await seconds(1)
  server.setOnline(false)
  await seconds(60)
  server.setOnline(true)
  // Putting the simulated server online tells the page nothing; this event does. Only 0.1 s is
  // allowed afterwards, so a chat that waited for its next regular check would fail.
  window.dispatchEvent(new Event('online'))
  await seconds(0.1)
  expect(look(chat)).toEqual([MINE, ANSWER])
})

it('forgets what was written in a chat that is gone', async () => {
  const server = createTestInterviewer()
  server.addChat({ chatId: 'gone' })
  const phone = await openPhone(server, { principalKeyResolver: async () => owner })
  await answered(phone.chat.resumeChat('gone'))
  void phone.chat.send(TEXT)
  await seconds(0.5)
  // Going back to the first chat makes it the one that is opened after the restart. The pending
  // text then belongs to a chat that isn't on screen and no longer exists.
  await answered(phone.chat.resumeChat(CHAT_ID))
  phone.kill()
  server.chats.delete('gone')
  await open(server)
  await seconds(1)
  expect(listPendingTurns(owner)).toEqual([])
})

it.each<[string, Parameters<ChatStreamHandlers['onError']>[0]]>([
  ['the connection breaks', { error: 'stream_transport_error' }],
  ['the server gives it up', { error: 'creation_chat_turn_failed', terminal: true }],
])('offers to send again what the server has taken and never begun when %s', async (_case, error) => {
  const server = createTestInterviewer()
  answerWith(server, ({ onError }) => onError(error))
  const chat = await open(server)
  void chat.send(TEXT)
  // At 0.1 s the server has the message, while the stream error is due 500 ms after the stream
  // opens. The outcome below is therefore in place before the chat has a reason to ask for it.
  await seconds(0.1)
  const requestId = server.items[0]?.clientRequestId ?? ''
  // The request was accepted and is over, but its execution never started. With a retry allowed,
  // the turn goes back to unsent and may be sent again, whichever way the stream ended.
  const failed = { found: true, accepted: true, outcome: 'failed', turnComplete: true, executionStarted: false }
  server.requests.set(requestId, { ...failed, retryAllowed: true })
  await seconds(1)
  expect(look(chat)).toEqual([`${MINE} [未发送，内容已保留→resend]`])
})

it('reads the last part of a reply aloud, unless the user has gone on', async () => {
  const server = createTestInterviewer()
  const result: TurnResult = { reply: '好', replySeq: 7, lastSeq: 7, userMessageEventId: 'e', messageSeq: 6 }
  answerWith(server, ({ onDone }) => onDone(result))
  const autoRead = createReader()
  const { expectRef } = autoRead
  const chat = await open(server, { autoRead })
  await answered(chat.send(TEXT))
  // The 7 is the `replySeq` of the result, not the `messageSeq` 6 of the user's text, and the 3 is
  // the generation captured by the reader.
  expect(expectRef).toHaveBeenCalledWith({ kind: 'message', seq: 7 }, 3)
  void chat.send('一')
  await seconds(0.2)
  // The second reply is due about 0.5 s after its stream opens. The user goes on at 0.2 s, so the
  // call count stays at 1 although the reply still arrives.
  chat.beginInputIntent()
  await seconds(1)
  expect(expectRef).toHaveBeenCalledTimes(1)
})

it('looks after three unfinished turns at a time, and at once after the one that somebody taps', async () => {
  const server = createTestInterviewer()
  // Each reply takes a minute and the five texts are sent a second apart, so all of them are
  // unfinished when the phone is killed.
  server.replyTimeMs = 60_000
  const phone = await openPhone(server, { principalKeyResolver: async () => owner })
  for (let count = 0; count < 5; count++) {
    void phone.chat.send(`第${count}句`)
    await seconds(1)
  }
  phone.kill()
  // Holds the paths of the streams open right now: a path is added on opening and deleted on
  // closing, so its size is the number of turns being followed.
  const openStreams = new Set<string>()
  const { openStream } = server.api
  server.api.openStream = (request, handlers) => {
    openStreams.add(request.streamPath)
    const stream = openStream(request, handlers)
    const close = (): void => {
      openStreams.delete(request.streamPath)
      stream.close()
    }
    return { ...stream, close }
  }
  const chat = await open(server)
  expect(openStreams.size).toBe(3)
  // Stream paths contain the request id, so a message whose id is in none of them is one that
  // still waits for its turn.
  const waiting = server.items.find(({ clientRequestId = '?' }) => ![...openStreams].join().includes(clientRequestId))
  chat.retryPendingTurn(waiting?.clientRequestId)
  await seconds(0.1)
  // The size is still 3 while the tapped message is now among them, so one of the other streams
  // must have given up its place.
  expect(openStreams.size).toBe(3)
  expect([...openStreams].join()).toContain(waiting?.clientRequestId)
})

it.each(['resumeChat', 'createIndependentChat'] as const)(
  'sends also when the phone is full and can not keep which chat was opened (%s)',
  async (way) => {
    const server = createTestInterviewer()
    const chat = await open(server)
    // The original method is taken before the spy is set, so the mock can pass other keys on
    // without calling itself.
    const { set } = storage
    const refusing = vi.spyOn(storage, 'set').mockImplementation((key, value) => {
      // Only the keys for the window's chat and the creation intent are refused. Pending turns are
      // still written, so the test is about losing the choice of chat, not the text.
      if (/createChat\.(window|creationIntent)/.test(key)) throw new DOMException('full', 'QuotaExceededError')
      set(key, value)
    })
    server.addChat({ chatId: 'other', conversationId: 'conversation-2' })
    await answered(way === 'resumeChat' ? chat.resumeChat('other') : chat.createIndependentChat())
    void chat.send(TEXT)
    await seconds(5)
    refusing.mockRestore()
    expect(look(chat)).toEqual([MINE, ANSWER])
    // The chat in memory has to be right although it could not be stored, otherwise the text would
    // have gone to the chat opened first.
    expect(chat.currentChatId.value).toBe(way === 'resumeChat' ? 'other' : 'chat-3')
  },
)

it('asks again about the open chat, also when the newest text without an answer is in another one', async () => {
  const server = createTestInterviewer()
  server.addChat({ chatId: 'other', conversationId: 'conversation-2' })
  // With a reply time of one hour, neither text is answered during the test and both turns stay
  // open.
  server.replyTimeMs = 3_600_000
  const chat = await open(server)
  void chat.send(TEXT)
  await seconds(1)
  await answered(chat.resumeChat('other'))
  void chat.send('另一句')
  await seconds(1)
  await answered(chat.resumeChat(CHAT_ID))
  await seconds(1)
  // Called without a request id, so the chat has to choose the turn itself. The newest one is in
  // the other chat; the one on screen must be taken.
  chat.retryPendingTurn()
  // Checked right after the call with no time passing: the label for `isChecking` has to be there
  // at once, before any answer from the server.
  expect(look(chat)[0]).toMatch('正在更新回复状态…')
})
