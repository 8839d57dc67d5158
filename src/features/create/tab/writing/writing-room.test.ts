/*
 * Plays through the writing of a story on a whole page: visit, conversation, story, materials and
 * writing are built together and speak to a simulated server. `call` reaches that server directly,
 * and its /dev routes set points, pace and faults. A test acts through `phone.act` or the rooms,
 * then waits for the view, a toast or the requests noted in `teller.sent`. Opening the page again
 * stands for a reload: the old rooms stop, while the server's state and steady storage go on,
 * which the tests about resuming build on. After it, the earlier `phone` is stale and must be
 * replaced.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, type EffectScope, nextTick } from 'vue'
import { notifyPointsArrived } from '@/features/wallet/points-arrived'
import { emitAppVisibility } from '@/platform/app-visibility'
import { messages } from '@/platform/messages/message-state'
import { steadyStorage } from '@/platform/steady-storage'
import { openCreationPhone, type CreationPhone } from '../../../../../tests/support/creation-phone'
import { tellWholeStory } from '../../../../../tests/support/told-story'
import { findPointsContinuation } from '../../billing/points-continuation'
import { readStoryInboxConversation, saveStoryInboxConversation } from '../../stories/inbox/story-inbox-pointer'
import { getStoryInboxStore } from '../../stories/inbox/story-inbox-store'
import { giveStoryOrder } from '../../stories/story-order'
import { createConversationRoom, type ConversationRoom } from '../conversation/conversation-room'
import { createMaterialRoom, type MaterialRoom } from '../materials/material-room'
import { createStoryRoom, type StoryRoom } from '../story/story-room'
import { GONE } from '../story/step-result'
import { tellStory } from '../story/tell-story'
import { createButtonWords } from '../turns/button-words'
import { createTextTurns } from '../turns/text-turns'
import { createVisit, type Visit } from '../visit/visit'
import { tellWriting } from './tell-writing'
import { createWritingRoom, type WritingRoom } from './writing-room'
import { useWritingView, writingOperations } from './writing-view'
import type { WritingOperations, WritingView } from './writing-view-types'

const ROOT = '/api/v1/creation'
const START = `${ROOT}/chats/*/start-after-recharge`
const CONFIRM = '确认并开始写故事'
/**
 * Written out and not imported from points-shortage, so a change of the words there fails here
 * until both agree.
 */
const NOT_BEGUN = '故事未能开始，可在聊天中重新发起'
const TOLD = ['我想讲讲我外婆，她在灯笼巷修伞。', '每次下雨，她都撑着一把红伞来接我。', '那把伞总是往我这边歪。']

let teller: CreationPhone
let page: EffectScope | undefined
/** What stands in the composer. */
let draft = ''

/**
 * Looks `teller` up at each call. A method taken from it here would fail, as beforeEach sets
 * `teller` after the module has loaded.
 */
const call: CreationPhone['call'] = (...request) => teller.call(...request)

/**
 * One opening of the page, of use until the next openPage stops its scope. The rooms give access
 * to state that `view` doesn't show.
 */
interface Phone {
  visit: Visit
  room: ConversationRoom
  story: StoryRoom
  writing: WritingRoom
  view: WritingView
  act: WritingOperations
}

/** Opens the page. What was open before is gone, as after a reload. */
async function openPage(): Promise<Phone> {
  // The old scope has to stop first. Otherwise its watchers would go on reacting, and the counts
  // of requests would mix two pages.
  page?.stop()
  page = effectScope()
  const phone = page.run((): Phone => {
    const visit = createVisit()
    // `story`, `writing` and `materials` are declared further down. The listeners may name them
    // because they reach for them when called, not now; calling one while the rooms are still
    // being built would throw. The written types keep TypeScript from inferring `room` and `story`
    // from each other.
    const room: ConversationRoom = createConversationRoom(visit, {
      listeners: { ...tellStory(() => story), ...tellWriting(() => writing) },
      async onRestored(isLive) {
        // Not waited for, so a slow list of stories holds up neither step below. Those two do run
        // in turn: restoring the story begins when the writing has finished resuming.
        void materials.reloadStories()
        await writing.resume()
        await story.restore(isLive)
      },
    })
    const input = { draft: () => draft, clearDraft: () => void (draft = ''), sendDraft: async () => true }
    const story: StoryRoom = createStoryRoom(visit, room, { input, beginTalk: () => undefined })
    const materials: MaterialRoom = createMaterialRoom(visit, room, {
      story: () => story,
      hasContract: () => false,
      beginTalk: () => undefined,
      say: async () => GONE,
    })
    const turns = createTextTurns(visit, room)
    const writing: WritingRoom = createWritingRoom(visit, room, {
      finishedNovelId: materials.finishedNovelId,
      story,
      isSendingHeld: () => turns.sendLocked.value,
      openChat: room.switchChat,
      words: createButtonWords(visit, room, turns),
    })
    const view = useWritingView(writing, room)
    return { visit, room, story, writing, view, act: writingOperations(writing, room) }
  })!
  phone.visit.activity.show()
  phone.writing.begin()
  await phone.room.restore()
  expect(phone.room.error.value).toBeNull()
  return phone
}

/** The page, with a story whose five assets were confirmed. */
async function openConfirmedStory(road: 'talk' | 'buttons' = 'talk'): Promise<Phone> {
  // The same road goes to the server and to tellWholeStory, so both agree on it. It also decides
  // where a yes is sent later: to `/approve` for talk, to `/generate` for buttons.
  await call('/dev/interviewer', { road })
  const { room } = await openPage()
  await room.switchChat()
  const chatId = room.conversation.currentChatId.value ?? ''
  await tellWholeStory(teller, chatId, road)
  const phone = await openPage()
  await vi.waitFor(() => expect(phone.view.contract?.confirmLabel).toBe(CONFIRM))
  // Empties the very array that countOf reads. From here on a count holds what the test itself
  // causes, and nothing of the telling.
  teller.sent.length = 0
  return phone
}

const countOf = (what: string): number => teller.sent.filter(({ path }) => path.endsWith(what)).length
/**
 * Asks again until the value equals `expected` or waitFor gives up. toEqual also takes matchers
 * such as expect.objectContaining, and treats an undefined property like an absent one.
 */
const until = (look: () => unknown, expected: unknown): Promise<unknown> =>
  vi.waitFor(() => expect(look()).toEqual(expected))

beforeEach(async () => {
  teller = await openCreationPhone()
})
// Runs after failed tests too, which is why `page` lives outside openPage. Returning to real
// timers also takes back a clock moved by vi.setSystemTime, so hours let pass in one test don't
// reach the next.
afterEach(() => {
  page?.stop()
  page = undefined
  teller.close()
  vi.useRealTimers()
})

it('approves a contract once although the answer is lost, and tells of the story after a reload', async () => {
  let phone = await openConfirmedStory()
  await call('/dev/interviewer', { pace: 60 })
  // The server carries the order out, but its answer is lost. The page has to find out by asking,
  // not by sending the yes again: the count stays 1 through the second tap and the reload.
  await call('/dev/faults', { path: `${ROOT}/novel-generations/approve`, does: 'drop-answer' })
  phone.act.confirmContract()
  phone.act.confirmContract()
  await until(() => phone.view.contract?.confirmLabel, '已开始写故事')
  expect(countOf('/approve')).toBe(1)
  expect(phone.view.window.visible).toBe(true)
  phone = await openPage()
  await until(() => phone.writing.generation.state.value, 'running')
  expect(countOf('/approve')).toBe(1)
})

// On each road the yes fails in its own way. A request dropped on the way leaves the contract
// open, which the page learns by checking; a refusal with 409 gives its reason. Either way the
// toast must outlast the app being hidden and shown again.
it.each([
  ['talk', `${ROOT}/novel-generations/approve`, { does: 'drop-request' }, '已核对，这份契约仍待确认'],
  [
    'buttons',
    `${ROOT}/stories/*/generate`,
    { does: 'refuse', status: 409, code: 'creation_story_single_live' },
    '已有一个故事正在写作，请先完成或关闭后再开写。',
  ],
] as const)('lets people read that a yes has begun nothing, also later (%s)', async (road, path, fault, text) => {
  const phone = await openConfirmedStory(road)
  await call('/dev/faults', { path, method: 'POST', ...fault })
  phone.act.confirmContract()
  await until(() => messages.state.toast?.text, text)
  emitAppVisibility('hidden')
  emitAppVisibility('visible')
  expect(messages.state.toast?.text).toBe(text)
})

// The story costs 1200 and 300 are there. buyPoints closes the shortfall before any points have
// come, and the later yes is given by hand on the same page, without a reload.
it('says how many points are missing, and takes the same yes again once they are there', async () => {
  const phone = await openConfirmedStory()
  await call('/dev/interviewer', { points: 300 })
  phone.act.confirmContract()
  await until(() => phone.view.shortfall, { requiredPoints: 1200 })
  phone.act.buyPoints()
  expect(phone.view.shortfall).toBeNull()
  await call('/dev/interviewer', { points: 5000 })
  phone.act.confirmContract()
  await until(() => phone.view.notice?.state, 'done')
  // The notice tells all that there is to say.
  expect(phone.view.contract).toBeNull()
})

// Three yeses are sent: the tap with 300 points, the opening that still finds 300, and the opening
// after 5000 have come. The last opening follows the story and sends none. All three carry one
// clientRequestId, so they are one yes repeated, not three orders.
it.each(['talk', 'buttons'] as const)(
  'gives a refused yes again by itself, once there are points (%s)',
  async (road) => {
    const approval = road === 'talk' ? '/approve' : '/generate'
    let phone = await openConfirmedStory(road)
    await call('/dev/interviewer', { points: 300, pace: 60 })
    phone.act.confirmContract()
    await vi.waitFor(() => expect(phone.view.shortfall).not.toBeNull())
    phone.act.buyPoints()
    // Somebody looks in before there are any.
    phone = await openPage()
    await vi.waitFor(() => expect(phone.view.shortfall).not.toBeNull())
    phone.act.closeShortfall()
    await call('/dev/interviewer', { points: 5000 })
    for (let visit = 0; visit < 2; visit += 1) {
      phone = await openPage()
      await until(() => phone.writing.generation.followed.value?.storyId, phone.story.focusedStoryId.value)
    }
    const yeses = teller.sent.filter(({ path }) => path.endsWith(approval)).map(({ body }) => body.clientRequestId)
    expect([yeses.length, new Set(yeses).size]).toEqual([3, 1])
  },
)

// The day counts from the first refusal. The tap is refused at hour 0 and the opening at hour 20,
// which makes two requests; at hour 25 the second refusal is just 5 hours old, yet no third is
// sent. The contract then waits for a tap, and that one succeeds.
it('leaves a yes to its author that was refused more than a day ago, also when it was tried again meanwhile', async () => {
  const letHoursPass = (hours: number) => vi.setSystemTime(Date.now() + hours * 3_600_000)
  let phone = await openConfirmedStory()
  await call('/dev/interviewer', { points: 300 })
  phone.act.confirmContract()
  await vi.waitFor(() => expect(phone.view.shortfall).not.toBeNull())
  phone.act.buyPoints()
  letHoursPass(20)
  phone = await openPage()
  await vi.waitFor(() => expect(phone.view.shortfall).not.toBeNull())
  phone.act.buyPoints()
  letHoursPass(5)
  await call('/dev/interviewer', { points: 5000 })
  phone = await openPage()
  await until(() => phone.view.contract?.confirmLabel, CONFIRM)
  // That something doesn't happen can't be waited for. The pause gives an unwanted yes time to go
  // out before the count is read.
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect([countOf('/approve'), phone.view.contract?.confirmLabel]).toEqual([2, CONFIRM])
  phone.act.confirmContract()
  await until(() => phone.view.notice?.state, 'done')
})

// From the second opening on nothing is reloaded or tapped. notifyPointsArrived alone must set off
// the yes and take the shortfall away.
it('gives the yes also when the points come while it still says that they are missing', async () => {
  let phone = await openConfirmedStory()
  await call('/dev/interviewer', { points: 300 })
  phone.act.confirmContract()
  await vi.waitFor(() => expect(phone.view.shortfall).not.toBeNull())
  phone.act.buyPoints()
  phone = await openPage()
  await vi.waitFor(() => expect(phone.view.shortfall).not.toBeNull())
  await call('/dev/interviewer', { points: 5000 })
  notifyPointsArrived()
  await until(() => phone.writing.generation.followed.value?.storyId, phone.story.focusedStoryId.value)
  expect(phone.view.shortfall).toBeNull()
})

// With `gt` the balance has to exceed what is required, so 0 points against 0 is a shortfall.
it('sends by itself what was refused for lack of points, once they are bought', async () => {
  let phone = await openPage()
  await phone.room.switchChat()
  await call('/dev/interviewer', { points: 0 })
  await phone.room.conversation.send(TOLD[0] ?? '')
  await until(
    () => phone.view.shortfall,
    expect.objectContaining({ comparison: 'gt', requiredPoints: 0, availablePoints: 0 }),
  )
  phone.act.buyPoints()
  await call('/dev/interviewer', { points: 500 })
  phone = await openPage()
  // Counts on the server and across all its chats, so a message sent twice shows up even if the
  // second copy went to another chat.
  const countStored = async (): Promise<number> => {
    const { chats } = (await call('/dev/interviewer')) as { chats: { messages: { text: string }[] }[] }
    return chats.flatMap(({ messages }) => messages).filter(({ text }) => text === TOLD[0]).length
  }
  await vi.waitFor(async () => expect(await countStored()).toBe(1))
  await until(() => phone.room.conversation.isAIThinking.value, false)
  phone = await openPage()
  expect(await countStored()).toBe(1)
  expect(phone.view.shortfall).toBeNull()
})

it('goes on with what points were bought for also when a call gets lost on the way back', async () => {
  let phone = await openPage()
  await phone.room.switchChat()
  await call('/dev/interviewer', { points: 0 })
  await phone.room.conversation.send(TOLD[0] ?? '')
  await vi.waitFor(() => expect(phone.view.shortfall).not.toBeNull())
  phone.act.buyPoints()
  await call('/dev/interviewer', { points: 500 })
  // Set after the refused send, so it hits the page's own attempt to go on. With `times: 1` the
  // text arrives only if the page tries once more.
  await call('/dev/faults', { path: `${ROOT}/chats/*/input-intents`, method: 'POST', does: 'drop-request', times: 1 })
  // A timer may end a moment before the clock says so.
  vi.spyOn(performance, 'now').mockReturnValue(performance.now())
  phone = await openPage()
  const isTold = (): boolean =>
    phone.room.rows.value.some(({ seq, content }) => seq !== undefined && content === TOLD[0])
  await vi.waitFor(() => expect(isTold()).toBe(true))
})

it('asks for nothing while the page is covered, and stands right after one look', async () => {
  const phone = await openConfirmedStory()
  await call('/dev/interviewer', { pace: 2 })
  phone.act.confirmContract()
  await until(() => phone.view.contract?.confirmLabel, '已开始写故事')
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearTimeout', 'clearInterval', 'Date'] })
  phone.visit.activity.hide()
  phone.writing.rest()
  teller.sent.length = 0
  await vi.advanceTimersByTimeAsync(60_000)
  expect(teller.sent).toEqual([])
  vi.useRealTimers()
  // Leaving fake time puts the clock back, so the minute is added again. By then the story is
  // written, and one look must suffice to tell it.
  vi.setSystemTime(Date.now() + 60_000)
  phone.visit.activity.show()
  phone.writing.begin()
  await until(() => phone.view.notice, expect.objectContaining({ state: 'done', canPreview: true }))
  expect(countOf(phone.writing.generation.followed.value?.nativeHandoffId ?? '')).toBe(1)
})

it('tells of a story also to somebody who has been in another chat meanwhile', async () => {
  const phone = await openConfirmedStory()
  await call('/dev/interviewer', { pace: 2 })
  const chatId = phone.room.conversation.currentChatId.value ?? ''
  phone.act.confirmContract()
  await until(() => phone.view.contract?.confirmLabel, '已开始写故事')
  // First away to another chat, then back to the one of the story. Both rooms forget before each
  // change, so the notice at the end has to be found anew.
  for (const other of [undefined, chatId]) {
    phone.story.forget()
    phone.writing.forget()
    await phone.room.switchChat(other)
  }
  vi.setSystemTime(Date.now() + 60_000)
  await until(() => phone.view.notice?.state, 'done')
  expect(countOf('/approve')).toBe(1)
})

// A failed writing isn't simply started over: retryWriting brings a new contract in place of the
// notice, which needs its own yes. Nothing switches writingFails off in between, so the ending
// relies on the simulated server failing one writing and not the next.
it('asks for a new contract after a writing has failed, and writes the story then', async () => {
  let phone = await openConfirmedStory()
  await call('/dev/interviewer', { writingFails: true })
  phone.act.confirmContract()
  await until(() => phone.view.notice, expect.objectContaining({ state: 'failed', retryable: true, busy: false }))
  phone = await openPage()
  await until(() => phone.view.notice?.retryable, true)
  phone.act.retryWriting()
  await until(() => phone.view.contract?.confirmLabel, CONFIRM)
  expect(phone.view.notice).toBeNull()
  phone.act.confirmContract()
  await until(() => phone.view.notice?.state, 'done')
})

it('turns to the new version when somebody wants a finished story written once more', async () => {
  let phone = await openConfirmedStory()
  phone.act.confirmContract()
  await until(() => phone.view.notice?.state, 'done')
  const written = phone.story.focusedStoryId.value
  await phone.room.conversation.send('再写一版吧')
  await until(() => phone.view.contract, expect.objectContaining({ title: '重写故事契约', confirmLabel: CONFIRM }))
  expect(phone.story.focusedStoryId.value).not.toBe(written)
  // The finished one stays in sight.
  phone = await openPage()
  await until(() => phone.view.contract?.title, '重写故事契约')
  await until(() => phone.writing.outcome.outcome.value, expect.objectContaining({ storyId: written, state: 'done' }))
  phone.act.confirmContract()
  await vi.waitFor(async () => expect((await call(`${ROOT}/story-inbox`)).completionCursor).toBe('completed-2'))
})

it('brings back a contract that was put away when somebody asks for the story', async () => {
  let phone = await openConfirmedStory()
  phone.act.dismissContract()
  expect(phone.view).toMatchObject({ contract: null, readinessHint: '想写的时候，告诉我“开始写”就好。' })
  phone = await openPage()
  // Waits for the offer itself. Before it has loaded, a contract of null would say nothing about
  // whether putting it away was remembered.
  await until(() => phone.writing.contract.offer.value?.status, 'awaiting_approval')
  phone.writing.contract.hear('先不写，再想想')
  expect(phone.view.contract).toBeNull()
  phone.writing.contract.hear('可以写了！')
  await until(() => phone.view.contract?.title, '你已具备生成故事的条件')
})

// After the yes the window opens, but a reload doesn't bring it back: the story is followed
// quietly, with no notice, window or contract. An hour later the writing is over, and the next
// opening tells so.
it('finds the story again that was begun by buttons, while it is written and when it is there', async () => {
  let phone = await openConfirmedStory('buttons')
  await call('/dev/interviewer', { pace: 60 })
  phone.act.confirmContract()
  await until(() => phone.view.window.visible, true)
  phone = await openPage()
  await until(() => phone.writing.generation.followed.value !== null, true)
  expect(phone.view).toMatchObject({ notice: null, contract: null, window: { visible: false } })
  vi.setSystemTime(Date.now() + 3_600_000)
  phone = await openPage()
  await until(() => phone.view.notice, expect.objectContaining({ state: 'done', title: '外婆的红伞' }))
})

it('takes no yes to a story that was led by buttons while nobody knows how another step has ended', async () => {
  const { story, view, act } = await openConfirmedStory('buttons')
  // The command is lost on the way, so the page can't know whether it took effect. confirmContract
  // is called in spite of confirmDisabled, to show that the action itself holds back and not just
  // the button.
  await call('/dev/faults', { path: `${ROOT}/stories/*/creation/commands`, does: 'drop-request' })
  await story.act('revise_asset', 'outline')
  expect(view.contract).toMatchObject({ confirmDisabled: true, subtitle: expect.stringContaining('尚未确认') })
  act.confirmContract()
  // A count of 0 would prove little while the yes might still be on its way, so the test waits
  // until the story is idle.
  await vi.waitFor(() => expect(story.isBusy.value).toBe(false))
  expect(countOf('/generate')).toBe(0)
})

it('asks about unsent words before the yes to a story that was led by buttons', async () => {
  const { story, act } = await openConfirmedStory('buttons')
  // Words left in the composer stop the yes before anything is sent. clearUnsent then empties the
  // draft and lets the same yes through, without a second tap.
  draft = '还有一句'
  act.confirmContract()
  expect([story.guardView.inputGuardMessage, countOf('/generate')]).toEqual([expect.stringContaining('没发出去'), 0])
  story.clearUnsent()
  await until(() => [draft, countOf('/generate')], ['', 1])
})

it('says what a story may cost, however late the price is known', async () => {
  await openConfirmedStory('buttons')
  // Taken before the stub replaces it, since the stub hands all other requests on to it; looked up
  // later, fetch would call itself.
  const { fetch: ask } = globalThis
  vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
    if (!address.endsWith('/points/model-quote')) return ask(address, init)
    await new Promise((resolve) => setTimeout(resolve, 200))
    return Response.json({ data: { executable: true, reservedPoints: 1200 } })
  })
  const phone = await openPage()
  await vi.waitFor(() => expect(phone.view.contract?.costHint).toBe('本次最高应付 1200 积分'))
})

// The inbox can't say that the story was ordered, so the page must drop the contract on other
// grounds, both right after the yes and an hour later.
it('offers no story twice, although the inbox does not list it', async () => {
  let phone = await openConfirmedStory('buttons')
  await call('/dev/interviewer', { pace: 60 })
  await call('/dev/faults', { path: `${ROOT}/story-inbox`, does: 'drop-request' })
  phone.act.confirmContract()
  await until(() => phone.view.window.visible, true)
  expect(phone.view.contract).toBeNull()
  vi.setSystemTime(Date.now() + 3_600_000)
  phone = await openPage()
  await until(() => phone.view.notice, expect.objectContaining({ state: 'done', canPreview: true }))
  expect(phone.view.contract).toBeNull()
})

// `never` loses the inbox before the story is first opened, `no longer` afterwards. In both, the
// story is ordered and finished behind the page's back, so its contract is outdated when it is
// tapped.
it.each(['never', 'no longer'])(
  'orders no finished story again that is offered because the inbox could %s be read',
  async (when) => {
    const loseInbox = () => call('/dev/faults', { path: `${ROOT}/story-inbox`, does: 'drop-request' })
    if (when === 'never') await loseInbox()
    const phone = await openConfirmedStory('buttons')
    if (when === 'no longer') await loseInbox()
    await call(`${ROOT}/stories/${phone.story.focusedStoryId.value}/generate`, {})
    await getStoryInboxStore().refresh({ preserveHistory: true })
    vi.setSystemTime(Date.now() + 3_600_000)
    // Counted after the direct order above, so a rise can come from the page's own yes alone.
    const orders = countOf('/generate')
    phone.act.confirmContract()
    await until(() => phone.view.window.visible, true)
    expect(countOf('/generate')).toBe(orders)
  },
)

// Both losses look alike to the page. With drop-answer the order stands, so one request is all
// there is; with drop-request nothing has arrived, and the last tap sends the second. The tap in
// the middle falls into the check and sends none.
it.each([
  ['drop-answer', 1],
  ['drop-request', 2],
])('asks what became of a yes before it can be given again (%s)', async (does, yeses) => {
  const phone = await openConfirmedStory('buttons')
  await call('/dev/interviewer', { pace: 60 })
  await call('/dev/faults', { path: `${ROOT}/novel-generations`, does: 'answer-late', delayMs: 300, times: 1 })
  await call('/dev/faults', { path: `${ROOT}/stories/${phone.story.focusedStoryId.value}/generate`, does, times: 1 })
  phone.act.confirmContract()
  await until(
    () => phone.view.contract,
    expect.objectContaining({ confirmDisabled: true, confirmLabel: '正在核对本次写作' }),
  )
  expect(messages.state.toast?.text).not.toContain('失败')
  phone.act.confirmContract()
  // Optional chaining gives undefined for a contract that may be confirmed and for none at all, so
  // both count as the end of the check.
  await vi.waitFor(() => expect(phone.view.contract?.confirmDisabled).toBeUndefined())
  phone.act.confirmContract()
  await until(() => phone.view.window.visible, true)
  expect([countOf('/generate'), phone.view.contract]).toEqual([yeses, null])
})

it.each(['talk', 'buttons'] as const)('finds the story that another phone has begun meanwhile (%s)', async (road) => {
  const phone = await openConfirmedStory(road)
  await call('/dev/interviewer', { pace: 60 })
  const nativeHandoffId = phone.writing.contract.offer.value?.nativeHandoffId
  const { offerId } = phone.writing.contract.offer.value ?? {}
  if (road === 'buttons') await call(`${ROOT}/stories/${phone.story.focusedStoryId.value}/generate`, {})
  else await call(`${ROOT}/novel-generations/approve`, { nativeHandoffId, offerId, clientRequestId: 'other phone' })
  phone.act.confirmContract()
  await until(() => phone.view.window.visible, true)
  expect(phone.view.contract?.confirmDisabled ?? true).toBe(true)
  // Counted in writings and not in requests, because the page may send its yes; it just mustn't
  // lead to a second story.
  expect((await call('/dev/interviewer')).writings).toHaveLength(1)
})

// A saved pointer leads to a story but orders nothing. giveStoryOrder makes the difference: in the
// first round the page sends one request; in the second the pointer stands alone and the count
// stays 1, though the window opens again.
it('lets only a yes order a story, and never an address', async () => {
  let phone = await openConfirmedStory()
  const storyId = phone.story.focusedStoryId.value ?? ''
  await call('/dev/interviewer', { pace: 60 })
  saveStoryInboxConversation({ storyId, reason: 'generation-progress' })
  phone = await openPage()
  await until(() => phone.view.contract?.confirmLabel, CONFIRM)
  expect([countOf('/generate'), readStoryInboxConversation()]).toEqual([0, null])
  for (let visit = 0; visit < 2; visit += 1) {
    if (visit === 0) giveStoryOrder(storyId)
    saveStoryInboxConversation({ storyId, reason: 'generation-progress' })
    phone = await openPage()
    await until(() => phone.view.window.visible, true)
    expect([countOf('/generate'), phone.view.contract]).toEqual([1, null])
  }
})

it('follows the story that another page has sent its teller here for', async () => {
  let phone = await openConfirmedStory()
  const storyId = phone.story.focusedStoryId.value ?? ''
  await call('/dev/interviewer', { pace: 60 })
  await call(`${ROOT}/stories/${storyId}/generate`, {})
  saveStoryInboxConversation({ storyId, reason: 'generation-progress' })
  phone = await openPage()
  await until(() => phone.view.window.visible, true)
  expect(readStoryInboxConversation()).toBeNull()
})

it('leads its teller to where a story was told that has failed, which can be begun again there', async () => {
  let phone = await openConfirmedStory()
  const storyId = phone.story.focusedStoryId.value ?? ''
  const chatId = phone.room.conversation.currentChatId.value
  await call('/dev/interviewer', { writingFails: true })
  phone.act.confirmContract()
  await until(() => phone.view.notice?.state, 'failed')
  // Moves on to another chat, so that the opening below has to change chats to end up where the
  // story was told.
  await phone.room.switchChat()
  expect(phone.room.conversation.currentChatId.value).not.toBe(chatId)
  saveStoryInboxConversation({ storyId, taskId: 'any', reason: 'generation-failed' })
  phone = await openPage()
  await until(() => phone.view.notice?.retryable, true)
  expect([phone.room.conversation.currentChatId.value, readStoryInboxConversation()]).toEqual([chatId, null])
})

it('says of a story that waits for points that it waits, not that it has failed', async () => {
  await call('/dev/interviewer', { sampleStories: 1, points: 0 })
  const { attentionTasks } = (await call(`${ROOT}/story-inbox`)) as { attentionTasks: Record<string, string>[] }
  const { storyId = '', creationTaskId } = attentionTasks.find((task) => task.creationTaskId) ?? {}
  saveStoryInboxConversation({ storyId, creationTaskId, reason: 'generation-progress' })
  const phone = await openPage()
  await until(() => phone.view.notice?.activity, '创作待处理')
  expect(messages.state.toast?.text).toBe('创作待处理，请查看下方提示')
})

it('shows once that a story is complete', async () => {
  let phone = await openConfirmedStory()
  phone.act.confirmContract()
  await until(() => phone.view.notice?.state, 'done')
  const storyId = phone.story.focusedStoryId.value ?? ''
  const assetId = `novel-${storyId}`
  saveStoryInboxConversation({ storyId, assetId, reason: 'first-info-saved' })
  phone = await openPage()
  await until(() => countOf(`/${assetId}/confirmation`), 1)
  // The novel isn't confirmed yet, so nothing is shown, and the pointer is kept. That is why the
  // next opening, after the confirmation, can tell of the story without the pointer being saved
  // again. completedPresented then removes it.
  expect(phone.view.completed).toBeNull()

  await call(`/api/v1/novels/${assetId}/confirmation`, { expectedDraftSequence: 1 })
  phone = await openPage()
  await until(() => phone.view.completed?.title, '外婆的红伞')
  expect(phone.view.notice).toBeNull()
  phone.act.completedPresented(assetId)
  expect(readStoryInboxConversation()).toBeNull()
})

/** Ends an interview, and has the story written that came of it, while a page lies open on it. Gives that page. */
async function orderByInterview(order: object): Promise<Phone> {
  await call('/dev/interviewer', { road: 'interview' })
  const phone = await openPage()
  await phone.room.switchChat()
  const chatId = phone.room.conversation.currentChatId.value ?? ''
  for (const text of TOLD) await teller.say(chatId, text)
  // Each action doubles as its clientRequestId, which keeps the two requests distinct.
  for (const action of ['ask', 'finish_and_organize']) {
    await call(`${ROOT}/chats/${chatId}/m2`, { action, clientRequestId: action })
  }
  const { m2 } = (await call(`${ROOT}/chats/${chatId}/m2`)) as { m2: { architectInvitationId: string } }
  // Set just before the last word, so that few points or a failing writing meet the story and not
  // the interview.
  await call('/dev/interviewer', order)
  // Said through `teller` and not through the page, which lies open on the talk and has to learn
  // of it in another way.
  await teller.say(chatId, '开始吧', { architectInvitationId: m2.architectInvitationId })
  return phone
}

it('shows that a story is complete also after an interview, whose talk has gone on in another chat', async () => {
  await orderByInterview({})
  const readItems = async () => (await call(`${ROOT}/story-inbox`)).items as { assetId: string; storyId: string }[]
  await vi.waitFor(async () => expect(await readItems()).toHaveLength(1))
  const [{ assetId, storyId } = { assetId: '', storyId: '' }] = await readItems()
  await openPage()
  await call(`/api/v1/novels/${assetId}/confirmation`, { expectedDraftSequence: 1 })
  saveStoryInboxConversation({ storyId, assetId, reason: 'first-info-saved' })
  const phone = await openPage()
  await until(() => phone.view.completed?.assetId, assetId)
})

it('gets to the chat about the story by itself, though another phone has begun that', async () => {
  const { room } = await orderByInterview({ writingFails: true })
  // The page isn't reloaded. After this refresh of the inbox it must move on to the story's chat
  // by itself.
  await getStoryInboxStore().refresh({ preserveHistory: true })
  await vi.waitFor(() => expect(room.conversation.activePreset.value).toBe('novel-architect'))
})

it('lets a story be ordered again from its outline whose writing has failed after an interview', async () => {
  await orderByInterview({ writingFails: true })
  let phone = await openPage()
  await until(() => phone.view.notice, expect.objectContaining({ state: 'failed', hasOutline: true }))
  phone.act.openOutline()
  const [, storyId = ''] = /outline\?storyId=(.+)/.exec(teller.opened.at(-1) ?? '') ?? []

  // The outline's page takes the yes, and leads back here.
  await call('/dev/interviewer', { pace: 0.2 })
  giveStoryOrder(storyId)
  saveStoryInboxConversation({ storyId, reason: 'generation-progress' })
  phone = await openPage()
  await until(() => countOf(`/stories/${storyId}/generate`), 1)
  phone = await openPage()
  await until(() => phone.writing.written.isBeingWritten(storyId), true)
  expect(phone.view.notice).toBeNull()
  // Given more time than waitFor's usual second, as the writing takes its own at this pace.
  await vi.waitFor(async () => expect((await call(`${ROOT}/story-inbox`)).items).toHaveLength(1), { timeout: 5000 })
  phone = await openPage()
  await until(() => phone.view.notice?.state, 'done')
})

it('begins a story by itself that an interview has prepared, once there are points for it', async () => {
  await orderByInterview({ points: 300 })
  let phone = await openPage()
  await until(() => phone.view.shortfall, expect.objectContaining({ requiredPoints: 1200, availablePoints: 300 }))
  phone.act.buyPoints()
  // Nothing was bought. The shortfall is shown once, and not again after further messages.
  phone = await openPage()
  await vi.waitFor(() =>
    expect([countOf('/start-after-recharge'), phone.view.shortfall]).toEqual([1, expect.anything()]),
  )
  phone.act.closeShortfall()
  for (const text of TOLD.slice(0, 2)) {
    expect(await phone.room.conversation.send(text)).toBe(true)
    await until(() => phone.room.conversation.isAIThinking.value, false)
  }
  // Further messages bring neither another start nor the shortfall back, since points-shortage
  // keeps quiet for the rest of a visit in which points were declined.
  expect([countOf('/start-after-recharge'), phone.view.shortfall]).toEqual([1, null])
  await call('/dev/interviewer', { points: 5000 })
  // Holds the answer back while the chat's record still says that points are missing. isStoryNoted
  // in points-shortage then finds the noted start and keeps checkRecord from announcing a failure,
  // which the last line checks.
  await call('/dev/faults', { path: START, does: 'answer-late', delayMs: 300 })
  await openPage()
  await vi.waitFor(async () => expect((await call(`${ROOT}/story-inbox`)).items).toHaveLength(1))
  expect(messages.state.toasts.map(({ text }) => text)).not.toContain(NOT_BEGUN)
})

it('begins a story once whose teller has asked for it again, though it still waited for points', async () => {
  await orderByInterview({ points: 300 })
  let phone = await openPage()
  await until(() => phone.view.shortfall, expect.anything())
  phone.act.buyPoints()
  // They came back without any.
  phone = await openPage()
  await until(() => phone.view.shortfall, expect.anything())
  phone.act.closeShortfall()
  await call('/dev/interviewer', { points: 5000 })
  // The teller's own word starts the story this time. The note from buyPoints has become needless
  // and must be cleared without a second start; the one counted below stems from the opening with
  // 300 points.
  await phone.room.conversation.send('开始吧')
  await until(() => phone.room.conversation.activePreset.value, 'novel-architect')
  phone = await openPage()
  await until(() => findPointsContinuation(steadyStorage, phone.room.conversation.principalUserId.value), null)
  expect(countOf('/start-after-recharge')).toBe(1)
})

it('begins no story again that was begun in another window, while this one still shows the talk as it was', async () => {
  const { room } = await orderByInterview({ points: 300 })
  const chatId = room.conversation.currentChatId.value ?? ''
  const phone = await openPage()
  await until(() => phone.view.shortfall, expect.anything())
  phone.act.buyPoints()
  phone.visit.activity.hide()
  await call('/dev/interviewer', { points: 5000 })
  // Spoken past the covered page, which still has the note to start. On being shown again it has
  // to drop the note without sending a start: the count is 0.
  await teller.say(chatId, '开始吧')
  phone.visit.activity.show()
  await until(() => findPointsContinuation(steadyStorage, phone.room.conversation.principalUserId.value), null)
  expect(countOf('/start-after-recharge')).toBe(0)
})

// Neither row leaves anything to resume: closing the shortfall notes nothing, and a note 25 hours
// old is past its day. So no start is sent, and the teller reads that the story has to be asked
// for again.
it.each<[how: string, act: 'buyPoints' | 'closeShortfall', hoursLater: number]>([
  ['bought them elsewhere', 'closeShortfall', 0],
  ['got them more than a day later', 'buyPoints', 25],
])('never says that points are missing to somebody who has %s', async (_how, act, hoursLater) => {
  await orderByInterview({ points: 300 })
  let phone = await openPage()
  await until(() => phone.view.shortfall, expect.anything())
  phone.act[act]()
  vi.setSystemTime(Date.now() + hoursLater * 3_600_000)
  // Exactly enough.
  await call('/dev/interviewer', { points: 1200 })
  phone = await openPage()
  await until(() => messages.state.toast, expect.objectContaining({ text: NOT_BEGUN, isFailure: true }))
  expect([countOf('/start-after-recharge'), phone.view.shortfall]).toEqual([0, null])
  // Once is enough, though the chat says the same at each start.
  const heard = messages.state.toasts
  const balances = countOf('/points/balance')
  phone = await openPage()
  // A further balance request shows that the chat's record was looked at again. Silence after that
  // is due to the mark checkRecord put into steady storage, not to a check that hasn't begun.
  await until(() => countOf('/points/balance'), balances + 1)
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(messages.state.toasts).toEqual(heard)
})

it('tells somebody who comes back from buying points that their story waits for another word', async () => {
  await orderByInterview({ points: 300 })
  const phone = await openPage()
  await until(() => phone.view.shortfall, expect.anything())
  phone.act.closeShortfall()
  phone.visit.activity.hide()
  await call('/dev/interviewer', { points: 5000 })
  // Clears the chat's requirement, which has no requestId, and makes a new occasion, so having
  // declined no longer matters. restore then brings the requirement back, and checkRecord finds
  // 5000 points against 1200.
  notifyPointsArrived()
  phone.visit.activity.show()
  await phone.room.restore()
  await until(() => messages.state.toast?.text, NOT_BEGUN)
  expect([countOf('/start-after-recharge'), phone.view.shortfall]).toEqual([0, null])
})

// Each row changes something while the balance is still on its way, and checkRecord must then drop
// the answer. The last row puts another shortfall on the screen, which has to stay as it is.
it.each<[what: string, goOn: (phone: Phone) => unknown, shown: object | null]>([
  ['has opened another chat', ({ room }) => room.switchChat(), null],
  ['has left the page', ({ visit }) => visit.activity.hide(), null],
  ['no longer lacks any', ({ room }) => room.conversation.clearPointsRequirement(), null],
  ['reads what else lacks them', ({ writing }) => writing.shortage.show({ requiredPoints: 9 }), { requiredPoints: 9 }],
])('says nothing of what a chat once lacked to somebody who %s by then', async (_what, goOn, shown) => {
  await orderByInterview({ points: 300 })
  await call('/dev/faults', { path: '/api/v1/points/balance', does: 'answer-late', delayMs: 200 })
  const phone = await openPage()
  await until(() => countOf('/points/balance'), 1)
  await goOn(phone)
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(phone.view.shortfall).toEqual(shown)
})

it('says nothing of missing points while nobody knows how many there are, and asks again at the next visit', async () => {
  await orderByInterview({ points: 300 })
  // A balance that can't be had becomes null, and checkRecord returns before it marks the
  // requirement as told. That leaves the next visit free to ask again.
  await call('/dev/faults', { path: '/api/v1/points/balance', does: 'refuse', status: 503 })
  const phone = await openPage()
  await until(() => countOf('/points/balance'), 1)
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(phone.view.shortfall).toBeNull()
  await call('/dev/faults', {}, 'DELETE')
  phone.visit.activity.hide()
  // Lets the watchers run with the page hidden. Hidden and shown within one tick, the change could
  // pass them by.
  await nextTick()
  phone.visit.activity.show()
  await until(() => phone.view.shortfall, expect.objectContaining({ requiredPoints: 1200, availablePoints: 300 }))
})

it('leads nobody back to a story that the server refuses to begin, though there are points for it', async () => {
  await orderByInterview({ points: 300 })
  let phone = await openPage()
  await until(() => phone.view.shortfall, expect.anything())
  phone.act.buyPoints()
  await call('/dev/interviewer', { points: 5000 })
  // A final refusal uses the note up though points are there. The later opening neither sends
  // another start nor leaves the chat that was begun meanwhile.
  await call('/dev/faults', { path: START, does: 'refuse', status: 409, code: 'unheard_of', isFinal: true })
  phone = await openPage()
  await until(() => messages.state.toast?.text, NOT_BEGUN)
  // Who puts the phone away right then has yet to read it.
  emitAppVisibility('hidden')
  emitAppVisibility('visible')
  expect(messages.state.toast?.text).toBe(NOT_BEGUN)
  await phone.room.switchChat()
  expect(await phone.room.conversation.send('我想讲另一个故事。')).toBe(true)
  await until(() => phone.room.conversation.isAIThinking.value, false)
  const chatId = phone.room.conversation.currentChatId.value
  phone = await openPage()
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect([phone.room.conversation.currentChatId.value, countOf('/start-after-recharge')]).toEqual([chatId, 1])
})
