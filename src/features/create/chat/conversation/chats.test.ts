/*
 * Runs whole conversations against a test server on a fake clock and checks what the page would
 * show. A test prepares the server's chats, opens a phone, acts, lets time pass and reads the
 * conversation's refs. The phones of one test share the `owner` variable and the browser storage,
 * so disposing one and opening another stands for a restart of the app. Steps left unawaited are
 * meant to overlap with the next ones; `answered` and `seconds` are used to bring them to their
 * end.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { storage } from '@/platform/storage'
import type { ChatRecord } from '../api/chat-records'
import { readChatPointer, storeChatPointer } from '../records/chat-pointer'
import { createChatWindowScope } from '../records/chat-window-scope'
import { pendingDraftKey, writeComposerDraft } from '../records/composer-draft'
import { createChatHistoryCache } from '../support/chat-history-cache'
import { createChatRestoreController } from '../support/chat-restore-controller'
import type { CreateChatConversation, CreateChatConversationOptions } from './conversation-types'
import { CHAT_ID, createTestInterviewer, REPLY, type TestInterviewer } from './test-interviewer'
import { createTestPhones, look } from './test-phone'

/**
 * Counts on through the file and isn't reset, so that nothing kept under one owner's name can turn
 * up in the next test.
 */
let owners = 0
let owner = ''
const { answered, closeAll, open: openPhone, seconds } = createTestPhones(vi)

/**
 * The resolver reads `owner` when it is called, not when the phone is opened. A test can therefore
 * sign in somebody else while a chat is open. The options come last and may replace the resolver.
 */
async function open(server: TestInterviewer, options: Partial<CreateChatConversationOptions> = {}) {
  const phone = await openPhone(server, { principalKeyResolver: async () => owner, ...options })
  return phone.chat
}

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-05-01T08:00:00Z') })
  owners += 1
  owner = `owner-${owners}`
})

// The phones are closed first, while the storage and the fake clock of their test are still in
// place.
afterEach(() => {
  closeAll()
  localStorage.clear()
  vi.useRealTimers()
})

const texts = (rows: readonly { content: string }[]): string[] => rows.map(({ content }) => content)

/**
 * The greeting carries the chat's id, so the rows on the screen show from which chat they come.
 */
function welcomeOf(chatId: string): Pick<ChatRecord, 'welcomeMessage'> {
  const createdAt = '2026-04-01T00:00:00Z'
  return {
    welcomeMessage: {
      id: chatId,
      kind: 'welcome',
      role: 'assistant',
      text: `欢迎来到${chatId}`,
      createdAt,
      sessionId: chatId,
    },
  }
}

it('comes back to the chat that was open, not to the newest one', async () => {
  const server = createTestInterviewer()
  server.addChat({ chatId: 'older', ...welcomeOf('older') })
  const first = await open(server)
  expect(await answered(first.resumeChat('older'))).toBe('applied')
  expect(first.previousChatId.value).toBe(CHAT_ID)
  // The window's target and the pointer stay in storage under the same owner; the second phone has
  // nothing else to go by.
  first.dispose()
  const second = await open(server)
  expect(second.currentChatId.value).toBe('older')
  expect(texts(second.messages.value)).toEqual(['欢迎来到older'])
})

it('opens the chat that the server offers when the last one is gone and nobody had chosen it', async () => {
  const server = createTestInterviewer()
  const first = await open(server)
  first.dispose()
  // The first phone opened without a target, so commitPointer marked the chat as `defaultEntry`.
  // For such a target findDefaultChat turns the missing chat into null, and ensureChat asks for
  // the default one, here 'fresh'.
  server.chats.delete(CHAT_ID)
  server.addChat({ chatId: 'fresh', ...welcomeOf('fresh') })
  const second = await open(server)
  expect(second.restoreState.value).toBe('ready')
  expect(second.currentChatId.value).toBe('fresh')
})

it('goes on opening the chat while the page is hidden', async () => {
  const server = createTestInterviewer()
  const principalKeyResolver = vi.fn(async () => owner)
  const chat = await open(server, { principalKeyResolver })
  const restored = chat.restore()
  await vi.advanceTimersByTimeAsync(50)
  chat.interruptStream('page-hide')
  expect(await answered(restored)).toBe('applied')
  // One resolution belongs to the opening and one to the restore. If hiding the page made the
  // restore begin anew, the count would go past two.
  expect(principalKeyResolver).toHaveBeenCalledTimes(2)
})

it('says so when a chosen chat is gone', async () => {
  const server = createTestInterviewer()
  server.addChat({ chatId: 'chosen' })
  const chat = await open(server)
  await answered(chat.resumeChat('chosen'))
  // Here the target has no `defaultEntry` and doesn't come from the address, so ensureChat passes
  // the error on instead of opening another chat.
  server.chats.delete('chosen')
  await expect(answered(chat.restore())).rejects.toMatchObject({ serverCode: 'creation_chat_not_found' })
  expect(chat.restoreState.value).toBe('failed')
})

it('opens their own chat for somebody whose window still has the address of another one', async () => {
  const server = createTestInterviewer()
  const address = { read: () => ({ kind: 'chat', chatId: 'of-somebody-else' }) as const, follow: vi.fn() }
  const chat = await open(server, { windowScope: createChatWindowScope(storage, address) })
  expect(chat.currentChatId.value).toBe(CHAT_ID)
  // `defaultEntry` comes from commitPointer: the stored target named 'of-somebody-else', which
  // differs from CHAT_ID, so the chat that was opened doesn't count as chosen.
  expect(address.follow).toHaveBeenCalledWith(expect.objectContaining({ chatId: CHAT_ID, defaultEntry: true }))
})

it('begins with an empty chat when a stored pointer leads nowhere, and finds one with the first text', async () => {
  const server = createTestInterviewer()
  storeChatPointer(owner, { chatId: 'gone', conversationId: null, lastSeq: 3, updatedAt: 1 })
  // Without a window scope there is no target to read, and the stored pointer is the one trace of
  // the last chat. The later send finds `state.pointer` empty and gets its chat through
  // ensureOpenChat.
  const chat = await open(server, { windowScope: undefined })
  expect(chat.restoreState.value).toBe('ready')
  expect(chat.currentChatId.value).toBeNull()
  expect(readChatPointer(owner)).toBeNull()
  expect(await answered(chat.send('在吗'))).toBe(true)
  expect(chat.currentChatId.value).toBe(CHAT_ID)
})

it('keeps what was written for a new conversation apart from the old one', async () => {
  const server = createTestInterviewer()
  const chat = await open(server)
  server.setOnline(false)
  await answered(chat.send('写给旧的'))
  server.setOnline(true)
  expect(await answered(chat.createIndependentChat())).toBe('applied')
  expect(chat.currentChatId.value).toBe('chat-2')
  // The failed text is still kept on the phone, but belongs to CHAT_ID. It must be missing here
  // and be back at the end of the test, when that chat is open again.
  expect(chat.messages.value).toEqual([])
  void chat.send('写给新的')
  await seconds(4)
  expect(server.chats.get('chat-2')?.items.map(({ text }) => text)).toContain('写给新的')
  await answered(chat.resumeChat(CHAT_ID))
  expect(look(chat)).toEqual(['我：写给旧的 [未发送，内容已保留→resend]'])
})

it('comes back to a new conversation for which words stand in the composer', async () => {
  const server = createTestInterviewer()
  const windowScope = createChatWindowScope()
  const chat = await open(server, { windowScope })
  server.setOnline(false)
  // Offline no chat can be made for the new conversation, so the window's target stays of kind
  // 'new' and its conversationId can be compared. The failures are swallowed because the target is
  // what counts here; an empty string means that the window shows something else.
  const beginNew = async (): Promise<string> => {
    await answered(chat.createIndependentChat()).catch(() => undefined)
    const shown = windowScope.read(owner)
    return shown?.kind === 'new' ? shown.conversationId : ''
  }
  const openOther = () => answered(chat.resumeChat(CHAT_ID)).catch(() => undefined)
  const first = await beginNew()
  await openOther()
  const second = await beginNew()
  expect(second).not.toBe(first)
  // The draft is stored under the second conversation's own key. The first had none, which is why
  // beginning again gave a new id then, and gives the same one now.
  writeComposerDraft(owner, pendingDraftKey(second), '外婆的伞')
  await openOther()
  expect(await beginNew()).toBe(second)
})

// The new chat isn't awaited, so that the request for an input chat falls into different moments
// of its opening. Whichever comes first, both must end in the same chat, and the restore must not
// be left unfinished.
it.each([0, 20, 30])('reads a new chat to its end when somebody speaks %i ms after its beginning', async (delayMs) => {
  const chat = await open(createTestInterviewer())
  void chat.createIndependentChat()
  await vi.advanceTimersByTimeAsync(delayMs)
  await answered(chat.ensureInputChat(chat.beginInputIntent()))
  await seconds(20)
  expect([chat.currentChatId.value, chat.restoreState.value]).toEqual(['chat-2', 'ready'])
})

it('forgets everything of one user before it shows the chat of the next', async () => {
  const server = createTestInterviewer()
  const chat = await open(server)
  void chat.send('我的秘密')
  await seconds(1)
  owner = `${owner}-guest`
  const restored = chat.restore()
  // Looks while the restore is still under way: the rows and the pending turn of the first user
  // must be gone before the second user's chat has been read.
  await vi.advanceTimersByTimeAsync(10)
  expect(chat.messages.value).toEqual([])
  expect(chat.isBackendTurnPending.value).toBe(false)
  await answered(restored)
  expect(chat.principalUserId.value).toBe(owner)
})

it('reads back through the chats that the open one continues', async () => {
  const server = createTestInterviewer()
  server.addChat({ chatId: 'b', ...welcomeOf('b') })
  for (let count = 0; count < 30; count++) server.write(`b${count}`, 'b')
  // The 30 texts and their 30 replies make 60 messages in 'b'. `throughSeq: 59` leaves out the
  // last one, and the greeting is added on top: 59 + 1 gives the 60 older rows expected below.
  server.addChat({ chatId: 'a', historyPrefix: { chatId: 'b', throughSeq: 59 } })
  server.write('a', 'a')
  await seconds(3)
  const chat = await open(server)
  await answered(chat.resumeChat('a'))
  expect(texts(chat.messages.value)).toEqual(['a', REPLY])
  while (chat.hasOlder.value) expect(await answered(chat.loadOlder())).toBe(true)
  const older = chat.historyPrefixMessages.value
  expect(older).toHaveLength(60)
  expect(older[0]).toMatchObject({ kind: 'welcome', metadata: { historyReadOnly: true, historyChatId: 'b' } })
  expect(older[1]).toMatchObject({ content: 'b0', readAloudRef: { kind: 'message', seq: 1, chatId: 'b' } })
  // Both chats count from their own beginning, so a row of 'b' must not carry a `seq` that could
  // be taken for one of 'a'. Reading aloud still finds it by the number and chat id in
  // `readAloudRef`.
  expect(older.every(({ seq }) => seq === undefined)).toBe(true)
})

it('greets above the first message only, so not before that one is there', async () => {
  const server = createTestInterviewer()
  server.addChat({ chatId: 'long', ...welcomeOf('long') })
  for (let count = 0; count < 30; count++) server.write(`${count}`, 'long')
  await seconds(3)
  const chat = await open(server)
  await answered(chat.resumeChat('long'))
  // Of 60 messages the newest 50 are read first. The next page brings the other 10 and, since the
  // beginning is now reached, the greeting: 61.
  expect(chat.messages.value).toHaveLength(50)
  expect(chat.messages.value[0]?.kind).toBeUndefined()
  await answered(chat.loadOlder())
  expect(chat.messages.value).toHaveLength(61)
  expect(chat.messages.value[0]?.kind).toBe('welcome')
})

it('reads an older chat ahead, and shows it when the list asks for it', async () => {
  const server = createTestInterviewer()
  server.addChat({ chatId: 'b' })
  server.write('从前', 'b')
  server.addChat({ chatId: 'a', historyPrefix: { chatId: 'b', throughSeq: 9 } })
  server.write('现在', 'a')
  await seconds(3)
  const chat = await open(server, { presentRecentBeforePrefix: () => false })
  await answered(chat.resumeChat('a'))
  expect(chat.deferredHistoryPrefix.value).toBe(true)
  expect(await answered(chat.loadOlder('prefetch'))).toBe(true)
  expect(chat.historyPrefixMessages.value).toEqual([])
  // With the network away, the rows can only come from what the prefetch has put aside.
  server.setOnline(false)
  expect(await answered(chat.loadOlder())).toBe(true)
  expect(texts(chat.historyPrefixMessages.value)).toEqual(['从前', REPLY])
})

it('tells when the chats go round in a circle', async () => {
  const server = createTestInterviewer()
  server.addChat({ chatId: 'b', historyPrefix: { chatId: 'a', throughSeq: 9 } })
  server.addChat({ chatId: 'a', historyPrefix: { chatId: 'b', throughSeq: 9 } })
  const chat = await open(server)
  await answered(chat.resumeChat('a'))
  // Opening 'a' doesn't walk through its predecessors, so the circle goes unnoticed until older
  // messages are asked for.
  expect(chat.olderError.value).toBeNull()
  expect(await answered(chat.loadOlder())).toBe(false)
  expect(chat.olderError.value).toBe('历史加载失败，请重试。')
})

/**
 * `startRequestId` ties the task to the message that began the story, and `publicChatId` to the
 * chat that may take it over. Changes come last; a test that reports progress has to raise
 * `revision`, as a lower one than the known is ignored.
 */
function taskOf(startRequestId: string, changes: object = {}) {
  const at = '2026-05-01T08:00:00Z'
  return {
    creationTaskId: 'task',
    storyId: 'story',
    startRequestId,
    publicChatId: CHAT_ID,
    createdAt: at,
    updatedAt: at,
    revision: 1,
    stage: 'planning',
    status: 'running',
    activity: 'planning',
    foregroundStatus: 'preparing',
    title: '',
    ...changes,
  }
}

/**
 * Opens a chat whose first text has already begun a story. The task is put both into the chat's
 * record, which is read on opening, and into the request's status, which is asked for at every
 * look. `getReady` changes both on the server and tells the page nothing; it finds out at its next
 * look, within about a second.
 */
async function openWithTask(options: Partial<CreateChatConversationOptions> = {}) {
  const server = createTestInterviewer()
  server.write('可以写了')
  await seconds(3)
  const [told] = server.items
  const startRequestId = told?.clientRequestId ?? ''
  const record = server.chats.get(CHAT_ID)?.record
  if (record) record.creationTask = taskOf(startRequestId)
  server.requests.set(startRequestId, { found: true, creationTask: taskOf(startRequestId) })
  server.addChat({ chatId: 'writing', rootChatId: CHAT_ID, activePreset: 'novel-architect' })
  const chat = await open(server, options)
  const getReady = (): void => {
    const foregroundChat = { chatId: 'writing', conversationId: null, lastSeq: 0 }
    const creationTask = taskOf(startRequestId, { revision: 2, foregroundStatus: 'ready' })
    server.requests.set(startRequestId, { found: true, creationTask, foregroundChat })
    if (record) Object.assign(record, { creationTask, foregroundChat })
  }
  return { server, chat, getReady }
}

it('moves on to the chat in which the story is written, as soon as it is ready', async () => {
  const { chat, getReady } = await openWithTask()
  expect(chat.foregroundPreparing.value).toBe(true)
  expect(await chat.send('还有一件事')).toBe(false)
  // Several looks pass without a `foregroundChat`, and none of them may move the page.
  await seconds(5)
  expect(chat.currentChatId.value).toBe(CHAT_ID)
  getReady()
  await seconds(3)
  expect(chat.currentChatId.value).toBe('writing')
  expect(chat.publicChatId.value).toBe(CHAT_ID)
  expect([CHAT_ID, 'writing', 'other'].map(chat.isInTalk)).toEqual([true, true, false])
  expect([chat.foregroundPreparing.value, chat.foregroundAdopting.value]).toEqual([false, false])
  expect(chat.activePreset.value).toBe('novel-architect')
})

it('lets people go on talking where the story has failed before its chat was ready', async () => {
  const { server, chat } = await openWithTask()
  // Takes the first entry of the map of requests, which is the one that began the story. The
  // defaults satisfy the type if the map were empty.
  const [[startRequestId = ''] = []] = server.requests
  const creationTask = taskOf(startRequestId, { revision: 2, status: 'failed' })
  server.requests.set(startRequestId, { found: true, creationTask })
  await seconds(2)
  expect(await answered(chat.send('还有一件事'))).toBe(true)
})

it('keeps the old chat on the screen while the network is away, and moves on when it is back', async () => {
  const { server, chat, getReady } = await openWithTask()
  const before = look(chat)
  const { fetchChat } = server.api
  // The request's status still names the next chat, but that chat can't be read. The move fails,
  // `foregroundAdopting` is released, and a later look tries again.
  server.api.fetchChat = () => Promise.reject(new ApiClientError('network_error', ''))
  getReady()
  await seconds(5)
  expect(look(chat)).toEqual(before)
  server.api.fetchChat = fetchChat
  await seconds(3)
  expect(chat.currentChatId.value).toBe('writing')
})

it('lets people write as soon as the page is in the next chat, though an earlier way there still hangs', async () => {
  const { server, chat, getReady } = await openWithTask()
  const { fetchMessages } = server.api
  // A promise that never settles keeps the move hanging with `foregroundAdopting` set, so the
  // looks start no second one. The restore below reaches the chat by itself, and its arrival must
  // release that lock although the first move is still pending.
  server.api.fetchMessages = () => new Promise(() => undefined)
  getReady()
  await seconds(5)
  expect(chat.foregroundPreparing.value).toBe(true)
  server.api.fetchMessages = fetchMessages
  await answered(chat.restore())
  expect([chat.currentChatId.value, chat.foregroundPreparing.value]).toEqual(['writing', false])
})

it('shows the chat in which the story is written together with the words that led to it, never empty before', async () => {
  const { server, chat, getReady } = await openWithTask()
  Object.assign(server.chats.get('writing')?.record ?? {}, { historyPrefix: { chatId: CHAT_ID, throughSeq: 2 } })
  getReady()
  // Steps by single milliseconds, so that the check falls on the first moment in the new chat. A
  // longer step could jump over a short time without the older words.
  while (chat.currentChatId.value === CHAT_ID) await vi.advanceTimersByTimeAsync(1)
  expect(texts(chat.historyPrefixMessages.value)).toEqual(['可以写了', REPLY])
})

it('takes an unsent text along to the chat in which the story is written', async () => {
  const server = createTestInterviewer()
  const chat = await open(server)
  server.setOnline(false)
  await answered(chat.send('还没说完'))
  server.setOnline(true)
  server.addChat({ chatId: 'writing', rootChatId: CHAT_ID })
  const record = server.chats.get(CHAT_ID)?.record
  // The server now says that the talk goes on in 'writing'. The text was kept for CHAT_ID, an
  // earlier chat of the same talk, and so has to appear there and be sent there.
  Object.assign(record ?? {}, { foregroundChat: { chatId: 'writing', conversationId: null, lastSeq: 0 } })
  await answered(chat.restore())
  expect(chat.currentChatId.value).toBe('writing')
  const [row] = chat.messages.value
  void chat.resendPendingTurn(row?.status?.requestId ?? '')
  await seconds(5)
  expect(look(chat)).toEqual(['我：还没说完', `记者：${REPLY}`])
})

it('stays where somebody is speaking when that chat gets ready, and believes no older news of it', async () => {
  let isSpeaking = true
  const { server, chat, getReady } = await openWithTask({ isSpeaking: () => isSpeaking })
  const [[startRequestId = '', old = {}] = []] = server.requests
  getReady()
  await seconds(5)
  expect(chat.currentChatId.value).toBe(CHAT_ID)
  // The status falls back to revision 1 and names no next chat. The page keeps revision 2, since 2
  // > 1, and still learns the way from the chat's record, which look reads when the status gives
  // none.
  server.requests.set(startRequestId, old)
  await seconds(2)
  expect(chat.creationTask.value?.revision).toBe(2)
  isSpeaking = false
  await seconds(2)
  expect(chat.currentChatId.value).toBe('writing')
})

it('hears that the story is begun also when only the confirmations are read again', async () => {
  const server = createTestInterviewer()
  const { fetchMessages } = server.api
  let creationTask: object | undefined
  // The variable is read at each call: the opening gets no task, and the later refresh gets the
  // one set in between.
  server.api.fetchMessages = async (query) => ({ ...(await fetchMessages(query)), creationTask })
  const chat = await open(server)
  creationTask = taskOf('told')
  await answered(chat.refreshLatest({ writingActionsOnly: true }))
  expect(chat.foregroundPreparing.value).toBe(true)
})

it('asks who is signed in once in a minute of waiting, not at every look', async () => {
  const principalKeyResolver = vi.fn(async () => owner)
  await openWithTask({ principalKeyResolver, historySessionScope: () => 'session' })
  // About 60 looks, one a second, check that the owner is unchanged. Together with the opening
  // they may cost one resolution.
  await seconds(60)
  expect(principalKeyResolver).toHaveBeenCalledTimes(1)
})

// Each case disturbs the opening 30 ms after its start, where a restart or a second way to the
// same chat could report twice.
it.each([
  ['nothing else happens', () => undefined],
  ['somebody writes meanwhile', (chat: CreateChatConversation) => void chat.send('等不及了')],
  ['the page is hidden meanwhile', (chat: CreateChatConversation) => chat.interruptStream('page-hide')],
])('tells the page once that the chat is ready when %s', async (_case, happen) => {
  const server = createTestInterviewer()
  const windowScope = createChatWindowScope()
  const chat = await open(server, { windowScope })
  const onReady = vi.fn()
  const restore = createChatRestoreController({
    conversation: chat,
    page: { epoch: 1, active: true },
    session: () => ({ key: 'session', ownerId: owner, cacheHistory: false }),
    windowScope,
    cache: () => createChatHistoryCache(),
    onLoading: () => undefined,
    onReady,
    // An error makes the test fail at once, so a disturbed opening can't pass by ending in one.
    onError: () => expect.unreachable(),
  })
  const started = restore.start()
  await vi.advanceTimersByTimeAsync(30)
  happen(chat)
  await seconds(5)
  await started
  expect(onReady).toHaveBeenCalledTimes(1)
  expect([restore.pending.value, chat.restoreState.value]).toEqual([false, 'ready'])
})

it('lets the newest messages be read before everything else is there', async () => {
  const server = createTestInterviewer()
  server.write('从前')
  await seconds(3)
  // Holds up one part of the restore for good, so the state stays 'loading'. The messages must be
  // readable through `readableHistory` meanwhile, while the regular list is still empty.
  server.api.fetchCreationDeliveries = () => new Promise(() => undefined)
  const chat = await open(server, { presentRecentBeforePrefix: () => true })
  expect(chat.restoreState.value).toBe('loading')
  expect(texts(chat.readableHistory.value?.rows ?? [])).toEqual(['从前', REPLY])
  expect(look(chat)).toEqual([])
})
