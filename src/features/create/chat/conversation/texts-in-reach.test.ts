/*
 * Checks that a text which could not be sent stays visible and can be sent again, whichever
 * window, chat or page load comes next. The tests open pages against one in-memory server, break
 * the network or single calls, move the false clock forward and compare the rows that the user
 * would see. Windows share the browser's storage and differ by their scope; a set of window ids
 * says which of them still count as open. Pages start calls that finish only when the clock moves,
 * so the waits between the steps are part of each scenario.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { refuseCall } from '@/api/api-client-error'
import { pause } from '@/lib/pause'
import { poseWindowLocks } from '../../../../../tests/support/window-locks'
import { createChatWindowScope, type ChatWindowScope } from '../records/chat-window-scope'
import { savePendingLoopAnswer } from '../records/pending-loop-answers'
import { listPendingTurns } from '../records/pending-turns'
import type { CreateChatConversation } from './conversation-types'
import { CHAT_ID, createTestInterviewer, REPLY, type TestInterviewer } from './test-interviewer'
import { createTestPhones, look, type TestPhone } from './test-phone'

const TEXT = '那年冬天特别冷。'
const MINE = `我：${TEXT}`
/**
 * The part after the arrow is the action of the row's button; resend looks for it to find the
 * request.
 */
const UNSENT = `${MINE} [未发送，内容已保留→resend]`

/**
 * Counts up before each test, so the first one runs as teller-1 and finds nothing that was kept
 * under another owner.
 */
let owner = 'teller-0'
const { answered, closeAll, open: openPhone, seconds } = createTestPhones(vi)
/**
 * The posed locks ask this set by name on each query, so deleting an id closes that window for the
 * others while its page object lives on.
 */
const openWindows = new Set<string>()

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-05-01T08:00:00Z') })
  owner = `teller-${Number(owner.slice(7)) + 1}`
  openWindows.clear()
  poseWindowLocks((name) => openWindows.has(name))
})

afterEach(() => {
  Reflect.deleteProperty(navigator, 'locks')
  // The pages are disposed while the false clock is still in place, before the storage is emptied
  // and real time returns.
  closeAll()
  localStorage.clear()
  vi.useRealTimers()
})

const open = (server: TestInterviewer, windowScope = createChatWindowScope()): Promise<TestPhone> =>
  openPhone(server, { principalKeyResolver: async () => owner, windowScope })

/** Another window of the same browser. */
function newWindow(): ChatWindowScope {
  // Without these two entries the scope can't take up the window that was opened before, though
  // pending texts stay in the storage for it to find.
  localStorage.removeItem('lumo.createChat.windowId.v1')
  localStorage.removeItem(`lumo.createChat.window.v1:${owner}`)
  const scope = createChatWindowScope()
  openWindows.add(scope.windowId)
  return scope
}

/** Taps the button under the only unsent text. */
async function resend({ messages, resendPendingTurn }: CreateChatConversation): Promise<void> {
  // The call is not awaited, because it can't finish until the clock moves. Five seconds leave
  // room for the calls and the usual reply time of two.
  void resendPendingTurn(messages.value.find(({ status }) => status?.action === 'resend')?.status?.requestId ?? '')
  await seconds(5)
}

it('finds the first text, which had no network, in "新聊天" and in the chat that opens by itself', async () => {
  const server = createTestInterviewer()
  server.setOnline(false)
  const { chat } = await open(server)
  await answered(chat.send(TEXT))
  // Offline the switch itself fails, which is expected here; what matters is that the text is
  // still on the screen afterwards.
  await answered(chat.createIndependentChat()).catch(() => undefined)
  expect(look(chat)).toEqual([UNSENT])
  server.setOnline(true)
  await answered(chat.restore())
  await resend(chat)
  expect(look(chat)).toEqual([MINE, `记者：${REPLY}`])
})

it('shows all that waits for a new chat in the same one, also what was meant for two', async () => {
  const server = createTestInterviewer()
  server.setOnline(false)
  for (const text of ['第一个故事', '第二个故事']) {
    const { chat } = await open(server, newWindow())
    await answered(chat.createIndependentChat()).catch(() => undefined)
    await answered(chat.send(text))
  }
  // Both windows count as open until here, so neither text is free for another window before the
  // third one opens.
  openWindows.clear()
  server.setOnline(true)
  const { chat } = await open(server, newWindow())
  expect(look(chat)).toHaveLength(2)
  // The server starts with chat-1, so the first new chat is chat-2. Two separate chats would have
  // given chat-2 and chat-3.
  expect(listPendingTurns(owner).map(({ chatId }) => chatId)).toEqual(['chat-2', 'chat-2'])
})

it('goes on in the next window with a text of a new chat, however old it is, once its own window is closed', async () => {
  const server = createTestInterviewer()
  const first = newWindow()
  const phone = await open(server, first)
  server.setOnline(false)
  await answered(phone.chat.createIndependentChat()).catch(() => undefined)
  await answered(phone.chat.send(TEXT))
  server.setOnline(true)
  // Another window opens a chat later, and shows nothing of it as long as the first one is open.
  const second = await open(server, newWindow())
  expect(look(second.chat)).toEqual([])
  openWindows.delete(first.windowId)
  await answered(second.chat.restore())
  // The second window already has a chat of its own, and restoring it doesn't bring the text in,
  // even with the first window closed. Only a window opened afterwards takes it up.
  expect(look(second.chat)).toEqual([])
  const third = await open(server, newWindow())
  expect(look(third.chat)).toEqual([UNSENT])
  expect(third.chat.currentChatId.value).toBe('chat-2')
})

it('sends a text again in a window that has seen it just before another one had sent it in vain', async () => {
  const server = createTestInterviewer()
  const first = await open(server, newWindow())
  const second = await open(server, newWindow())
  server.breaks.post = 'lost'
  void second.chat.restore()
  // A call takes 20 ms, so after 30 ms a first answer can be back while a following call is still
  // on its way. The text is sent into that gap, after the second window has begun to look.
  await seconds(0.03)
  void first.chat.send(TEXT)
  await seconds(60)
  expect(look(second.chat)).toEqual([UNSENT])
  // A break for posting lasts until it is cleared; otherwise the taps below would fail as well.
  server.breaks.post = undefined
  // The first tap finds out what has become of it there.
  for (let tap = 0; tap < 2; tap += 1) {
    await resend(second.chat)
    await seconds(10)
  }
  expect(look(second.chat)).toEqual([MINE, `记者：${REPLY}`])
})

/** Two windows with a text that only its reservation has reached the server of. */
async function openAnnounced() {
  const server = createTestInterviewer()
  const { chat: first } = await open(server, newWindow())
  // Only the post gets lost; the reservation before it goes through. The server therefore reports
  // the request as not found but reserved, which gives the row its own wording below.
  server.breaks.post = 'lost'
  void first.send(TEXT)
  await seconds(10)
  server.breaks.post = undefined
  const { chat: second } = await open(server, newWindow())
  await seconds(10)
  expect(look(second)).toEqual([`${MINE} [未查到发送记录，内容已保留，可重新发送→resend]`])
  return { first, second }
}

it('waits no longer for a reply that another window has read', async () => {
  const { first, second } = await openAnnounced()
  await resend(second)
  // By now the server has answered, but the first window has not asked again and still counts the
  // turn as pending.
  expect(first.isBackendTurnPending.value).toBe(true)
  await answered(first.refreshLatest())
  expect(look(first)).toEqual([MINE, `记者：${REPLY}`])
  expect(first.isBackendTurnPending.value).toBe(false)
})

it('sends a text again that another window has only taken back', async () => {
  const { first, second } = await openAnnounced()
  void resend(first)
  // Follows directly on the tap, before the clock has moved, so no call of the new attempt has
  // reached the server yet.
  first.interruptStream('page-hide')
  await seconds(5)
  expect(look(first)).toEqual([UNSENT])
  // The first tap finds out what has become of it there.
  for (let tap = 0; tap < 2; tap += 1) await resend(second)
  // An attempt that the server has barred can't be posted again, so the text can get through only
  // under another request id. One answered row shows that it did.
  expect(look(second)).toEqual([MINE, `记者：${REPLY}`])
})

it('shows why a text can not be sent again that was refused in another window', async () => {
  const server = createTestInterviewer()
  const { chat: first } = await open(server, newWindow())
  const { chat: second } = await open(server, newWindow())
  const isOver = refuseCall('conflict', '', { serverCode: 'creation_input_scope_changed', status: 409 })
  // Pages look up each call on the server's api when they make it, so this replacement also
  // reaches the two that are already open. The 500 ms keep the refusal back until the second
  // window has seen the text.
  server.api.startStream = () => pause(500).then(() => Promise.reject(isOver))
  void second.restore()
  await seconds(0.03)
  void first.send(TEXT)
  await seconds(5)
  expect(look(second)).toEqual([UNSENT])
  await resend(second)
  // The row has lost its button: after this refusal the text stays readable but can't be sent
  // again as it is.
  expect(look(second)).toEqual([`${MINE} [当前问题已变化，原文已保留，请按当前问题重新输入]`])
})

it('finds what a closed window could not send in a chat, also when only another chat of its talk is known', async () => {
  const server = createTestInterviewer()
  server.addChat({ chatId: 'writing', rootChatId: CHAT_ID })
  const first = newWindow()
  // Written before the page opens, so that this window starts in the added chat and not in the
  // server's first one.
  first.write(owner, { kind: 'chat', chatId: 'writing' })
  server.setOnline(false)
  const phone = await open(server, first)
  await answered(phone.chat.send(TEXT))
  // Cuts the page off from the server and clears its timers, so the text survives only in what was
  // stored.
  phone.kill()
  openWindows.clear()
  server.setOnline(true)
  const record = server.chats.get(CHAT_ID)?.record
  // The new window knows no chat and is given chat-1. Its record now names the chat in the
  // foreground, and that is the only way to the chat with the text.
  Object.assign(record ?? {}, { foregroundChat: { chatId: 'writing', conversationId: null, lastSeq: 0 } })
  const next = await open(server, newWindow())
  expect(next.chat.currentChatId.value).toBe('writing')
  expect(look(next.chat)).toEqual([UNSENT])
})

it('keeps the unsent words of a chat that is gone, without the question that they answered', async () => {
  const server = createTestInterviewer()
  server.addChat({ chatId: 'gone' })
  const { chat } = await open(server)
  await answered(chat.resumeChat('gone'))
  // With the reservation lost, the server knows nothing of the text, and the journal on the phone
  // holds the only copy.
  server.breaks.reserve = 'lost'
  const loopAnswer = { loopId: 'loop', questionId: 'question', clientRequestId: 'answer' }
  await answered(chat.send(TEXT, { loopAnswer }))
  const chatClientRequestId = listPendingTurns(owner)[0]?.clientRequestId
  // The request id ties this answer to the journal's record, so the text is kept both as a message
  // and as the answer to a question in a chat about to disappear.
  savePendingLoopAnswer(owner, { ...loopAnswer, answerText: TEXT, chatClientRequestId, sessionId: 'gone' })
  server.breaks.reserve = undefined
  server.chats.delete('gone')
  await answered(chat.restore()).catch(() => undefined)
  await answered(chat.createIndependentChat())
  await resend(chat)
  expect(look(chat)).toEqual([MINE, `记者：${REPLY}`])
})

it('sends a text that is just leaving when the page finds its chat by itself', async () => {
  const server = createTestInterviewer()
  server.setOnline(false)
  const { chat } = await open(server)
  server.setOnline(true)
  const restored = chat.restore()
  // Within 50 ms two calls of 20 ms can finish and a third be under way, so the text leaves while
  // the page is still finding its chat.
  await vi.advanceTimersByTimeAsync(50)
  void chat.send(TEXT)
  await answered(restored)
  await seconds(5)
  expect(look(chat)).toEqual([MINE, `记者：${REPLY}`])
  // One row on the screen could hide a message sent twice, so the server's own history is counted
  // too.
  expect(server.countOf(TEXT)).toBe(1)
})

it('keeps a text on the screen that an earlier chat of the talk has taken, until the history above tells it', async () => {
  const server = createTestInterviewer()
  const { chat } = await open(server)
  // Has to be set before sending, since the due time is fixed when the message is taken. The long
  // wait leaves the turn open while the talk moves to another chat.
  server.replyTimeMs = 20_000
  void chat.send(TEXT)
  await seconds(1)
  chat.interruptStream('page-hide')
  server.addChat({ chatId: 'writing', rootChatId: CHAT_ID, historyPrefix: { chatId: CHAT_ID, throughSeq: 9 } })
  const record = server.chats.get(CHAT_ID)?.record
  Object.assign(record ?? {}, { foregroundChat: { chatId: 'writing', conversationId: null, lastSeq: 0 } })
  const { fetchMessages } = server.api
  // Only reading backward in the earlier chat fails, so the history above stays empty while the
  // single turn can still be followed.
  server.api.fetchMessages = (query) =>
    query.direction === 'backward' && query.chatId === CHAT_ID
      ? Promise.reject(new Error('network_error'))
      : fetchMessages(query)
  await answered(chat.restore())
  expect(chat.currentChatId.value).toBe('writing')
  expect(look(chat)).toEqual([`${MINE} [已收到，等待回复]`])
  await seconds(60)
  expect(look(chat)).toEqual([MINE, `记者：${REPLY}`])
  server.api.fetchMessages = fetchMessages
  await answered(chat.loadOlder())
  // Message 1 and reply 2 lie within the prefix up to 9. Once the history above shows them, they
  // leave the rows below and don't appear twice.
  expect(look(chat)).toEqual([])
  expect(chat.historyPrefixMessages.value.map(({ content }) => content)).toEqual([TEXT, REPLY])
})

// The first value only completes the title; the second is what the history above holds before the
// answer, and an empty list also makes the first read fail.
it.each([
  ['its words are shown', [TEXT]],
  ['they could not be read yet', []],
])('looks again for a late answer of an earlier chat when the call for it gets lost, and %s', async (_case, shown) => {
  const server = createTestInterviewer()
  server.replyTimeMs = 30_000
  server.write(TEXT)
  const { chat } = await open(server)
  server.addChat({ chatId: 'writing', rootChatId: CHAT_ID, historyPrefix: { chatId: CHAT_ID, throughSeq: 9 } })
  const record = server.chats.get(CHAT_ID)?.record
  Object.assign(record ?? {}, { foregroundChat: { chatId: 'writing', conversationId: null, lastSeq: 0 } })
  const { fetchMessages } = server.api
  server.api.fetchMessages = (query) =>
    query.chatId === CHAT_ID && shown.length === 0 ? Promise.reject(new Error('network_error')) : fetchMessages(query)
  await answered(chat.restore())
  // Reading works again before the answer is due, so from here on only the missing network stands
  // in the way.
  server.api.fetchMessages = fetchMessages
  const above = (): string[] => chat.historyPrefixMessages.value.map(({ content }) => content)
  expect(above()).toEqual(shown)
  await seconds(30)
  server.setOnline(false)
  // The end of a turn is told once per message id, and this one comes while offline. The reply can
  // appear later only if the page tries again by itself, as the test doesn't repeat the call.
  chat.tellTurnEnd({ messageId: 'm', medium: 'text', chatId: CHAT_ID, outcome: 'answered' })
  await seconds(5)
  expect(above()).toEqual(shown)
  server.setOnline(true)
  await seconds(15)
  expect(above()).toEqual([TEXT, REPLY])
})
