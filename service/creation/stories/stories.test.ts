// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { beforeEach, expect, it } from 'vitest'
import { decodeChat, decodeMessageRequest, decodeStartedTurn } from '@/features/create/chat/api/chat-records'
import { decodeCreationDeliveryState } from '@/features/create/chat/creation-delivery-decode'
import { decodePointsShortfall } from '@/features/create/billing/points-shortfall'
import { decodeCreationTask, decodeInboxPage } from '@/features/create/stories/inbox/inbox-decode'
import { EMPTY_INBOX } from '@/features/create/stories/inbox/inbox-merge'
import { decodeCreationProject, type CreationProject } from '@/features/create/project/creation-project'
import { answer } from '../../index'

const ROOT = '/api/v1/creation'
/**
 * The title expected in the inbox below, 外婆的红伞, joins the person in the first message with the
 * thing in the second.
 */
const TOLD = ['我想讲讲我外婆，她在灯笼巷修伞。', '小时候每次下雨，她都撑着一把红伞来接我。', '那把伞总是往我这边歪。']
interface Reply {
  data?: Record<string, unknown>
  error?: { code: string }
}

/**
 * Drawn anew before each test and sent with each request, so that chats and points of one test
 * don't turn up in the next.
 */
let world: string
let token: string

/**
 * With a body this is a POST, without one a GET. A refusal is returned as its code under refused
 * and not thrown, so a test can compare it like other data.
 */
async function ask(path: string, body?: object): Promise<Record<string, unknown>> {
  const headers = { 'x-service-world': world, Authorization: `Bearer ${token}` }
  // An empty object still counts as a body, which is how the call to generate becomes a POST with
  // nothing to tell.
  const content = body && {
    method: 'POST',
    body: JSON.stringify(body),
    headers: { ...headers, 'Content-Type': 'application/json' },
  }
  const request = new Request(`http://localhost${path}`, { headers, ...content })
  const reply = (await (await answer(request, { isLocal: true })).json()) as Reply
  return reply.data ?? { refused: reply.error?.code }
}

/**
 * The pace and the road are set for the world first, so that the chat is opened under them.
 */
async function openChat(road: string): Promise<string> {
  await ask('/dev/interviewer', { pace: 0, road })
  return decodeChat(await ask(`${ROOT}/chats`, { operation: 'new', conversationId: randomUUID() })).chatId
}

/** Says something, and gives the end of the reply. */
async function say(chatId: string, text: string, carried: object = {}) {
  // The same id is used again below to find the record of this message, so it has to be kept.
  const clientRequestId = randomUUID()
  const started = decodeStartedTurn(
    await ask(`${ROOT}/chats/${chatId}/messages`, { text, clientRequestId, ...carried }),
  )
  const headers = { 'x-service-world': world, Authorization: `Bearer ${token}` }
  const stream = new Request(`http://localhost${started.streamPath}`, { headers })
  // Reads the stream to its end, so that the reply is over before its record is asked for.
  await (await answer(stream, { isLocal: true })).text()
  return decodeMessageRequest(await ask(`${ROOT}/chats/${chatId}/message-requests/${clientRequestId}`))
}

/**
 * Fails the test at once when the reply holds no project, so callers needn't check for null.
 */
const read = async (path: string): Promise<CreationProject> =>
  decodeCreationProject((await ask(path)).project) ?? expect.fail('There is no project')

beforeEach(async () => {
  world = randomUUID()
  // ask sends the token each time, so the one from the last test is cleared before the sign-in.
  token = ''
  const { refreshToken } = await ask('/dev/sign-in?as=linwan')
  token = String((await ask('/api/v1/auth/refresh', { refreshToken, clientChannel: 'native' })).accessToken)
})

it('leads from three messages by buttons to a story that can be read', async () => {
  const chatId = await openChat('buttons')
  // The third message is sent apart from these two because its receipt is the one that is looked
  // at.
  for (const text of TOLD.slice(0, 2)) await say(chatId, text)
  expect((await say(chatId, TOLD[2] ?? '')).receipt?.materialAssessment).toMatchObject({ status: 'sufficient' })
  const { loop } = (await ask(`${ROOT}/loops?kind=story_direction`)) as { loop: Record<string, unknown> }
  expect(loop).toMatchObject({ phase: 'ready_to_confirm' })
  const storyId = String((loop.cardRef as { storyId: string }[])[0]?.storyId)
  // The version is the one just read with the loop, so the command confirms the state that was
  // checked above.
  const confirm = { command: 'confirm_object', clientRequestId: 'c1', stateVersion: loop.stateVersion }
  await ask(`${ROOT}/loops/${String(loop.id)}/commands`, confirm)

  const path = `${ROOT}/stories/${storyId}/creation`
  // Reads the version anew before each command, since the command before may have moved it on.
  const run = async (action: string, stage: string, more: object = {}) => {
    const { version: expectedVersion } = await read(path)
    return ask(`${path}/commands`, { requestId: randomUUID(), expectedVersion, action, stage, ...more })
  }
  // Each stage is entered first, then its draft is read, and the hash of just that draft is
  // confirmed. Reading the draft before entering could miss it.
  for (const stage of ['background', 'characters', 'method', 'outline'] as const) {
    await run('enter', stage)
    const draft = (await read(path)).assets[stage]?.draft
    await run('confirm', stage, { reviewedHash: draft?.hash })
  }
  // The outline is confirmed already, and a hash that isn't its own is refused. The check of
  // readiness that follows shows that the refusal undid nothing.
  expect((await run('confirm', 'outline', { reviewedHash: 'an older one' })).refused).toBe('creation_assets_conflict')
  expect((await read(path)).readiness.ready).toBe(true)
  await ask(`${ROOT}/stories/${storyId}/generate`, {})
  const { items } = (await ask(`${ROOT}/story-inbox`)) as { items: { assetId: string; title: string }[] }
  expect(items).toMatchObject([{ title: '外婆的红伞', confirmationState: 'unconfirmed' }])
  const { chapters } = await ask(`/api/v1/novels/${items[0]?.assetId}/chapters`)
  expect(chapters).toHaveLength(7)
  const { items: news } = (await ask('/api/v1/notifications?limit=100')) as { items: object[] }
  // Looks at the last entry of the list, which must point to the same asset as the inbox and be
  // unread.
  expect(news.at(-1)).toMatchObject({ resourceRef: items[0]?.assetId, payload: { type: 'novel_ready' }, readAt: null })
})

it('presents one asset after the other in the talk, changes what is refused, and is approved once', async () => {
  const chatId = await openChat('talk')
  let last = await say(chatId, TOLD[0] ?? '')
  for (const text of TOLD.slice(1)) last = await say(chatId, text)
  // One correction and five times yes: the direction is refused, changed and agreed to, and four
  // more answers remain for background, characters, method and outline.
  const answers = ['不对，伞是我妈妈买的', '对', '对', '对', '对', '对']
  for (const text of answers) {
    const state = decodeCreationDeliveryState(last.receipt?.creationDeliveryState)
    // Each answer names the delivery that the last receipt brought, so last has to be replaced in
    // each round. When no delivery was found, null is sent.
    const deliveryId = state?.status === 'found' ? state.currentDeliveryId : null
    last = await say(chatId, text, { creationDeliveryRef: { deliveryId } })
  }
  const { focusStoryId } = await ask(`${ROOT}/chats/${chatId}/creation-deliveries`)
  const path = `${ROOT}/stories/${String(focusStoryId)}/creation`
  const project = await read(path)
  // The correction from the first answer must have reached the script that was confirmed, not just
  // a draft.
  expect(project.assets.direction?.confirmed?.script).toContain('伞是我妈妈买的')
  // The contract is tied to the project version read after the last yes. The calls below build on
  // each other: the contract gives the handoff id, and preparing that handoff gives the offer id
  // that the approval needs.
  const contract = { sessionId: chatId, expectedVersion: project.version }
  const { nativeWritingProposalRef } = await ask(`${path}/writing-contract`, contract)
  const { nativeHandoffId } = nativeWritingProposalRef as { nativeHandoffId: string }
  const { offerId } = await ask(`${ROOT}/novel-generations/prepare`, { nativeHandoffId })
  const approval = { nativeHandoffId, offerId, clientRequestId: 'yes' }
  const first = await ask(`${ROOT}/novel-generations/approve`, approval)
  // The same approval with the same request id gives the same task, as when a client repeats a
  // call whose reply it lost.
  expect(await ask(`${ROOT}/novel-generations/approve`, approval)).toMatchObject({ taskId: first.taskId })
  const handoff = await ask(`${ROOT}/novel-generations/native-handoffs/${nativeHandoffId}`)
  expect(handoff).toMatchObject({ status: 'done', attempt: { billingStatus: 'settled' } })
})

/** Tells everything, and gives the chat with the invitation to have it written. */
async function endInterview() {
  const chatId = await openChat('interview')
  for (const text of TOLD) await say(chatId, text)
  // The action serves as its own request id, so the two actions differ in it, but the same action
  // sent twice would count as one request.
  const act = (action: string) => ask(`${ROOT}/chats/${chatId}/m2`, { action, clientRequestId: action })
  expect(await act('ask')).toMatchObject({ m2: { status: 'awaiting_confirmation' } })
  await act('finish_and_organize')
  // Read only after the interview is finished, when the invitation is there.
  const { m2 } = (await ask(`${ROOT}/chats/${chatId}/m2`)) as { m2: { architectInvitationId: string } }
  return { chatId, architectInvitationId: m2.architectInvitationId }
}

it('ends an interview, and goes on in a chat about the story', async () => {
  const { chatId, architectInvitationId } = await endInterview()
  // The invitation id is what sets this message apart from plain talk: the record that comes back
  // holds a task and a second chat.
  const request = await say(chatId, '开始吧', { architectInvitationId })
  expect(request.creationTask).toMatchObject({ publicChatId: chatId, foregroundStatus: 'ready' })
  expect(request.foregroundChat).toMatchObject({ activePreset: 'novel-architect' })
  const { completedCreationTaskIds } = await ask(`${ROOT}/story-inbox`)
  expect(completedCreationTaskIds).toHaveLength(1)

  // The talk is listed once, and by its first chat.
  await say(await openChat('other'), '我想讲讲我爷爷。')
  const { chatId: writingChatId } = request.foregroundChat as { chatId: string }
  // Speaks in the second chat after another talk was opened, so that the order of the list is put
  // to the test.
  await say(writingChatId, '还有一件事')
  const { items } = (await ask(`${ROOT}/chats`)) as { items: { chatId: string }[] }
  // Keeps both ids of the talk, so a second listing or one under the writing chat would show up
  // here.
  expect(items.map((item) => item.chatId).filter((id) => id === chatId || id === writingChatId)).toEqual([chatId])
  // The newest message was in the writing chat, yet it is the first chat that moves to the top.
  expect(items[0]?.chatId).toBe(chatId)
})

it('begins a story by itself once there are points for it', async () => {
  const { chatId, architectInvitationId } = await endInterview()
  // Lowered only now, so that the interview itself isn't held up and the shortfall appears with
  // the invitation.
  await ask('/dev/interviewer', { points: 12 })
  const refused = await say(chatId, '开始吧', { architectInvitationId })
  const shortfall = decodePointsShortfall(refused.receipt?.billingRequired, { requireExplicitMode: true })
  expect(shortfall).toMatchObject({ mode: 'background', requiredPoints: 1200, availablePoints: 12 })
  // The intent id from the shortfall ties each later attempt to the start that was refused.
  const start = () => ask(`${ROOT}/chats/${chatId}/start-after-recharge`, { startIntentId: shortfall?.startIntentId })
  expect(await start()).toEqual({ refused: 'creation_points_required' })
  // Exactly the 1200 that are required, so this also shows that an equal amount is enough.
  await ask('/dev/interviewer', { points: 1200 })
  // The second round repeats a start that has worked already. toEqual passes over undefined
  // properties, so a reply without data would match as well.
  for (let time = 0; time < 2; time += 1) expect(await start()).toEqual({})
  expect(await ask(`${ROOT}/chats/${chatId}/messages`)).toMatchObject({
    billingRequired: null,
    creationTask: { publicChatId: chatId },
    foregroundChat: { activePreset: 'novel-architect' },
  })
  // Two starts must leave one story, which is the proof that the repeat began nothing new.
  expect((await ask(`${ROOT}/story-inbox`)).items).toHaveLength(1)
})

it('goes on with a task that has waited for points, once', async () => {
  await ask('/dev/interviewer', { sampleStories: 30, points: 0 })
  const readInbox = async (query = '') => {
    const page = decodeInboxPage(await ask(`${ROOT}/story-inbox${query}`))
    // A page that can't be decoded counts as empty, so the expected lengths below fail instead of
    // the helper.
    return page.ok ? page.data : EMPTY_INBOX
  }
  const { items, nextCursor, attentionTasks } = await readInbox()
  // The 30 finished stories come in pages of 20 and 10. The failed one and the waiting one are
  // listed apart, as attention tasks.
  expect([items.length, (await readInbox(`?cursor=${nextCursor}`)).items.length]).toEqual([20, 10])
  expect(attentionTasks).toMatchObject([
    { canResume: true, errorCode: 'creation_points_required' },
    { state: 'failed' },
  ])
  // The defaults are there for the types, as the first entry of the list may be undefined for the
  // compiler.
  const { creationTaskId, revision } = { creationTaskId: '', revision: 0, ...attentionTasks[0] }
  const path = `${ROOT}/creation-tasks/${creationTaskId}/resume`
  // Sends the same revision and request id each time, which makes the last call a true repeat.
  const resume = () => ask(path, { expectedRevision: revision, requestId: 'r1' })
  // A refusal doesn't use up the request id: the same r1 goes through below once there are points.
  expect((await resume()).refused).toBe('creation_points_required')
  await ask('/dev/interviewer', { points: 300 })
  const first = decodeCreationTask(await resume())
  expect(first).toMatchObject({ ok: true, data: { state: 'generating', revision: revision + 1 } })
  // Still one above the start and not two, although the revision sent is an old one by now.
  expect((await resume()).revision).toBe(revision + 1)
})
