/*
 * Runs the story room against the service itself, called in this process, and checks how a told
 * story goes from its direction through its assets. The stubbed fetch, carry, hands requests to
 * the service, notes the commands and bends replies as the module variables say; beforeEach resets
 * those variables. Helpers build on one another: openPage, then openToldStory, openDraft and
 * openSummary, so a test starts at the stage it needs. Words told with tell go round the page,
 * which learns of them by reopening, by tellTurnEnd or by a fresh reading. Other trouble is
 * ordered through /dev/faults and has to be ordered before the step it should hit.
 */
import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, shallowRef, watch, type EffectScope } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { copies } from '@/api/own-changes'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import { messages } from '@/platform/messages/message-state'
import { answer } from '../../../../../service/index'
import { openAccountApp, type AccountApp } from '../../../../../tests/support/account-app'
import { savePendingDiscussion } from '../../chat/records/pending-discussions'
import type { VoiceOutboxEntry } from '../../chat/voice/outbox/voice-outbox-entry'
import { getVoiceOutboxEntry, putVoiceOutboxEntry } from '../../chat/voice/outbox/voice-outbox-records'
import type { AssetStage } from '../../project/creation-project'
import { createConversationRoom, type ConversationRoom } from '../conversation/conversation-room'
import { createVisit, type Visit } from '../visit/visit'
import { createStoryRoom, type StoryRoom } from './story-room'
import { tellStory } from './tell-story'

const ROOT = '/api/v1/creation'
const TOLD = ['我想讲讲我外婆，她在灯笼巷修伞。', '每次下雨，她都撑着一把红伞来接我。', '那把伞总是往我这边歪。']

let app: AccountApp
/**
 * Carry puts this into a header of every request it passes on. It is drawn anew before each test,
 * so it has to be set before the sign-in there.
 */
let world: string
let page: EffectScope | undefined
/** The commands that have left the phone, each with its id. */
let commands: string[]
/** How often the app has asked for anything. */
let requests: number
/** Changes what the server says of a story. */
let retell: ((project: Record<string, unknown>) => void) | undefined
/** The server begins a story only when its direction is certain. */
let beginsLate: boolean
/** So many readings of the direction don't know of it yet. */
let oldReadings: number
/** So many readings of a story don't know yet that it has begun. */
let oldStories: number
/** Nothing can be read of any story. */
let isStoryLost: boolean
/** What else happens to the story while its next commands to end a talk are on their way. */
let meanwhile: string[]

/**
 * Stands in for fetch and is also called directly by the helpers here. What a test orders itself
 * therefore lands in the same lists and counters as what the app sends, and meets the same changed
 * replies. The abort signal is taken out of the options, so an aborted request still runs to its
 * end.
 */
async function carry(address: string, { signal: _signal, ...init }: RequestInit = {}): Promise<Response> {
  const headers = new Headers(init.headers)
  headers.set('x-service-world', world)
  const request = new Request(address, { ...init, headers })
  if (address.endsWith('/commands')) {
    // Some bodies name their step `command` and others `action`; the default takes whichever is
    // there. The confirmation of a direction carries clientRequestId instead of requestId when
    // posted here by hand, so an id in the list is to be relied on only for bodies with a
    // requestId.
    const { action, command = action, requestId } = JSON.parse(String(init.body)) as Record<string, string>
    commands.push(`${command} ${requestId}`)
    // The change is made before the pause itself is answered, so the pause arrives with an
    // outdated version. One entry is used up per pause. A change that is itself a pause comes
    // through here again, but its entry has already been shifted out, so this doesn't go round in
    // circles.
    const other = command === 'pause' ? meanwhile.shift() : undefined
    if (other) await change(address, other)
  }
  // Thrown before the service is asked, so such a reading isn't counted in requests. Commands end
  // with /commands and still get through.
  if (isStoryLost && address.endsWith('/creation')) throw new TypeError('The connection broke')
  const response = await answer(request, { isLocal: true })
  requests += 1
  // A real fetch rejects with a TypeError when the connection fails, so an error response has to
  // be turned into one.
  if (response.type === 'error') throw new TypeError('The connection broke')
  // The dollar sign belongs to the second alternative alone: any address containing /loops
  // matches, and any that ends in deliveries.
  if (beginsLate && /\/loops|deliveries$/.test(address)) {
    const reply = await response.text()
    const isCertain = reply.includes('"phase":"confirmed"')
    // The body has been read as text by now and can't be read twice, so a new response is built
    // that takes status and headers from the old one. Until the phase is confirmed, the reply
    // loses its cards and its story id.
    return new Response(
      isCertain
        ? reply
        : reply.replace(/"cardRef":\[.*?\]/, '"cardRef":[]').replace(/"focusStoryId":".*?"/, '"focusStoryId":null'),
      response,
    )
  }
  // The question mark limits this to readings with a query; commands to a direction have none
  // after /loops. The service has already answered at this point, so only what the app hears is
  // old, not what has happened.
  if (address.includes('/loops?') && oldReadings > 0) {
    oldReadings -= 1
    return Response.json({ data: { loop: null } })
  }
  if (address.endsWith('/creation') && oldStories > 0) {
    oldStories -= 1
    return Response.json({ data: { project: null, notices: [] } })
  }
  if (!retell || !address.endsWith('/creation')) return response
  const reply = (await response.json()) as { data: { project: Record<string, unknown> } }
  // Changes the project in place within the real reply, so everything a test doesn't touch stays
  // as the service told it. This goes on for every reading of a story until retell is set back to
  // undefined.
  retell(reply.data.project)
  return Response.json(reply)
}

async function call(path: string, body?: object): Promise<Record<string, unknown>> {
  const headers = { Authorization: `Bearer ${getConsumerSession().getAccessToken()}` }
  const posted = { ...headers, 'Content-Type': 'application/json' }
  const order = body ? { headers: posted, method: 'POST', body: JSON.stringify(body) } : { headers }
  const reply = (await (await carry(`http://localhost${path}`, order)).json()) as { data?: object }
  // A reply without data becomes an empty object, so callers can take fields out of it and get
  // undefined instead of an error.
  return { ...reply.data }
}

/** Changes a story without this phone. */
async function change(address: string, action: string): Promise<void> {
  const path = new URL(address).pathname
  // The version is read immediately before the command, so this change is accepted and the version
  // that the phone still holds is the one left behind.
  const { project } = await call(path.replace('/commands', ''))
  const { version: expectedVersion } = project as { version: number }
  await call(path, { requestId: randomUUID(), expectedVersion, action, stage: 'background' })
}

interface Phone {
  visit: Visit
  room: ConversationRoom
  story: StoryRoom
  draft: { value: string }
  sent: string[]
}

/** Opens the page. What was open before is gone, as after a reload. */
async function openPage(): Promise<Phone> {
  // Stopping the scope ends the watchers and computed values of the page before. The session and
  // whatever is stored outside the scope stay, which is what the tests of reloads depend on.
  page?.stop()
  page = effectScope()
  const phone = page.run((): Phone => {
    const visit = createVisit()
    const draft = shallowRef('')
    const sent: string[] = []
    // The room and the story need each other. The room is made first and reaches the story through
    // functions, which must not be called before the story below has been assigned; restore is
    // therefore called after the scope has run.
    const room: ConversationRoom = createConversationRoom(visit, {
      listeners: tellStory(() => story),
      onRestored: (isLive) => story.restore(isLive),
    })
    const story = createStoryRoom(visit, room, {
      input: {
        draft: () => draft.value,
        clearDraft: () => void (draft.value = ''),
        // Keeps the words in a list instead of sending them to the chat, and reports success. The
        // draft must be empty afterwards, as the guard about unsent words looks at it.
        async sendDraft() {
          sent.push(draft.value)
          draft.value = ''
          return true
        },
      },
      beginTalk: () => undefined,
    })
    visit.activity.show()
    return { visit, room, story, draft, sent }
  })!
  await phone.room.restore()
  expect(phone.room.error.value).toBeNull()
  return phone
}

/** Gives the question of the server that the last reply has brought. */
async function tell(chatId: string | null, texts = TOLD, deliveryId?: string): Promise<string | undefined> {
  let reply = ''
  for (const text of texts) {
    const answered = deliveryId && { creationDeliveryRef: { deliveryId } }
    const message = { text, clientRequestId: randomUUID(), ...answered }
    const { streamPath } = await call(`${ROOT}/chats/${chatId}/messages`, message)
    const headers = { Authorization: `Bearer ${getConsumerSession().getAccessToken()}`, Accept: 'text/event-stream' }
    reply = await (await carry(`http://localhost${String(streamPath)}`, { headers })).text()
  }
  return /"currentDeliveryId":"(.*?)"/.exec(reply)?.[1]
}

beforeEach(async () => {
  app = openAccountApp()
  world = randomUUID()
  commands = []
  requests = 0
  retell = undefined
  beginsLate = false
  oldReadings = 0
  oldStories = 0
  isStoryLost = false
  meanwhile = []
  // The toast lives in module state and would otherwise still be there from the test before, where
  // a wait for a toast would end too early.
  messages.hideToast()
  vi.stubGlobal('fetch', carry)
  // The sign-in gives a refresh token, which is then exchanged for an access token. Only after
  // setSession do calls carry the new identity, so the setting of the interviewer comes last.
  const { refreshToken } = await call('/dev/sign-in?as=linwan')
  const { accessToken } = await call('/api/v1/auth/refresh', { refreshToken, clientChannel: 'native' })
  getConsumerSession().setSession({ accessToken: String(accessToken), refreshToken: String(refreshToken) })
  restoreLoginIdentity()
  await call('/dev/interviewer', { pace: 0, road: 'buttons' })
})
afterEach(() => {
  // The lag is module state of the service and would slow down the readings of the next test. Real
  // timers must be back for the same reason.
  copies.lagMs = 0
  vi.useRealTimers()
  page?.stop()
  page = undefined
  app.close()
})

/** The page, with a direction that can be confirmed. Every second story is gone through summary by summary. */
async function openToldStory(isReviewed = false): Promise<Phone> {
  const phone = await openPage()
  // Tells one story first, so that the one told below is the second and gets its summaries.
  if (isReviewed) {
    await phone.room.switchChat()
    await tell(phone.room.conversation.currentChatId.value)
  }
  await phone.room.switchChat()
  await tell(phone.room.conversation.currentChatId.value)
  // The words have gone round the page, so it is opened afresh to read the direction that has come
  // of them.
  const told = await openPage()
  expect(told.story.view.loop).toMatchObject({ display: { state: 'ready-to-confirm' }, direction: {} })
  return told
}

const statusOf = ({ story }: Phone, stage: AssetStage): string | undefined => story.project.value?.assets[stage]?.status

/** Waits for what the page does by itself. */
const until = (isSo: () => boolean): Promise<unknown> => vi.waitFor(() => expect(isSo()).toBe(true))

/**
 * Presses a button of the assets and waits until neither the story nor the guard is busy. The hash
 * is that of the draft the page holds at this moment, or undefined when there is none. Success
 * isn't implied: refused and lost commands end here too, so tests look at the status or the error
 * afterwards.
 */
async function act(phone: Phone, kind: string, stage: AssetStage): Promise<void> {
  const reviewedHash = phone.story.project.value?.assets[stage]?.draft?.hash
  phone.story.operations.assets.action(kind, stage, {
    reviewedHash,
    ...(stage === 'outline' && { confirmAllChapters: true }),
  })
  await until(() => !phone.story.isBusy.value && !phone.story.guard.isBusy.value)
}

it.each([0, 2])('finds the direction that has come of what was spoken, though %s answers are old', async (count) => {
  const { room, story } = await openPage()
  await room.switchChat()
  const chatId = room.conversation.currentChatId.value ?? ''
  await tell(chatId)
  // Shows that the page hasn't noticed the direction by itself; without this the test would also
  // pass if the end of the turn did nothing.
  expect(story.loop.value).toBeNull()
  // With 2, the first two readings answer that there is no direction, and the page has to ask a
  // third time without being told to.
  oldReadings = count
  room.conversation.tellTurnEnd({ messageId: 'voice', medium: 'voice', chatId, outcome: 'answered' })
  await until(() => story.view.loop?.display.state === 'ready-to-confirm')
})

it('leads by buttons from a talk to a confirmed outline, with a reload after each step', async () => {
  let phone = await openToldStory()
  phone.story.operations.loop.confirm()
  await until(() => statusOf(phone, 'direction') === 'confirmed')
  for (const stage of ['background', 'characters', 'method', 'outline'] as const) {
    phone = await openPage()
    // The method is begun with a command of its own name; the other three stages use generate_ and
    // the stage.
    await act(phone, stage === 'method' ? 'discuss_method' : `generate_${stage}`, stage)
    await until(() => statusOf(phone, stage) === 'draft')
    phone = await openPage()
    expect(phone.story.focusView.focusLabel).toMatch(/^正在讨论/)
    await act(phone, 'confirm_asset', stage)
    await until(() => statusOf(phone, stage) === 'confirmed')
    // Confirming an asset is followed by a pause that ends the talk about it. Reloading before the
    // focus is back at the interview would cut that second step off.
    await until(() => phone.story.project.value?.focus.mode === 'interview')
    expect(phone.story.error.value).toBeNull()
  }
})

it('confirms a direction once, however often somebody taps, and also when the answer is lost', async () => {
  const phone = await openToldStory()
  // The service carries out the command, but its answer gets lost. Carry notes a command before it
  // is answered, so a second sending would show in the list although the first one had worked.
  await call('/dev/faults', { path: `${ROOT}/loops/*`, method: 'POST', does: 'drop-answer', times: 1 })
  phone.story.operations.loop.confirm()
  phone.story.operations.loop.confirm()
  await until(() => statusOf(phone, 'direction') === 'confirmed')
  expect(commands.map((line) => line.split(' ')[0])).toEqual(['confirm_object'])
})

/** From now on every read is answered as things stood 0.8 seconds ago. */
async function lag(): Promise<void> {
  copies.lagMs = 1000
  // Goes through carry directly, as call can only read or post.
  const mood = { method: 'PUT', body: JSON.stringify({ mood: 'lagging' }) }
  await carry('http://localhost/dev/faults', { ...mood, headers: { 'Content-Type': 'application/json' } })
}

it('keeps the yes to a direction while the server still answers as things stood before', async () => {
  const { room, story } = await openToldStory()
  await lag()
  story.operations.loop.confirm()
  await until(() => story.loop.value?.phase === 'confirmed')
  const chatId = room.conversation.currentChatId.value ?? ''
  room.conversation.tellTurnEnd({ messageId: 'voice', medium: 'voice', chatId, outcome: 'answered' })
  // Nothing can be waited for when the point is that nothing changes. The 300 milliseconds give
  // the reading started above time to come in, and lie well within the lag of 1000, so what it
  // brings is still the old state.
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(story.loop.value?.phase).toBe('confirmed')
})

it('takes a text for the answer about the direction also in a new chat whose greeting was lost', async () => {
  await call('/dev/interviewer', { loopAsks: true })
  const { room, story } = await openPage()
  // Three lost readings are enough for the chat to end up as failed, as is checked below. The new
  // chat then stands without its greeting.
  await call('/dev/faults', { path: `${ROOT}/chats/*/messages`, method: 'GET', does: 'drop-request', times: 3 })
  await room.switchChat()
  const { conversation } = room
  expect(conversation.restoreState.value).toBe('failed')
  const token = conversation.beginInputIntent()
  // As the restoring has failed, the chat to write to comes from here and not from currentChatId.
  const { chatId } = await conversation.ensureInputChat(token)
  await tell(chatId)
  conversation.tellTurnEnd({ messageId: 'voice', medium: 'voice', chatId, outcome: 'answered' })
  await until(() => story.loop.value?.phase === 'awaiting_answer')
  const turn = { text: '留下那把红伞。', token, isCurrent: () => true, letGo: () => undefined }
  await until(() => story.subjects.subjectOf(turn)?.loopAnswer !== undefined)
})

it('offers no later asset while it is still to be read what the yes to a direction has begun', async () => {
  const phone = await openToldStory()
  const { view, operations, project } = phone.story
  const offered: (string | undefined)[] = []
  // Notes what the view offers at each change. The next asset counts as background when
  // backgroundNext is set, whatever the action beside it says.
  const stop = watch(
    () => view.loop,
    (loop) => offered.push(loop?.backgroundNext ? 'background' : loop?.display.action),
  )
  // The first two readings say there is no story although it has begun. If the page took that for
  // the truth, it might offer a later asset in between. The wait below gets five seconds, as
  // several readings have to pass.
  oldStories = 2
  operations.loop.confirm()
  await vi.waitFor(() => expect(project.value).not.toBeNull(), 5000)
  stop()
  expect(offered).not.toContain('generate-characters')
})

it('answers the tap on the next asset at once, and makes it once', async () => {
  const { story } = await openToldStory()
  story.operations.loop.confirm()
  await until(() => story.view.loop?.display.state === 'confirmed' && !story.view.loop.busy)
  commands = []
  // The slow reading keeps the first tap under way when the second one comes.
  await call('/dev/faults', { path: `${ROOT}/stories/*`, method: 'GET', does: 'answer-late', delayMs: 100, times: 1 })
  story.operations.loop.generateBackground()
  story.operations.loop.generateBackground()
  // Checked without waiting in between, so busy must be set within the tap itself and not after
  // the first answer.
  expect(story.view.loop?.busy).toBe(true)
  await until(() => story.project.value?.assets.background?.status === 'draft')
  expect(commands).toHaveLength(1)
})

it('hears the yes to a direction also while that is read again', async () => {
  const phone = await openToldStory()
  await call('/dev/faults', { path: `${ROOT}/stories/*`, method: 'GET', does: 'answer-late', delayMs: 100, times: 1 })
  phone.story.operations.loop.confirm()
  expect(phone.story.view.loop?.busy).toBe(true)
  // This reading overlaps with the confirmation, which is still held up by the slow answer. It
  // must not swallow the tap.
  await phone.story.recoverLoop()
  await until(() => statusOf(phone, 'direction') === 'confirmed')
})

/** The page, with a background that can be confirmed. */
async function openDraft(isReviewed = false): Promise<Phone> {
  const phone = await openToldStory(isReviewed)
  phone.story.operations.loop.confirm()
  await until(() => statusOf(phone, 'direction') === 'confirmed')
  await act(phone, 'generate_background', 'background')
  await until(() => statusOf(phone, 'background') === 'draft')
  // Forgets what led here, so that commands[0] is the first command of the test itself.
  commands = []
  return phone
}

/**
 * Breaks the next post to a story. With drop-request the service doesn't hear of it; with
 * drop-answer it does the work and the reply is lost. To the phone both look alike, so the app has
 * to find out which it was.
 */
const breakCommand = (does: 'drop-answer' | 'drop-request'): Promise<unknown> =>
  call('/dev/faults', { path: `${ROOT}/stories/*`, method: 'POST', does, times: 1 })

const standing = ({ story }: Phone) => ({ error: story.error.value, retry: story.retryLabel.value })

it('confirms the direction of a second story, and says nothing there of the first one', async () => {
  const first = (await openDraft()).story.focusedStoryId.value
  beginsLate = true
  const { story } = await openToldStory()
  // The first story has a draft waiting for a yes, and beginsLate hides which story the new
  // direction belongs to. Nothing may be filled in from the first story meanwhile.
  expect([story.focusedStoryId.value, story.view.stageAdvance]).toEqual([null, null])
  story.operations.loop.confirm()
  await until(() => story.loop.value?.phase === 'confirmed')
  await until(() => story.project.value?.storyId === story.loopStoryId.value)
  expect(story.loopStoryId.value).not.toBe(first)
})

it('shows how far another phone has led the story, as soon as the chat is read again', async () => {
  const phone = await openToldStory()
  const { id, stateVersion } = phone.story.loop.value ?? {}
  // Posted as another device would do it, with its own request id and the version this page has
  // read. The page isn't told and has to learn it from the chat.
  await call(`${ROOT}/loops/${id}/commands`, { command: 'confirm_object', clientRequestId: 'other', stateVersion })
  await phone.room.conversation.refreshLatest()
  await vi.waitFor(() => expect(statusOf(phone, 'direction')).toBe('confirmed'), { timeout: 4000 })
})

it('finds out by itself that a confirmation has taken effect whose answer was lost, and calls it no failure', async () => {
  const phone = await openDraft()
  const told: unknown[] = []
  // A sync watcher also catches an error that is shown and taken back within the same tick, which
  // a look at the end would miss.
  watch(phone.story.error, (text) => void (text && told.push(text)), { flush: 'sync' })
  await breakCommand('drop-answer')
  await act(phone, 'confirm_asset', 'background')
  await until(() => phone.story.project.value?.focus.mode === 'interview')
  expect({ ...standing(phone), told }).toEqual({ error: null, retry: null, told: [] })
  // One confirm although its answer was lost, then the pause that ends the talk. A second confirm
  // would mean that the command was sent again instead of its effect being read.
  expect(commands.map((line) => line.split(' ')[0])).toEqual(['confirm', 'pause'])
})

const OUTDATED = '项目已有新版本，请确认后按最新版本继续这次修改。'
// One change makes the first pause outdated and the second try goes through. Two changes spoil
// both tries: the talk stays open, mode creation, and the person is asked. When the change is
// itself a pause, the talk is already over and that counts as success.
it.each([
  { changes: ['assess_readiness'], typed: '', mode: 'interview', error: null },
  { changes: ['assess_readiness'], typed: '还有一句', mode: 'interview', error: null },
  { changes: ['assess_readiness', 'assess_readiness'], typed: '', mode: 'creation', error: OUTDATED },
  // Another phone has ended it.
  { changes: ['pause'], typed: '', mode: 'interview', error: null },
])('ends the talk about what was confirmed during $changes, with $typed unsent', async (given) => {
  const phone = await openDraft()
  const { story, draft } = phone
  meanwhile = given.changes
  const confirmed = act(phone, 'confirm_asset', 'background')
  // Act has pressed the button before it first waits, so the words are typed after the
  // confirmation began. They can hold up the pause that follows, but not the confirmation.
  draft.value = given.typed
  await confirmed
  if (given.typed) story.clearUnsent()
  await until(() => !story.guard.isBusy.value)
  expect([story.project.value?.focus.mode, story.error.value]).toEqual([given.mode, given.error])
  expect(story.guard.message.value).toBeNull()
})

// A refusal with 409, 404 or 422 is a definite answer, and sending the same again isn't offered.
// After 503 it is, as the command may work later.
it.each<[status: number, code: string | undefined, error: string, retry: string | null]>([
  [409, 'creation_assets_conflict', '当前内容已有变化，请重新查看最新内容后再确认。', null],
  [404, 'creation_story_not_found', '刚才的创作操作没有完成，已保留当前内容。', null],
  [422, 'creation_prerequisite', '请先确认上一阶段，再继续生成。', null],
  [503, 'creation_unavailable', '创作服务暂时不可用，稍后可重读状态。', '重试本次操作'],
])('after the answer %d %s to a confirmation says %s, and offers %s', async (status, code, error, retry) => {
  const phone = await openDraft()
  const fault = { path: `${ROOT}/stories/*`, method: 'POST', does: 'refuse', status, code, times: 1 }
  await call('/dev/faults', fault)
  await act(phone, 'confirm_asset', 'background')
  expect(standing(phone)).toEqual({ error, retry })
})

it('sends what never arrived again under its own id, also after a reload', async () => {
  let phone = await openDraft()
  await breakCommand('drop-request')
  await act(phone, 'confirm_asset', 'background')
  const failed = { error: '刚才的创作操作没有完成，已保留当前内容。', retry: '重试本次操作' }
  expect(standing(phone)).toEqual(failed)
  // The command and its id have to outlive the page: the scope that sent it is gone, and yet the
  // retry below must use the same id.
  phone = await openPage()
  await until(() => phone.story.error.value !== null)
  expect(standing(phone)).toEqual({ ...failed, error: '上次创作操作尚未确认，请重读状态后重试。' })
  phone.story.operations.assets.retry()
  await until(() => phone.story.project.value?.focus.mode === 'interview')
  expect(statusOf(phone, 'background')).toBe('confirmed')
  expect(standing(phone)).toEqual({ error: null, retry: null })
  // Compares command and id in one go. With a new id, the same confirmation would be a different
  // request to the service.
  expect(commands[0]).toBe(commands[1])
})

it('offers no step that was taken long ago while the story is still being read', async () => {
  const { story } = await openDraft()
  story.forget()
  const offered: unknown[] = []
  // Sync again, so that a step offered for a moment is caught too. The list shows that the loop
  // goes from none to no action at all, and that the next step is then offered by stageAdvance.
  watch(
    () => story.view.loop?.display.action,
    (action) => offered.push(action),
    { flush: 'sync' },
  )
  await story.restore(() => true)
  expect(offered).toEqual(['none', undefined])
  expect(story.view.stageAdvance?.action).toBe('确认故事背景')
})

/** Says something in the chat, as far as the story is told of it: the words themselves go another way. */
function say({ room, story }: Phone, text: string): void {
  const { conversation } = room
  const token = conversation.beginInputIntent()
  const isCurrent = (): boolean => conversation.isInputIntentCurrent(token)
  const turn = { text, token, isCurrent, letGo: () => undefined }
  const subject = story.subjects.subjectOf(turn)?.creationDiscussion
  // Without a subject the listener would have nothing to confirm, and the waits of the tests would
  // fail far from the cause.
  if (!subject) throw new Error('It is about nothing')
  const identity = { userMessageEventId: randomUUID(), messageSeq: 9 }
  const inputTicket = { attemptId: randomUUID() }
  const sessionId = conversation.currentChatId.value ?? ''
  const intent = { ...subject, text, chatClientRequestId: randomUUID(), identity, sessionId, inputTicket }
  savePendingDiscussion(conversation.principalUserId.value, intent)
  const writeLease = conversation.createWriteLease(token)
  story.listeners.onCreationMessageIdentity({
    intent,
    identity,
    text,
    inputTicket,
    sessionId,
    writeLease,
    creationStage: subject.stage,
  })
}

/** A summary can be said yes to once it is there. */
async function openSummary(): Promise<Phone> {
  const phone = await openDraft(true)
  const { assetRevisionId } =
    phone.story.project.value?.reviewLedger?.items.find(({ stage }) => stage === 'background') ?? {}
  phone.story.operations.review.prepare('background', assetRevisionId ?? '')
  // The script of a summary is empty until it has been prepared. Only then can a yes refer to it,
  // and the story must also have stopped being busy.
  await until(() => phone.story.project.value?.assets.background?.draft?.script !== '')
  await until(() => !phone.story.isBusy.value)
  commands = []
  return phone
}

it('confirms a summary by saying so, and asks the same once more when nobody knows whether it was heard', async () => {
  const phone = await openSummary()
  await breakCommand('drop-request')
  say(phone, '确认这条。')
  await until(() => phone.story.error.value !== null)
  expect(standing(phone)).toEqual({ error: '确认结果暂不确定，请重读状态后重试本次确认。', retry: '重读状态' })
  phone.story.operations.review.retry()
  await until(() => statusOf(phone, 'background') === 'confirmed')
  expect(standing(phone)).toEqual({ error: null, retry: null })
  // Though the button speaks of reading again, the retry also sends the confirmation once more,
  // under the same id, as the reading shows that it hasn't taken effect.
  expect(commands[0]).toBe(commands[1])
})

it('turns to another asset only when nothing unsent is left behind, and the story is still where it was', async () => {
  const phone = await openDraft()
  const { story, draft, sent } = phone
  draft.value = '还有一句'
  story.operations.assets.action('continue_interview', 'background')
  expect(story.guardView.inputGuardMessage).toBe('还有没发出去的内容，先发送或清空，再切换讨论对象。')
  // The step is held back before anything leaves the phone.
  expect(commands).toEqual([])
  story.sendUnsent()
  await until(() => story.project.value?.focus.mode === 'interview')
  expect([sent, draft.value, story.guardView.inputGuardMessage]).toEqual([['还有一句'], '', null])

  draft.value = '另一句'
  story.operations.assets.action('resume_creation', 'background')
  // Written out instead of using change, as the stage is the direction here and change sends the
  // background. The story thus moves away from where it was when the step was held back.
  await call(`${ROOT}/stories/${story.focusedStoryId.value}/creation/commands`, {
    requestId: randomUUID(),
    expectedVersion: story.project.value?.version,
    action: 'resume',
    stage: 'direction',
  })
  await story.refresh()
  // The command just posted went through carry and stands in the list, so it has to be taken out
  // before the app is judged.
  commands = []
  story.clearUnsent()
  await until(() => !story.guard.isBusy.value)
  // The held step was meant for the story as it stood. Since it has moved, clearing does neither:
  // the words stay and no command goes out.
  expect([draft.value, commands]).toEqual(['另一句', []])
})

it.each([0, 1])('closes the question about unsent words once the next asset is being made (pace %d)', async (pace) => {
  const phone = await openToldStory()
  const { story, draft, sent } = phone
  story.operations.loop.confirm()
  await until(() => statusOf(phone, 'direction') === 'confirmed')
  await call('/dev/interviewer', { pace })
  // What is being made has begun, however long it takes to hear more of it.
  if (pace > 0) await call('/dev/faults', { path: `${ROOT}/stories/*`, method: 'GET', does: 'hang' })
  draft.value = '还有一句'
  story.operations.assets.action('generate_background', 'background', {})
  story.sendUnsent()
  await until(() => sent.length === 1 && !story.guard.isBusy.value)
  expect(story.guard.message.value).toBeNull()
  // No generation at all counts as completed, so with pace 0 it doesn't matter whether the
  // finished one is still listed.
  expect(story.project.value?.generation?.status ?? 'completed').toBe(pace === 0 ? 'completed' : 'running')
})

it('keeps the question about unsent words when the step was refused, and says why', async () => {
  const phone = await openDraft()
  const { story, draft } = phone
  draft.value = '还有一句'
  story.operations.assets.action('continue_interview', 'background', {})
  // Can be set after the action, as the unsent words have kept the command back so far. It strikes
  // when clearUnsent lets the step go.
  await call('/dev/faults', { path: `${ROOT}/stories/*`, method: 'POST', does: 'refuse', status: 422, times: 1 })
  story.clearUnsent()
  await until(() => commands.length === 1 && !story.guard.isBusy.value)
  const inputGuardMessage = '刚才的创作操作没有完成，已保留当前内容。'
  // The words are gone, yet the step hasn't been taken. The message now carries the reason, and
  // the same button tries the step again, this time without the fault.
  expect(story.guardView).toMatchObject({ inputGuardMessage, inputGuardCleared: true })
  story.clearUnsent()
  await until(() => story.project.value?.focus.mode === 'interview' && !story.guard.isBusy.value)
  expect(story.guard.message.value).toBeNull()
})

it('lets people read, also later, why their yes to a direction does not count', async () => {
  const { story } = await openToldStory()
  const code = 'creation_loop_answered_by_other_device'
  await call('/dev/faults', { path: `${ROOT}/loops/*/commands`, does: 'refuse', status: 409, code })
  story.operations.loop.confirm()
  const text = '这个问题已经在其它设备上回答过了，请看最新状态。'
  await vi.waitFor(() => expect(messages.state.toast).toMatchObject({ text, isFailure: true }))
})

it.each(['confirm', 'generateBackground'] as const)(
  'says that the story could not be read for its next step (%s), and takes it with the next tap',
  async (step) => {
    const told = await openToldStory()
    if (step === 'generateBackground') {
      told.story.operations.loop.confirm()
      await until(() => statusOf(told, 'direction') === 'confirmed')
    }
    // Set before the page opens, so it starts without having read the story even once. The room
    // itself still restores, as openPage checks.
    isStoryLost = true
    const phone = await openPage()
    const { operations, view } = phone.story
    operations.loop[step]()
    // The tap has to let go of busy after failing, or the second tap would be ignored as one too
    // many.
    await until(() => view.loop?.busy === false && messages.state.toast !== undefined)
    expect(messages.state.toast).toMatchObject({ text: '刚才没连上，请再试一次。', isFailure: true })
    isStoryLost = false
    operations.loop[step]()
    // Any status will do, since both were undefined before: the direction as no story had begun,
    // the background as nothing had been made.
    await until(() => statusOf(phone, step === 'confirm' ? 'direction' : 'background') !== undefined)
  },
)

it.each([
  ['确认这条。', 'confirmed'],
  ['我再想想。', 'draft'],
])('lets a summary be confirmed aloud: %s leaves it %s', async (transcript, status) => {
  const { story, room } = await openSummary()
  const { conversation } = room
  // The intent has to begin before intentNow is asked below, so that what is remembered for the
  // recording belongs to the current input.
  conversation.beginInputIntent()
  const clientRequestId = randomUUID()
  const entry: VoiceOutboxEntry = {
    clientRequestId,
    voiceMessageId: randomUUID(),
    chatId: conversation.currentChatId.value ?? '',
    stage: 'awaiting-history',
    filePath: 'take.wav',
    filename: 'take.wav',
    mimeType: 'audio/wav',
    durationMs: 900,
    recordedAt: 1,
    updatedAt: 1,
    attempts: 1,
    review: story.spokenReviews.intentNow(),
    transcript,
    userMessageEventId: randomUUID(),
    inputTicket: { attemptId: clientRequestId },
  }
  // The entry must be stored before it is handed off, as the mark that it has been handed off is
  // read back from the store.
  putVoiceOutboxEntry(conversation.principalUserId.value, entry)
  story.spokenReviews.handOff(entry)
  // In the case that leaves the summary a draft, the status is already draft, so the check below
  // would pass at once. Waiting for busy to end gives a wrong confirmation the chance to show.
  await until(() => !story.isBusy.value)
  await until(() => story.project.value?.assets.background?.status === status)
  const kept = getVoiceOutboxEntry(conversation.principalUserId.value, clientRequestId)
  expect(kept?.reviewIntentHandedOff).toBe(true)
})

it('shows what was confirmed also when somebody has said something else meanwhile', async () => {
  const phone = await openSummary()
  await call('/dev/faults', { path: `${ROOT}/stories/*`, method: 'POST', does: 'answer-late', delayMs: 100, times: 1 })
  say(phone, '确认这条')
  await until(() => commands.length === 1)
  // Makes the token of the yes outdated while its answer is still 100 milliseconds away. The
  // confirmation has been sent all the same, so its result has to be shown.
  phone.room.conversation.beginInputIntent()
  await until(() => statusOf(phone, 'background') === 'confirmed')
  expect(standing(phone)).toEqual({ error: null, retry: null })
})

it('confirms a summary anew on the newest version when it could not be taken up', async () => {
  const phone = await openSummary()
  await breakCommand('drop-request')
  say(phone, '确认这一条')
  await until(() => phone.story.error.value !== null)
  const requestId = commands[0]?.split(' ')[1]
  // The id ties the failure to the lost command. Reading it, the app knows that this very
  // confirmation has failed, and offers a new one instead of sending the old one again.
  retell = (project) => {
    const error = { code: 'invalid_json', message: 'broken' }
    Object.assign(project, { generation: { requestId, status: 'failed', stage: 'background', error } })
  }
  phone.story.operations.review.retry()
  await until(() => phone.story.retryLabel.value === '按最新版本继续这次修改')
  expect(phone.story.error.value).toBe('故事背景暂时没有整理好，可以重试。')
  // Meanwhile the talk has turned to something else.
  retell = (project) => void Object.assign(project, { focus: { mode: 'interview', stage: 'background' } })
  phone.story.operations.review.retry()
  await until(() => commands.length === 3)
  // Otherwise the changed focus would be told in every reading to come, and the page wouldn't hear
  // how things really stand.
  retell = undefined
  await until(() => statusOf(phone, 'background') === 'confirmed')
  expect(commands.map((line) => line.split(' ')[0])).toEqual(['confirm_item', 'resume', 'confirm_item'])
  expect(commands[2]).not.toBe(commands[0])
  expect(standing(phone)).toEqual({ error: null, retry: null })
})

it('asks for nothing while the phone is locked, and stands right after one look', async () => {
  const phone = await openToldStory()
  phone.story.operations.loop.confirm()
  await until(() => statusOf(phone, 'direction') === 'confirmed')
  // Timeouts stay real, so delays by setTimeout still pass. Intervals and the date move together:
  // the 60 seconds below count for polling and also for code in this process that looks at the
  // date.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  await call('/dev/interviewer', { pace: 1 })
  await act(phone, 'generate_background', 'background')
  expect(phone.story.view.standing).toMatchObject({ text: '正在生成，状态会自动更新。', isMaking: true })
  phone.visit.activity.hide()
  phone.story.rest()
  // Set to zero only after the page has been put to rest, so requests under way before that and
  // already answered don't count.
  requests = 0
  await vi.advanceTimersByTimeAsync(60_000)
  expect(requests).toBe(0)
  phone.visit.activity.show()
  await phone.room.restore()
  // Checked without until: the draft has to be there once restore has returned, not some readings
  // later.
  expect(statusOf(phone, 'background')).toBe('draft')
  expect(standing(phone)).toEqual({ error: null, retry: null })
})

it('tells of a story that could not be read only where it is looked at', async () => {
  const { story } = await openDraft()
  // Strikes the next request to a story and then stops, so the second refresh succeeds and has to
  // take the error away.
  await call('/dev/faults', { path: `${ROOT}/stories/*`, does: 'drop-request', times: 1 })
  await story.refresh()
  expect(story.view.standing).toBeNull()
  expect(story.view.assets.error).toBe('创作服务暂时不可用，稍后可重读状态。')
  await story.refresh()
  expect(story.view.assets.error).toBeNull()
})

it('reads a story by itself that could not be read after a remark', async () => {
  const phone = await openDraft()
  const { story, room } = phone
  // Faked only after the draft is ready, so the repeated reading can be brought about by moving
  // the clock and not by waiting five real seconds.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const chatId = room.conversation.currentChatId.value ?? ''
  await tell(chatId, ['门口还有一只橘猫。'])
  isStoryLost = true
  room.conversation.tellTurnEnd({ messageId: 'remark', medium: 'text', chatId, outcome: 'answered', result: {} })
  await until(() => story.readFailure.value !== null)
  // Must be lifted before the clock moves on, or the reading made by itself would fail again.
  isStoryLost = false
  await vi.advanceTimersByTimeAsync(5000)
  await until(() => JSON.stringify(story.project.value?.assets.background).includes('橘猫'))
  expect(story.readFailure.value).toBeNull()
})

it('takes a yes in the chat that meets a remark on its way into the text', async () => {
  const phone = await openDraft()
  // The page isn't told of the remark, so it says yes to a text that the service is about to
  // change. The confirmed text has to contain the remark.
  await tell(phone.room.conversation.currentChatId.value, ['门口还有一只橘猫。'])
  phone.story.operations.advanceStage()
  await until(() => statusOf(phone, 'background') === 'confirmed')
  expect(JSON.stringify(phone.story.project.value?.assets.background)).toContain('橘猫')
  expect(phone.story.error.value).toBeNull()
})

it('tells after a reload that something could not be made, and lets it be made again', async () => {
  let phone = await openToldStory()
  phone.story.operations.loop.confirm()
  await until(() => statusOf(phone, 'direction') === 'confirmed')
  await call('/dev/interviewer', { pace: 1 })
  await act(phone, 'generate_background', 'background')
  // Remembered before the next act, which may add commands of its own.
  const requestId = commands.at(-1)?.split(' ')[1]
  await act(phone, 'continue_interview', 'background')
  expect(standing(phone)).toEqual({ error: '正在生成，状态会自动更新。', retry: '重读状态' })
  retell = (project) => {
    const error = { code: 'invalid_json', message: 'broken' }
    Object.assign(project, { generation: { requestId, status: 'failed', stage: 'background', error } })
  }
  phone = await openPage()
  // The failure is in the reading of the story with the same id as the command, so the page can
  // tell of it after the reload. Making it again must use a new id, as the old one stands for the
  // failed attempt.
  await until(() => phone.story.error.value !== null)
  expect(standing(phone)).toEqual({ error: '故事背景暂时没有整理好，可以重试。', retry: null })
  await act(phone, 'generate_background', 'background')
  expect(commands.at(-1)).not.toContain(requestId)
})

it.each(['sendUnsent', 'clearUnsent'] as const)('holds nobody up for long when a yes is refused (%s)', async (goOn) => {
  const phone = await openSummary()
  const { story, draft } = phone
  draft.value = '确认这条'
  story.operations.assets.action('continue_interview', 'background')
  // The step stays held back although the draft is empty again, as if the words had been sent in
  // the usual way.
  draft.value = ''
  const fault = { path: `${ROOT}/stories/*`, method: 'POST', does: 'refuse', status: 409, times: 1 }
  await call('/dev/faults', fault)
  say(phone, '确认这条')
  // The yes is still being confirmed, so the held step waits for its outcome. The refusal stops
  // it: the list holds confirm_item alone and no pause has followed.
  story.sendUnsent()
  await until(() => story.error.value !== null && !story.guard.isBusy.value)
  expect(commands.map((line) => line.split(' ')[0])).toEqual(['confirm_item'])
  expect(story.project.value?.focus.mode).toBe('creation')
  // Once the refusal was shown, the step goes on without the message.
  story[goOn]()
  await until(() => story.project.value?.focus.mode === 'interview')
  expect(story.guard.message.value).toBeNull()
})

it('shows nothing more of a story that its teller has left while it was being confirmed', async () => {
  const phone = await openSummary()
  const { story } = phone
  await call('/dev/faults', { path: `${ROOT}/stories/*`, method: 'POST', does: 'answer-late', delayMs: 100, times: 1 })
  say(phone, '确认这条')
  await until(() => commands.length === 1)
  story.turnTo({ storyId: randomUUID(), chatId: phone.room.conversation.currentChatId.value })
  // Slower than the confirmation, 300 against 100 milliseconds, so the old story's answer comes in
  // while the new one is still being read. The new id is random and belongs to no story, so
  // anything shown at the end would be left over from the old one.
  await call('/dev/faults', { path: `${ROOT}/stories/*`, method: 'GET', does: 'answer-late', delayMs: 300, times: 1 })
  await story.refresh()
  expect(story.project.value).toBeNull()
})
