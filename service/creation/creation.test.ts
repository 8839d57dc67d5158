// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { beforeEach, expect, it } from 'vitest'
import {
  decodeChat,
  decodeInputIntentPage,
  decodeChatMessagePage,
  decodeMessageRequest,
  decodeStartedTurn,
} from '@/features/create/chat/api/chat-records'
import { answer } from '../index'
import { reply, startInterview } from './interviewer/interview'

const ROOT = '/api/v1/creation'
/**
 * A new world for each test keeps chats and reserved inputs of one test out of the next.
 */
let world: string
let token: string

async function send(path: string, body?: object, method = body ? 'POST' : 'GET'): Promise<Response> {
  const headers = { 'x-service-world': world, Authorization: `Bearer ${token}` }
  // Without a body this is undefined, and spreading it adds nothing. With one, its headers replace
  // the plain ones and therefore have to repeat them.
  const content = body && { body: JSON.stringify(body), headers: { ...headers, 'Content-Type': 'application/json' } }
  const request = new Request(`http://localhost${path}`, { method, headers, ...content })
  return answer(request, { isLocal: true })
}

/**
 * Gives the data or, for a refusal, just the error's code, so that a test can compare it with a
 * string.
 */
async function ask(path: string, body?: object): Promise<unknown> {
  const reply = (await (await send(path, body)).json()) as { data?: unknown; error?: { code: string } }
  return reply.data ?? reply.error?.code
}

beforeEach(async () => {
  world = randomUUID()
  // Cleared so that the sign-in doesn't carry the token of the test before, which belongs to
  // another world.
  token = ''
  const { refreshToken } = (await ask('/dev/sign-in?as=linwan')) as { refreshToken: string }
  const session = await ask('/api/v1/auth/refresh', { refreshToken, clientChannel: 'native' })
  token = (session as { accessToken: string }).accessToken
  await ask('/dev/interviewer', { pace: 0 })
})

const messages = async (chatId: string, query = '') =>
  decodeChatMessagePage(await ask(`${ROOT}/chats/${chatId}/messages?${query}`))

it('takes a message once, however often it is sent, and replies in a stream that can be read again', async () => {
  const { chatId } = decodeChat(await ask(`${ROOT}/chats`, { operation: 'new', conversationId: 'talk' }))
  const turn = { text: '我想讲讲我外婆。', clientRequestId: 'r1' }
  const started = decodeStartedTurn(await ask(`${ROOT}/chats/${chatId}/messages`, turn))
  // The same clientRequestId means the same turn: the second sending has to describe the first one
  // and add no message, which the page of two items below confirms.
  expect(decodeStartedTurn(await ask(`${ROOT}/chats/${chatId}/messages`, turn))).toEqual(started)
  // `text()` resolves only when the stream has closed, so the reply is complete from here on.
  const stream = await (await send(started.streamPath)).text()
  // With the g flag `match` returns whole matches and no groups, hence the full 'event: ' text in
  // the comparison.
  expect(stream.match(/event: creation\.(\w+)/g)?.at(-1)).toBe('event: creation.done')
  // Whoever reads after the end gets the closing event at once, without the pieces that came
  // before it.
  expect(await (await send(started.streamPath)).text()).toMatch(/^event: creation\.done/)

  const page = await messages(chatId, 'direction=backward')
  expect(page.items.map(({ role }) => role)).toEqual(['user', 'assistant'])
  const request = decodeMessageRequest(await ask(`${ROOT}/chats/${chatId}/message-requests/r1`))
  // The user's message has seq 1 and the reply seq 2; the receipt must hold the same text as the
  // page.
  expect(request).toMatchObject({ outcome: 'succeeded', receipt: { replySeq: 2, reply: page.items[1]?.text } })
})

it('has a long chat that goes on an older one, page by page', async () => {
  const chat = decodeChat(await ask(`${ROOT}/chats`, { operation: 'resume', chatId: 'chat-grandma-2' }))
  expect(chat).toMatchObject({ lastSeq: 130, historyPrefix: { chatId: 'chat-grandma-1', throughSeq: 30 } })
  const newest = await messages(chat.chatId, 'direction=backward&limit=50')
  const older = await messages(chat.chatId, `direction=backward&limit=50&beforeSeq=${newest.nextBeforeSeq}`)
  // Of 130 messages the newest 50 are 81 to 130 and the next 50 are 31 to 80. There is still
  // something older, because messages up to 30 come from the chat that this one continues.
  expect([newest.items[0]?.seq, older.items[0]?.seq, older.hasOlder]).toEqual([81, 31, true])
  expect(await ask(`${ROOT}/chats/chat-night-shift`)).toBe('creation_chat_not_found')
})

it('knows a reserved input until it is cancelled', async () => {
  const path = `${ROOT}/chats/chat-grandma-1`
  await ask(`${path}/input-intents`, { attemptId: 'a1', logicalMessageId: 'l1', medium: 'text', draftText: '雨' })
  // The request is looked up by the attempt's id, although no message has been sent for it yet.
  expect(decodeMessageRequest(await ask(`${path}/message-requests/a1`))).toMatchObject({ inputState: 'reserved' })
  const reserved = decodeInputIntentPage(await ask(`${path}/input-intents`))
  expect(reserved.items).toMatchObject([{ state: 'reserved', executionState: 'reserved' }])
  await ask(`${path}/input-intents/a1/cancel-reserved`, {})
  // Sent under the id of the cancelled attempt, the message is refused. The attempt itself stays
  // in the list with its draft, so the text isn't lost.
  expect(await ask(`${path}/messages`, { text: '雨', clientRequestId: 'a1' })).toBe('creation_input_superseded')
  const { items } = decodeInputIntentPage(await ask(`${path}/input-intents`))
  expect(items).toMatchObject([{ attemptId: 'a1', state: 'superseded', draftText: '雨' }])
})

// Talks to the interviewer directly, without requests. The interview remembers what was said, so
// the answers have to be given in this order.
it('asks one question at a time, never twice the same, and gives whoever hesitates an easier one', () => {
  const interview = startInterview('chat')
  const told = [
    '我想讲讲我外婆。',
    '小时候在灯笼巷，她撑一把红伞来接我。',
    '不知道',
    '她全湿了，我一点没湿。',
    '她说伞偏心。',
  ]
  const replies = told.map((text) => reply(interview, text))
  // Counts the full-width question mark; a reply without one fails as well, since `match` then
  // gives null.
  for (const text of replies) expect(text.match(/？/g)).toHaveLength(1)
  expect(new Set(replies).size).toBe(told.length)
  // The third answer was 'don't know', so its reply has to offer a choice, recognised by the word
  // for 'or'.
  expect(replies[2]).toMatch(/还是/)
  // The grandmother is named only in the first message, so the fifth reply shows that the
  // interview kept her.
  expect(replies[4]).toContain('- **人**：外婆')
})
