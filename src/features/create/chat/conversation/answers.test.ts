/*
 * Tests what becomes of answers to the interviewer's questions, and how a chat finds the question
 * that is open. Each test opens a chat on a simulated phone against a test server, breaks a call,
 * moves fake time forward and compares the visible rows. The first half is about answers that were
 * not sent and may be sent again; the second about repeated calls for the open question while
 * those calls are failing. Calls that need time to pass are started with `void` and driven by
 * `seconds`, since awaiting them directly would stall under fake timers.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { watch } from 'vue'
import { refuseCall } from '@/api/api-client-error'
import { encodeUtf8 } from '@/lib/encoding'
import { pause } from '@/lib/pause'
import { sha256Hex } from '@/lib/sha256'
import type { InputIntent } from '../api/chat-records'
import type { CreationDeliveryState } from '../creation-delivery-decode'
import { creationReplyDeliveryOf } from '../messages/delivery-binding'
import type { CreateChatConversation } from './conversation-types'
import { CHAT_ID, createTestInterviewer, REPLY, type TestInterviewer } from './test-interviewer'
import { createTestPhones, look } from './test-phone'

const TEXT = '对'
const MINE = `我：${TEXT}`
const UNSENT = `${MINE} [未发送，内容已保留→resend]`
const ANSWER = `记者：${REPLY}`
const QUESTION = { creationDeliveryRef: { deliveryId: 'question' } }

let owner = 'answerer-0'
const { answered, closeAll, open: openPhone, seconds } = createTestPhones(vi)

async function open(server: TestInterviewer): Promise<CreateChatConversation> {
  // The resolver reads `owner` when it is called, so a phone opened in a test gets the owner set
  // just before that test.
  const { chat } = await openPhone(server, { principalKeyResolver: async () => owner })
  return chat
}

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-05-01T08:00:00Z') })
  // `slice(9)` cuts off `answerer-`, leaving the number: `answerer-0` becomes `answerer-1` for the
  // first test. No two tests share an owner.
  owner = `answerer-${Number(owner.slice(9)) + 1}`
})

afterEach(() => {
  // Phones are closed while the fake clock is still in place, before storage is emptied and real
  // timers return.
  closeAll()
  localStorage.clear()
  vi.useRealTimers()
})

/**
 * The id of the first row that has a status, or an empty string if no row has one.
 */
const requestIdIn = ({ messages }: CreateChatConversation): string =>
  messages.value.find(({ status }) => status)?.status?.requestId ?? ''

/** Answers a question while the network is away. */
async function answerInVain(server: TestInterviewer, chat: CreateChatConversation): Promise<void> {
  server.breaks.reserve = 'lost'
  await answered(chat.send(TEXT, QUESTION))
  // The network is mended before the test goes on, so whatever happens to the next try is not due
  // to this break.
  server.breaks.reserve = undefined
  expect(look(chat)).toEqual([UNSENT])
}

it('sends an answer again whose writer leaves while the server is asked whether its question was seen', async () => {
  const server = createTestInterviewer()
  const chat = await open(server)
  await answerInVain(server, chat)
  // The check of the question takes 500 ms. At 0.1 s it is still running, so the page is hidden
  // right in the middle of it.
  void chat.resendPendingTurn(requestIdIn(chat), () => pause(500).then(() => true))
  await seconds(0.1)
  expect(look(chat)).toEqual([`${MINE} [发送中…]`])
  chat.interruptStream('page-hide')
  await seconds(5)
  // Leaving doesn't withdraw the resend: the server has the answer exactly once, and restoring the
  // chat must not add a second row.
  expect(server.countOf(TEXT)).toBe(1)
  await answered(chat.restore())
  expect(look(chat)).toEqual([MINE, ANSWER])
})

it.each<[string, () => Promise<boolean>]>([
  ['nobody has seen its question', async () => false],
  ['nobody can say whether its question was seen', () => Promise.reject(refuseCall('network_error', ''))],
])('announces no answer and keeps it when %s', async (_case, confirmRendered) => {
  const server = createTestInterviewer()
  const chat = await open(server)
  await answerInVain(server, chat)
  const reserve = vi.spyOn(server.api, 'reserveInputIntent')
  expect(await answered(chat.resendPendingTurn(requestIdIn(chat), confirmRendered))).toBe(false)
  expect(look(chat)).toEqual([UNSENT])
  // The question is checked before anything is reserved, so a "no" and a failed check both leave
  // the server untouched.
  expect(reserve).not.toHaveBeenCalled()
  // The refusal isn't final: the same request id can be sent once the question is confirmed as
  // seen.
  expect(await answered(chat.resendPendingTurn(requestIdIn(chat), async () => true))).toBe(true)
})

it('offers no more to send an answer again whose question is over, though the server has never begun an earlier try', async () => {
  const server = createTestInterviewer()
  const intents: InputIntent[] = []
  // The array is handed out by reference, so the intent pushed further down shows up in later
  // calls.
  server.api.fetchInputIntents = async () => ({ items: intents, hasMore: false })
  const chat = await open(server)
  // The stream breaks after half a second without having delivered anything, which forces the chat
  // to ask the server what became of the message.
  server.api.openStream = (_request, { onError }) => {
    const timer = setTimeout(() => onError({ error: 'stream_transport_error' }), 500)
    return { close: () => clearTimeout(timer), suspendReconnect: () => undefined }
  }
  void chat.send(TEXT, QUESTION)
  await seconds(0.1)
  // The id the chat gave its message is only known once the post has reached the server, hence the
  // 0.1 s before this.
  const { clientRequestId: attemptId = '' } = server.items[0] ?? {}
  // The server took the message, but its turn ended in failure before any work began. That is the
  // case in which a resend is allowed.
  const unbegun = { found: true, accepted: true, outcome: 'failed', turnComplete: true, executionStarted: false }
  server.requests.set(attemptId, { ...unbegun, retryAllowed: true })
  // With the posted items gone, only the request record and the intent still tell of this try.
  server.items.length = 0
  intents.push({
    chatId: CHAT_ID,
    medium: 'text',
    logicalMessageId: attemptId,
    attemptId,
    draftText: TEXT,
    state: 'accepted',
    executionState: 'terminal',
  })
  await seconds(5)
  // The stand-in server answers all the same.
  const ownRow = (): string | undefined => look(chat)[0]
  // First the row must offer a resend; otherwise its absence later would prove nothing.
  expect(ownRow()).toBe(UNSENT)

  // From here each post is refused because the question has changed. The row must then keep the
  // text but drop the resend action.
  const over = refuseCall('conflict', '', { serverCode: 'creation_input_scope_changed', status: 409 })
  server.api.startStream = () => Promise.reject(over)
  await answered(chat.resendPendingTurn(requestIdIn(chat), async () => true))
  const isOver = `${MINE} [当前问题已变化，原文已保留，请按当前问题重新输入]`
  expect(ownRow()).toBe(isOver)
  await answered(chat.restore())
  await seconds(5)
  // Neither restoring nor waiting may bring the resend back, even though the server's record still
  // says that a retry is allowed.
  expect(ownRow()).toBe(isOver)
})

/**
 * The question is tied to message 2 by its number and the hash of its text, which is that of
 * REPLY.
 */
const asked: CreationDeliveryState = {
  status: 'found',
  currentDeliveryId: 'question',
  items: [
    {
      delivery: { deliveryId: 'question', questionText: REPLY } as never,
      sourceStatus: 'current',
      questionActive: true,
      replyBinding: { kind: 'message', seq: 2, textHash: sha256Hex(encodeUtf8(REPLY)) },
    },
  ],
}

/** A chat in which a question was put. The calls for its questions get lost until `isReachable`. */
async function openAsked() {
  const server = createTestInterviewer()
  server.write('你好')
  await seconds(3)
  // An object rather than two variables, so that a test can switch the line on and read the count
  // after this function has returned.
  const line = { isReachable: false, calls: 0 }
  server.api.fetchCreationDeliveries = async () => {
    line.calls += 1
    if (!line.isReachable) throw refuseCall('network_error', '')
    return asked
  }
  const chat = await open(server)
  // Rows without a question give an empty list and vanish; undefined means that no row holds one.
  const questionId = (): string | undefined =>
    chat.messages.value.flatMap((row) => creationReplyDeliveryOf(row) ?? [])[0]?.deliveryId
  return { server, chat, line, questionId }
}

it('finds the open question after the call for it was lost, asking at growing distances', async () => {
  const { chat, line, questionId } = await openAsked()
  await seconds(5.5)
  // Three lost calls in 5.5 s, and the fourth falls within the next second.
  expect([line.calls, questionId()]).toEqual([3, undefined])
  line.isReachable = true
  /** Whether the rows held the question when the page heard that it was known. */
  const heard: unknown[] = []
  const status = () => chat.creationDeliveryRestore.value?.status
  // With `flush: 'sync'` the callback runs at the very moment the status changes. A later flush
  // would see the finished rows and miss a status announced too early.
  const stopHearing = watch(status, (now) => heard.push([now, questionId()]), { flush: 'sync' })
  await seconds(1)
  stopHearing()
  expect([line.calls, heard]).toEqual([4, [['found', 'question']]])
  await seconds(600)
  // Once the question is found the asking stops: ten minutes add no call.
  expect(line.calls).toBe(4)
})

/** The ends of messages know of no question. */
function hideQuestions({ api }: TestInterviewer): void {
  // The original is taken out before it is replaced, so the wrapper calls it and not itself.
  const { openStream } = api
  api.openStream = (request, handlers) =>
    openStream(request, {
      ...handlers,
      onDone: (result) => handlers.onDone({ ...result, creationDeliveryState: { status: 'absent' } }),
    })
}

it('goes on asking for the open question when a message ends late that knows none', async () => {
  const { server, chat, line } = await openAsked()
  hideQuestions(server)
  // The reply takes 10 s and the first phone is closed after 1 s, so the second phone opens while
  // the message is still running and sees its end.
  server.replyTimeMs = 10_000
  void chat.send('我在听')
  await seconds(1)
  chat.dispose()
  const next = await open(server)
  expect(next.creationDeliveryRestore.value?.status).toBe('unknown')
  await seconds(20)
  // The first two rows are the greeting and its reply from `openAsked`.
  expect(look(next).slice(2)).toEqual(['我：我在听', ANSWER])
  line.isReachable = true
  // The distances between calls have grown by now, so the next one may be a good while off.
  await seconds(60)
  expect(next.creationDeliveryRestore.value?.deliveryIds).toEqual(['question'])
})

it('goes on asking for the open question when the end of the newest message had to be looked for', async () => {
  const { server, chat, line } = await openAsked()
  hideQuestions(server)
  // The stream breaks off, so the chat has to learn the end of the message by asking instead of
  // from the stream.
  server.breaks.stream = 'cut'
  void chat.send('我在听')
  await seconds(20)
  expect(look(chat).slice(2)).toEqual(['我：我在听', ANSWER])
  line.isReachable = true
  await seconds(60)
  expect(chat.creationDeliveryRestore.value?.deliveryIds).toEqual(['question'])
})

it.each<[string, (chat: CreateChatConversation) => unknown]>([
  ['the page is left', (chat) => chat.interruptStream('page-hide')],
  ['its person leaves', (chat) => chat.leaveOwner()],
  ['the page is closed', (chat) => chat.dispose()],
])('asks no more for the questions of a chat when %s', async (_case, leave) => {
  const { chat, line } = await openAsked()
  leave(chat)
  await seconds(600)
  // The one call is the one made on opening; no planned repeat may outlive the leaving.
  expect(line.calls).toBe(1)
})

it('asks once at a time for the questions of a chat, however often it was read', async () => {
  const { chat, line } = await openAsked()
  for (let count = 0; count < 4; count += 1) void chat.refreshLatest()
  await seconds(0.5)
  // Calls set off directly by the refreshes are not counted. What matters is the rhythm
  // afterwards: four repeating chains side by side would show more than one call in the next
  // second.
  line.calls = 0
  await seconds(1)
  expect(line.calls).toBe(1)
})
