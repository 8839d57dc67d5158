/*
 * Checks the real creation chat calls from both ends: which request leaves for given arguments,
 * and what the caller gets for a given reply. A stubbed fetch records each request in sent and
 * answers from answers, which a test fills by path before it calls the api. Both are emptied
 * before each test, after a person has been signed in. One table covers the shape of requests; the
 * tests after it cover prices, proof of stored messages, unreadable replies, refusals, notices and
 * receipts.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ApiClientError } from '@/api/api-client-error'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import type { CreationChatApi } from './creation-chat-api'
import { createCreationChatApi } from './create-creation-chat-api'

type Api = Required<CreationChatApi>
interface Call {
  line: string
  body?: unknown
  headers: Headers
}

const api = createCreationChatApi()
const QUOTE = '/api/v1/points/model-quote'
const C = '/api/v1/creation'

let app: AccountApp
let sent: Call[]
/** What the server answers with, by path; everything else gets an empty record. */
let answers: Record<string, { status?: number; data?: unknown; error?: object }>

beforeEach(() => {
  app = openAccountApp()
  signInAs('ana')
  sent = []
  answers = {}
  vi.stubGlobal('fetch', async (address: string, { method = 'GET', body, headers }: RequestInit) => {
    const { pathname, search } = new URL(address)
    const text = typeof body === 'string' ? body : undefined
    sent.push({ line: `${method} ${pathname}${search}`, body: text && JSON.parse(text), headers: new Headers(headers) })
    // Looked up by pathname alone, so one entry serves a path whatever its query or method. A path
    // without an entry gets status 200 and empty data.
    const { status = 200, data = {}, error } = answers[pathname] ?? {}
    return new Response(JSON.stringify(error ? { error } : { data }), { status })
  })
})
afterEach(() => app.close())

/**
 * The slash shows that ids are encoded: it has to appear as c%2F1 in a path but stays c/1 in a
 * body.
 */
const chat = { chatId: 'c/1', conversationId: null, lastSeq: 4 }
const page = { items: [] }
const snapshot = { billingPolicyVersion: null, maximumPoints: 0, idempotencyKey: 'k1' }
const turn = { chatId: 'c/1', text: '外婆', clientRequestId: 'r1' }

// Each row gives the expected request, its body, the data to answer with and the call. Some rows
// show what gets dropped: resuming a chat sends no conversationId, and asking for the message e1
// sends no direction and a limit of 200 instead of 50.
it.each<[line: string, body: unknown, data: unknown, ask: (api: Api) => Promise<unknown>]>([
  [`GET ${C}/chats?limit=20&cursor=n%261`, undefined, {}, (a) => a.listChats({ limit: 20, cursor: 'n&1' })],
  [`PATCH ${C}/chats/c%2F1`, { title: '雪' }, {}, (a) => a.renameChat({ chatId: 'c/1', title: '雪' })],
  [
    `POST ${C}/chats`,
    { operation: 'resume', chatId: 'c/1' },
    chat,
    (a) => a.ensureChat({ operation: 'resume', chatId: 'c/1', conversationId: 'x' }),
  ],
  [`POST ${C}/chats`, { conversationId: null }, chat, (a) => a.ensureChat({})],
  [`GET ${C}/chats/c%2F1`, undefined, chat, (a) => a.fetchChat('c/1')],
  [`GET ${C}/chats/c/messages?afterSeq=0&limit=50`, undefined, page, (a) => a.fetchMessages({ chatId: 'c' })],
  [
    `GET ${C}/chats/c/messages?direction=backward&beforeSeq=9&limit=50`,
    undefined,
    page,
    (a) => a.fetchMessages({ chatId: 'c', direction: 'backward', beforeSeq: 9 }),
  ],
  [
    `GET ${C}/chats/c/messages?userMessageEventId=e1&limit=200`,
    undefined,
    page,
    (a) => a.fetchMessages({ chatId: 'c', direction: 'backward', userMessageEventId: 'e1' }),
  ],
  [
    `GET ${C}/chats/c/message-requests/r1?view=admission`,
    undefined,
    {},
    (a) => a.fetchMessageRequest({ chatId: 'c', clientRequestId: 'r1', admissionOnly: true }),
  ],
  [
    `POST ${C}/chats/c/input-intents/a1/cancel-reserved`,
    undefined,
    {},
    (a) => a.cancelReservedInput({ chatId: 'c', attemptId: 'a1' }),
  ],
  [
    `GET ${C}/chats/c/input-intents?beforeSequence=3`,
    undefined,
    page,
    (a) => a.fetchInputIntents({ chatId: 'c', beforeSequence: 3 }),
  ],
  [
    `POST ${C}/story-cards`,
    { clientRequestId: 'r1', source: 'user_initiated', confirm: true, assessmentSnapshotHash: 'h' },
    {},
    (a) => a.confirmStoryCard({ clientRequestId: 'r1', assessmentSnapshotHash: 'h' }),
  ],
  [
    `POST ${C}/loops/l1/commands`,
    { command: 'confirm' },
    {},
    (a) => a.runLoopCommand({ loopId: 'l1', command: 'confirm' }),
  ],
  [
    `POST ${C}/chats/c/creation-deliveries/d1/facts`,
    { fact: 'rendered', replyRef: { kind: 'message', seq: 1, textHash: 'h' } },
    { status: 'unknown', message: '稍后' },
    (a) =>
      a.markCreationDeliveryFact({
        chatId: 'c',
        deliveryId: 'd1',
        fact: 'rendered',
        replyRef: { kind: 'message', seq: 1, textHash: 'h' },
      }),
  ],
])('asks %s', async (line, body, data, ask) => {
  // Strips the method and the query to get the key: "GET
  // /api/v1/creation/chats/c/messages?afterSeq=0&limit=50" becomes
  // "/api/v1/creation/chats/c/messages". A %2F stays, since the pathname of a URL keeps it
  // encoded.
  answers[line.replace(/^\w+ |\?.*/g, '')] = { data }
  await ask(api)
  // Comparing the whole list also proves that the call made exactly one request. toEqual treats an
  // undefined body like a missing one.
  expect(sent).toEqual([{ line, body, headers: expect.any(Headers) }])
})

it('posts a turn with what it may cost, and leaves out what has no price', async () => {
  await api.startStream({ ...turn, inputTicket: { attemptId: 'r1' }, requestSnapshot: snapshot })
  expect(sent).toHaveLength(1)
  // Compared as text, because toEqual would overlook keys set to undefined and the order of keys.
  // Neither the chat id nor the idempotency key belongs in the body.
  expect(JSON.stringify(sent[0]?.body)).toBe(
    '{"text":"外婆","clientRequestId":"r1","inputTicket":{"attemptId":"r1"},"mode":"stream","autoRead":false,' +
      '"billingPolicyVersion":null,"maximumPoints":0}',
  )
  const headerOf = (name: string) => sent[0]?.headers.get(name)
  expect(headerOf('Idempotency-Key')).toBe('k1')
  expect(headerOf('X-Model-Billing-Maximum-Points')).toBe('0')
  // The null version gets no header although the body says null, while the maximum of 0 does get
  // one: zero is a limit, not a missing value.
  expect(headerOf('X-Model-Billing-Policy-Version')).toBeNull()
})

it('fixes what a turn may cost before it is posted, also when nobody can say', async () => {
  answers[QUOTE] = { data: { acknowledgement: { policyVersion: 1 } } }
  const quoted = await api.prepareStream()
  expect(quoted).toEqual({ billingPolicyVersion: 1, maximumPoints: null, idempotencyKey: expect.any(String) })
  // A failed quote doesn't reject: the turn still gets a snapshot, with both values null.
  answers[QUOTE] = { status: 503 }
  expect(await api.prepareStream()).toMatchObject({ billingPolicyVersion: null, maximumPoints: null })
})

const message = { role: 'user', text: '外婆', seq: 3, userMessageEventId: 'e1', clientRequestId: 'r1' }
const binding = { clientRequestId: 'r1', status: 'bound', userMessageEventId: 'e1', messageSeq: 3 }
const absent = { clientRequestId: 'r1', status: 'absent' }

// An empty page can still be proof, as the binding alone says that the message lies elsewhere. In
// the last row both messages have the event id e1, so the one at place 5 contradicts a binding to
// place 3.
it.each<[isProven: boolean, what: string, requestBinding: object | undefined, items: object[]]>([
  [true, 'the message itself', binding, [message, { role: 'assistant', text: '后来呢？', seq: 4 }]],
  [true, 'that it is on another page', binding, []],
  [true, 'that there is none', absent, [{ ...message, clientRequestId: undefined }]],
  [false, 'nothing', undefined, []],
  [false, 'another request', { ...binding, clientRequestId: 'r2' }, [message]],
  [false, 'that there is none, though there is', absent, [message]],
  [false, 'a message without a place', { ...binding, messageSeq: 0 }, []],
  [false, 'a place that another message has', binding, [{ ...message, role: 'assistant' }]],
  [false, 'two messages', binding, [message, { ...message, seq: 5 }]],
])('believes (%s) a page that shows %s for a request', async (isProven, _what, requestBinding, items) => {
  answers[`${C}/chats/c/messages`] = { data: { items, requestBinding } }
  const outcome = await api
    .fetchMessages({ chatId: 'c', pendingClientRequestId: 'r1' })
    .then(({ items: read }) => read.length)
    .catch(({ message: code }: Error) => code)
  expect(outcome).toBe(isProven ? items.length : 'creation_chat_request_identity_unavailable')
})

it('opens a chat although some of what the server says can not be read', async () => {
  // Each unreadable field falls back on its own: the place becomes 0, the preset and the
  // foreground chat don't appear, and the null of billingRequired is kept.
  const data = { chatId: 'c', lastSeq: 'many', activePreset: 7, billingRequired: null, foregroundChat: { chatId: '' } }
  answers[`${C}/chats/c`] = { data }
  expect(await api.fetchChat('c')).toEqual({ chatId: 'c', conversationId: null, lastSeq: 0, billingRequired: null })
  answers[`${C}/chats/c/messages`] = { data: { items: [{ role: 'nobody' }, message] } }
  expect((await api.fetchMessages({ chatId: 'c' })).items).toMatchObject([message])
})

// All three replies have status 409, so the code decides. A known refusal resolves, with a text of
// its own where the server sends an empty one; the unknown code rejects.
it.each([
  ['creation_loop_already_confirmed', '', { status: 'rejected', message: '这个方向已经确认过了' }],
  ['creation_loop_version_stale', '请刷新', { status: 'version_stale', message: '请刷新' }],
  ['creation_loop_broken', '坏了', 'creation_loop_broken'],
])('takes the refusal %s of a loop for an answer when it is one', async (code, text, answer) => {
  answers[`${C}/loops/l1/commands`] = { status: 409, error: { code, message: text } }
  const outcome = await api.runLoopCommand({ loopId: 'l1' }).catch((error: ApiClientError) => error.serverCode)
  expect(outcome).toEqual(answer)
})

const notice = {
  noticeId: 'n1',
  operationId: 'o1',
  storyId: 's1',
  kind: 'asset_generated',
  stage: 'outline',
  resultHash: 'h',
  createdAt: '2026-03-05T08:00:00Z',
}

it('reads a story with its notices in order, and refuses another story', async () => {
  // All have the same time, so the id decides and n0 comes before n1. The odd kind is skipped, and
  // the last entry replaces the hash of the first because both are n1.
  const notices = [
    notice,
    { ...notice, noticeId: 'n0' },
    { ...notice, kind: 'odd', noticeId: 'n2' },
    { ...notice, resultHash: 'newer' },
  ]
  answers[`${C}/stories/s1/creation`] = { data: { project: null, notices } }
  expect(await api.fetchCreationState('s1')).toEqual({
    project: null,
    notices: [
      { ...notice, noticeId: 'n0' },
      { ...notice, resultHash: 'newer' },
    ],
  })
  answers[`${C}/stories/s1/creation`] = { data: { project: { storyId: 's2' } } }
  await expect(api.fetchCreationState('s1')).rejects.toThrow('creation_project_story_mismatch')
  // A reply without the project key is a failure, whereas the null project above is an answer.
  answers[`${C}/stories/s1/creation`] = { data: {} }
  await expect(api.fetchCreationProject('s1')).rejects.toThrow('creation_project_missing')
})

it.each<[reply: object, outcome: object]>([
  [{ data: { requestId: 'q1', status: 'found', original: { a: 1 } } }, { status: 'found', original: { a: 1 } }],
  [{ data: { requestId: 'q2', status: 'found' } }, { status: 'unknown', message: '故事资产回执身份不一致' }],
  [{ data: { requestId: 'q1', status: 'odd' } }, { status: 'unknown', message: '故事资产回执格式不一致' }],
  [
    { status: 500, error: { message: '忙' } },
    { status: 'unknown', message: '忙' },
  ],
])('reads the receipt %j, and never fails', async (reply, outcome) => {
  // The call asks for q1 in each row, so the reply that names q2 is not taken for its receipt.
  answers[`${C}/stories/s1/creation/receipts/q1`] = reply
  expect(await api.fetchCreationReceipt('s1', 'q1')).toEqual({ requestId: 'q1', ...outcome })
})
