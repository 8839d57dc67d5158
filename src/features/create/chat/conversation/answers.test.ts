import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { refuseCall } from '@/api/api-client-error'
import { pause } from '@/lib/pause'
import type { InputIntent } from '../api/chat-records'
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
  const { chat } = await openPhone(server, { principalKeyResolver: async () => owner })
  return chat
}

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-05-01T08:00:00Z') })
  owner = `answerer-${Number(owner.slice(9)) + 1}`
})

afterEach(() => {
  closeAll()
  localStorage.clear()
  vi.useRealTimers()
})

const requestIdIn = ({ messages }: CreateChatConversation): string =>
  messages.value.find(({ status }) => status)?.status?.requestId ?? ''

/** Answers a question while the network is away. */
async function answerInVain(server: TestInterviewer, chat: CreateChatConversation): Promise<void> {
  server.breaks.reserve = 'lost'
  await answered(chat.send(TEXT, QUESTION))
  server.breaks.reserve = undefined
  expect(look(chat)).toEqual([UNSENT])
}

it('sends an answer again whose writer leaves while the server is asked whether its question was seen', async () => {
  const server = createTestInterviewer()
  const chat = await open(server)
  await answerInVain(server, chat)
  void chat.resendPendingTurn(requestIdIn(chat), () => pause(500).then(() => true))
  await seconds(0.1)
  expect(look(chat)).toEqual([`${MINE} [发送中…]`])
  chat.interruptStream('page-hide')
  await seconds(5)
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
  expect(reserve).not.toHaveBeenCalled()
  expect(await answered(chat.resendPendingTurn(requestIdIn(chat), async () => true))).toBe(true)
})

it('offers no more to send an answer again whose question is over, though the server has never begun an earlier try', async () => {
  const server = createTestInterviewer()
  const intents: InputIntent[] = []
  server.api.fetchInputIntents = async () => ({ items: intents, hasMore: false })
  const chat = await open(server)
  server.api.openStream = (_request, { onError }) => {
    const timer = setTimeout(() => onError({ error: 'stream_transport_error' }), 500)
    return { close: () => clearTimeout(timer), suspendReconnect: () => undefined }
  }
  void chat.send(TEXT, QUESTION)
  await seconds(0.1)
  const { clientRequestId: attemptId = '' } = server.items[0] ?? {}
  const unbegun = { found: true, accepted: true, outcome: 'failed', turnComplete: true, executionStarted: false }
  server.requests.set(attemptId, { ...unbegun, retryAllowed: true })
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
  expect(ownRow()).toBe(UNSENT)

  const over = refuseCall('conflict', '', { serverCode: 'creation_input_scope_changed', status: 409 })
  server.api.startStream = () => Promise.reject(over)
  await answered(chat.resendPendingTurn(requestIdIn(chat), async () => true))
  const isOver = `${MINE} [当前问题已变化，原文已保留，请按当前问题重新输入]`
  expect(ownRow()).toBe(isOver)
  await answered(chat.restore())
  await seconds(5)
  expect(ownRow()).toBe(isOver)
})
