/*
 * Drives the text turns, spoken turns and delivery room of a page against a test server that can
 * be told to fail through /dev/faults, and checks which question a text carries when it leaves.
 * The pages of a test share one Vue effect scope. openStory talks until the interviewer has asked
 * a first question; small steps then change what this phone, the server or another phone knows,
 * and their order is the scenario. The outcome is read from teller.sent through answers(), and
 * from deliveries.questionOf, which gives a question, null or 'over'.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, watch, type EffectScope } from 'vue'
import { steadyStorage } from '@/platform/steady-storage'
import { openCreationPhone, type CreationPhone } from '../../../../../tests/support/creation-phone'
import { readReplyStreams } from '../../../../../tests/support/reply-streams'
import type { TurnResult } from '../../chat/api/chat-records'
import { buildAssistantReplies } from '../../chat/messages/assistant-replies'
import { creationReplyDeliveryOf } from '../../chat/messages/delivery-binding'
import type { BoundDelivery } from '../../chat/messages/display-message'
import { createConversationRoom, type ConversationRoom } from '../conversation/conversation-room'
import { createTextTurns, type TextTurn, type TextTurns } from '../turns/text-turns'
import { createVisit, type Visit } from '../visit/visit'
import { createSpokenTurns, type SpokenTurns } from '../voice/spoken-turns'
import { createDeliveryRoom, type DeliveryRoom } from './delivery-room'

const ROOT = '/api/v1/creation'
/**
 * Three turns lead to the first question: openStory sends them in this order and then waits for a
 * delivery to show up in the rows. Tests that need a second chat without a question send the first
 * text alone there.
 */
const TOLD = ['我想讲讲我外婆，她在灯笼巷修伞。', '每次下雨，她都撑着一把红伞来接我。', '那把伞总是往我这边歪。']

let teller: CreationPhone
/**
 * A test may build two pages in this scope, the second standing for a reopened page. Stopping the
 * scope once ends the watchers of both.
 */
let page: EffectScope
let stopReading: () => void
/** Between the last word of a reply and its end. */
let beforeEnd: (() => Promise<unknown>) | undefined

interface Phone {
  visit: Visit
  spoken: SpokenTurns
  room: ConversationRoom
  turns: TextTurns
  deliveries: DeliveryRoom
}

function createPage(): Phone {
  // An effect scope gives undefined from run once it has been stopped, which is what the assertion
  // at the end rules out. Pages can therefore be made only between beforeEach and afterEach.
  return page.run((): Phone => {
    const visit = createVisit()
    const spoken = createSpokenTurns()
    const room: ConversationRoom = createConversationRoom(visit, { rowSources: [spoken.addRows] })
    const turns: TextTurns = createTextTurns(visit, room, {
      // Maps the three results of questionOf to what is sent. With a question, admit decides what
      // goes along with the text; with null or 'over' the empty object lets the text leave as an
      // ordinary message without a creationDeliveryRef.
      async prepare(turn) {
        // deliveries is declared further down and is itself built from the composer of these
        // turns. That works because the callback runs on a send, long after both exist; calling it
        // while the page is being set up would throw.
        const question = deliveries.questionOf(turn)
        return question && question !== 'over' ? deliveries.admit(turn.text, question) : {}
      },
      confirmRendered: (chatId, deliveryId) => deliveries.confirmRendered(chatId, deliveryId),
    })
    const { composer } = turns
    const deliveries = createDeliveryRoom(visit, room, { composer, isAllowed: () => true, heardKey: () => null })
    // The sync flush leaves the old chat in the very assignment that changes the id, before the
    // code after it goes on. The first id of a page has no previous one, so it doesn't count as
    // leaving.
    watch(room.conversation.currentChatId, (_chatId, previous) => previous && visit.leaveChat(), { flush: 'sync' })
    visit.activity.show()
    return { visit, spoken, room, turns, deliveries }
  })!
}

/** Opens the page in a new chat. */
async function openPage(): Promise<Phone> {
  const phone = createPage()
  await phone.room.restore()
  await phone.room.switchChat()
  return phone
}

/** Writes a text and sends it. */
function say({ turns }: Phone, text: string): Promise<boolean> {
  // The draft is set first because a text is bound by way of the field. A text handed to send that
  // isn't the draft is treated like the words of a button and answers nothing.
  turns.updateDraft(text)
  return turns.send(text)
}

/**
 * Gives the newest bound question in the rows, whether or not it is still open on the server, and
 * undefined when no row carries one. Many tests depend on it lagging behind the server.
 */
const questionIn = ({ room }: Phone) => room.rows.value.flatMap((row) => creationReplyDeliveryOf(row) ?? []).at(-1)
const answerIn = ({ room }: Phone) => room.rows.value.filter(({ role }) => role === 'user').at(-1)

/** Waits for the end of a reply. */
const hear = ({ turns }: Phone): Promise<void> => vi.waitFor(() => expect(turns.sendLocked.value).toBe(false))

async function openStory(): Promise<Phone> {
  const phone = await openPage()
  for (const text of TOLD) {
    expect(await say(phone, text)).toBe(true)
    await hear(phone)
  }
  await vi.waitFor(() => expect(questionIn(phone)).toBeDefined())
  // Emptied in place, so that the server helper goes on writing to the same array. From here
  // answers() starts at nothing. The question is returned unseen: a test has to call noteSeen
  // itself.
  teller.sent.length = 0
  return phone
}

/** The answers that the server has got, each with the question that it carries. */
const answers = (): unknown[] =>
  teller.sent
    .filter(({ path, body }) => path.endsWith('/messages') && 'text' in body)
    .map(({ body }) => (body.creationDeliveryRef as { deliveryId: string } | undefined)?.deliveryId)

beforeEach(async () => {
  page = effectScope()
  teller = await openCreationPhone('talk')
  beforeEnd = undefined
  // The callback hands back the promise of beforeEnd when the closing event of a reply comes by,
  // which lets a test act while the text is complete and the turn isn't over.
  stopReading = readReplyStreams((event) => event.includes('creation.done') && beforeEnd?.())
})
afterEach(() => {
  page.stop()
  stopReading()
  teller.close()
  // Some tests switch to fake timers and don't switch back themselves. Without this the next test
  // would start on a faked clock.
  vi.useRealTimers()
})

it('confirms asset after asset by an answer that carries its question, and waits until that was seen', async () => {
  const phone = await openStory()
  const { storyId } = questionIn(phone)!
  const asked: unknown[] = []
  // Five rounds, one per asset: the fact that the question was seen is told late, lost on the way,
  // taken without the phone hearing of it, and twice told without trouble. A fact that fails is
  // forgotten by tell, so that it can be told again, and with times: 1 the second attempt gets
  // through.
  for (const does of ['answer-late', 'drop-request', 'drop-answer', undefined, undefined]) {
    const { deliveryId } = questionIn(phone)!
    asked.push(deliveryId)
    const path = `${ROOT}/chats/${phone.room.conversation.currentChatId.value}/creation-deliveries/${deliveryId}/facts`
    // Has to be in place before noteSeen, which is what sends the fact.
    if (does) await teller.call('/dev/faults', { path, does, delayMs: 200, times: 1 })
    phone.deliveries.noteSeen(deliveryId)
    // Not awaited, so that the checks below look at the page while the answer is still on its way.
    const isSent = say(phone, '对')
    await vi.waitFor(() => expect(phone.turns.composer.draft.value).toBe(''))
    expect(answerIn(phone)?.content).toBe('对')
    // A second tap sends nothing, and what was typed on stays until it is sent.
    expect(await say(phone, '对，')).toBe(false)
    expect(await isSent).toBe(true)
    await hear(phone)
    // The leftover does no harm to the next round, because say replaces the whole draft before it
    // sends.
    expect(phone.turns.composer.draft.value).toBe('对，')
  }
  // Compares order as well as content: five questions, five answers, and no sixth entry from the
  // second tap.
  expect(answers()).toEqual(asked)
  const { project } = await teller.call(`${ROOT}/stories/${storyId}/creation`)
  const { assets } = project as { assets: Record<string, { status: string }> }
  expect(Object.values(assets).map(({ status }) => status)).toEqual(Array(5).fill('confirmed'))
})

it('tells the server once that a question was seen, however often its chat is opened', async () => {
  const phone = await openStory()
  const { deliveryId } = questionIn(phone)!
  const countTold = (): number => teller.sent.filter(({ path }) => path.endsWith('/facts')).length
  phone.deliveries.noteSeen(deliveryId)
  // The accepted fact is followed by a read of the delivery, which is applied to the conversation.
  // renderedAt in the row shows that this whole path is done, so the count below can't miss a call
  // that is still under way.
  await vi.waitFor(() => expect(questionIn(phone)?.renderedAt).toBeDefined())
  phone.visit.activity.hide()
  phone.visit.activity.show()
  await phone.room.restore()
  phone.deliveries.noteSeen(deliveryId)
  expect(await say(phone, '对')).toBe(true)
  expect([countTold(), answers()]).toEqual([1, [deliveryId]])
})

it('keeps an answer to a question that nobody has seen, and sends it once it was', async () => {
  const phone = await openStory()
  const { deliveryId } = questionIn(phone)!
  // Faked only after the story was told. shouldAdvanceTime keeps the clock moving along with real
  // time, so that timers elsewhere in the page don't stand still between the explicit jumps.
  vi.useFakeTimers({ shouldAdvanceTime: true })
  const isSent = say(phone, '对')
  await vi.waitFor(() => expect(phone.turns.composer.draft.value).toBe(''))
  // The same 8000 ms for which delivery-facts waits for a question to be seen. After that it asks
  // the server once more; as nobody has reported the question here, the answer is held back and
  // send gives false.
  await vi.advanceTimersByTimeAsync(8000)
  expect(await isSent).toBe(false)
  const { status } = answerIn(phone) ?? {}
  expect(status).toMatchObject({ kind: 'not-sent', action: 'resend' })
  expect(answers()).toEqual([])
  phone.deliveries.noteSeen(deliveryId)
  // Goes by the request id of the row that was kept, so the old text is sent again and not the
  // draft, which is empty by now.
  await phone.turns.resend(status?.requestId ?? '')
  expect(answers()).toEqual([deliveryId])
})

/** Its writer looks at another page. */
function leave({ visit, turns, room }: Phone): void {
  visit.activity.hide()
  turns.forgetSends()
  room.rest()
}

async function comeBack({ visit, room }: Phone): Promise<void> {
  // Coming back has two halves: the visit is shown, then the chat is read. Scenarios about the
  // moment in between call show() alone and leave the reading out.
  visit.activity.show()
  await room.restore()
}

it.each([
  ['leaves', false],
  ['leaves and comes back', true],
])('sends an answer whose writer %s while its question is being asked about', async (_name, isBack) => {
  const phone = await openStory()
  const { deliveryId } = questionIn(phone)!
  // Slows the read of a single question, which delivery-facts makes before it lets an answer go.
  // The 100 ms open the gap in which the writer leaves.
  await teller.call('/dev/faults', { path: `${ROOT}/chats/*/creation-deliveries/*`, does: 'answer-late', delayMs: 100 })
  phone.deliveries.noteSeen(deliveryId)
  const isSent = say(phone, '对')
  // The answer stands in the rows before its send has settled, so this is the point at which
  // leaving falls into the middle of the send.
  await vi.waitFor(() => expect(answerIn(phone)?.content).toBe('对'))
  leave(phone)
  if (isBack) await comeBack(phone)
  expect(await isSent).toBe(true)
  expect(answers()).toEqual([deliveryId])
})

it('takes words that were kept for an answer to the question that is open when their writer comes back', async () => {
  const phone = await openStory()
  const { deliveryId } = questionIn(phone)!
  phone.deliveries.noteSeen(deliveryId)
  await vi.waitFor(() => expect(questionIn(phone)?.renderedAt).toBeDefined())
  phone.turns.updateDraft('对')
  leave(phone)
  // Another phone answers meanwhile.
  await teller.say(phone.room.conversation.currentChatId.value!, '对', { creationDeliveryRef: { deliveryId } })
  await comeBack(phone)
  const next = questionIn(phone)!
  expect(next.deliveryId).not.toBe(deliveryId)
  phone.deliveries.noteSeen(next.deliveryId)
  expect(await phone.turns.send('对')).toBe(true)
  expect(answers().at(-1)).toBe(next.deliveryId)
})

/**
 * The list of a chat's questions, for whichever chat. Losing this call makes the questions unknown
 * while the messages can still be read; the path of a single question goes one segment further.
 */
const QUESTIONS = `${ROOT}/chats/*/creation-deliveries`

const write = ({ turns }: Phone): void => turns.updateDraft('对')

/** Waits until the server knows that the open question was seen. */
async function see(phone: Phone): Promise<BoundDelivery> {
  phone.deliveries.noteSeen(questionIn(phone)!.deliveryId)
  await vi.waitFor(() => expect(questionIn(phone)?.renderedAt).toBeDefined())
  // Looked up anew, because the delivery taken before the wait would lack renderedAt.
  return questionIn(phone)!
}

/** Another phone answers the open question, and the interviewer asks the next one. */
async function answerElsewhere(phone: Phone): Promise<void> {
  const { deliveryId } = questionIn(phone)!
  // Goes past the phone, straight to the server. The rows still show the old question until a
  // later step reads the chat, and a step that leaves the reading out depends on that.
  await teller.say(phone.room.conversation.currentChatId.value!, '对', { creationDeliveryRef: { deliveryId } })
}

/** Opens the page anew while the calls for its questions get lost. */
async function reopenUnasked(before: Phone): Promise<Phone> {
  leave(before)
  // Set after the old page was left and before the new one reads, so that the losses fall on the
  // new page. It ends up ready but without a question, which it gets from a later attempt of its
  // own.
  await teller.call('/dev/faults', { path: QUESTIONS, does: 'drop-request', times: 2 })
  const phone = createPage()
  await phone.room.restore()
  expect([phone.room.isReady.value, questionIn(phone)]).toEqual([true, undefined])
  return phone
}

it.each([
  ['written', { isKept: false, isReadAgain: false }],
  ['kept', { isKept: true, isReadAgain: false }],
  ['written, and the whole talk is read again', { isKept: false, isReadAgain: true }],
])(
  'takes a text for an answer before whose question could be read it was %s',
  async (_name, { isKept, isReadAgain }) => {
    const before = await openStory()
    const { deliveryId } = questionIn(before)!
    // Kept means that the old page held the words as a draft and the new page finds them again;
    // otherwise they are typed in the new page. Both happen before that page knows its question.
    if (isKept) write(before)
    const phone = await reopenUnasked(before)
    if (!isKept) write(phone)
    if (isReadAgain) {
      // Takes the faults away first; otherwise the new reading could lose the questions as well.
      await teller.call('/dev/faults', {}, 'DELETE')
      await phone.room.conversation.refreshLatest()
    }
    // Waits up to 3 seconds instead of the usual one of vi.waitFor, since the questions come only
    // with a repeated attempt.
    await vi.waitFor(() => expect(questionIn(phone)?.deliveryId).toBe(deliveryId), 3000)
    phone.deliveries.noteSeen(deliveryId)
    expect(await phone.turns.send('对')).toBe(true)
    expect(answers()).toEqual([deliveryId])
  },
)

const readAgain = ({ room }: Phone): Promise<unknown> => room.conversation.restore()

async function writeInReading(phone: Phone): Promise<void> {
  // Started but not awaited: the text has to be begun before the result of the reading arrives.
  // With an await here it would be begun below the new question and belong to that one.
  const reading = readAgain(phone)
  write(phone)
  await reading
}

/** The chat is read, and its questions only a second later. */
async function readBitByBit({ room: { conversation } }: Phone): Promise<void> {
  await teller.call('/dev/faults', { path: QUESTIONS, does: 'drop-request', times: 1 })
  await conversation.refreshLatest()
  expect(conversation.creationDeliveryRestore.value?.status).toBe('unknown')
  await vi.waitFor(() => expect(conversation.creationDeliveryRestore.value?.status).toBe('found'), 3000)
}

/**
 * The result is unknown so that plain and async helpers fit alike. The tests await the steps one
 * after another, so a step may build on what the one before has done.
 */
type Step = (phone: Phone) => unknown

/** The open question is answered aloud. The reply stands in the list before the chat is read again. */
async function speak(phone: Phone): Promise<void> {
  const { deliveryId } = questionIn(phone)!
  const chatId = phone.room.conversation.currentChatId.value!
  const answer = await teller.say(chatId, '对', { creationDeliveryRef: { deliveryId } })
  // The answer numbers two messages: messageSeq places the spoken row, replySeq the reply built
  // from the rest. Mixing them up would put the next question in the wrong place in the list.
  const { userMessageEventId, messageSeq, replySeq, ...said } = answer as unknown as TurnResult
  const clientRequestId = `spoken-${deliveryId}`
  phone.spoken.place({
    clientRequestId,
    chatId,
    stage: 'awaiting-history',
    bubble: { voiceMessageId: clientRequestId, durationMs: 1000, state: 'ready' },
    userMessageEventId,
    seq: messageSeq,
    ...buildAssistantReplies({ ...said, clientRequestId, userMessageEventId, seq: replySeq }),
  })
}

async function failToSay(phone: Phone): Promise<void> {
  // Loses one call only, so the words stay behind as an unsent row, and sending them again later
  // succeeds.
  await teller.call('/dev/faults', { path: `${ROOT}/chats/*/input-intents`, does: 'drop-request', times: 1 })
  expect(await say(phone, '是的')).toBe(false)
}

async function sayAgain(phone: Phone): Promise<void> {
  // Finds the row from failToSay as the last one of the user. The draft in the field isn't
  // touched, so it is still bound to a question that this resend has just answered.
  await phone.turns.resend(answerIn(phone)?.status?.requestId ?? '')
  await hear(phone)
}

/** Sends the words in the field, and gives the question that they carry. All that stands there was seen. */
async function sendWritten(phone: Phone): Promise<unknown> {
  // Marks older questions too, because the text may be bound to one that isn't the newest. An
  // unseen one would cost the full wait of 8 seconds and then keep the text back.
  for (const row of phone.room.rows.value) {
    const { deliveryId } = creationReplyDeliveryOf(row) ?? {}
    if (deliveryId) phone.deliveries.noteSeen(deliveryId)
  }
  teller.sent.length = 0
  expect(await phone.turns.send(phone.turns.composer.draft.value)).toBe(true)
  // Tells an ordinary text from no text: both would give undefined below, but only the first
  // leaves one entry.
  expect(answers()).toHaveLength(1)
  return answers()[0]
}

// Say a text was begun at question A, and B is asked before it leaves. questionOf then gives
// 'over', prepare returns an empty object and answers() is [undefined]: neither A, which is
// answered, nor B, which the writer hadn't seen when they began.
it.each<[string, Step[]]>([
  ['the talk is read again', [write, answerElsewhere, readAgain]],
  ['the questions are known later', [answerElsewhere, write, readBitByBit]],
  ['its writer has just come back', [leave, answerElsewhere, ({ visit }) => visit.activity.show(), write, readAgain]],
  ['it was begun while the chat was being read', [answerElsewhere, writeInReading]],
  ['it was kept, and its visit has read the chat', [write, leave, comeBack, answerElsewhere, readAgain]],
  ['its writer has answered aloud', [write, speak]],
  ['its writer has sent an earlier answer again', [failToSay, write, sayAgain]],
])('lets a text leave without its question once that is over, and never with a later one: %s', async (_name, steps) => {
  const phone = await openStory()
  const before = await see(phone)
  for (const step of steps) await step(phone)
  // Makes sure that the newer question really stands in the rows. Without it a scenario that
  // changed nothing would go unnoticed.
  expect(questionIn(phone)?.deliveryId).not.toBe(before.deliveryId)
  // It says yes to nothing else either.
  expect(phone.deliveries.questionOf({ text: '对' } as TextTurn)).toBe('over')
  expect(await sendWritten(phone)).toBeUndefined()
})

/**
 * Appends to the draft, as further typing does: '对' becomes '对，就是这样'. Replacing it would look like
 * a new text.
 */
const typeOn = ({ turns }: Phone): void => turns.updateDraft(`${turns.composer.draft.value}，就是这样`)

// The counterpart of the table above. Writing, an answer elsewhere and a new reading leave the
// text without a question; the same steps followed by typeOn bind it to the next one, because its
// writer went on below that question.
it.each<[string, Step[]]>([
  ['begun after a spoken answer, before the chat was read again', [speak, write]],
  ['gone on with since its own question was answered aloud', [write, speak, typeOn]],
  ['gone on with since another phone has answered', [write, answerElsewhere, readAgain, typeOn]],
  [
    'there when its writer left, who has just come back',
    [write, answerElsewhere, readAgain, leave, ({ visit }) => visit.activity.show()],
  ],
  [
    'begun when the whole question could be read, and its reply had not ended',
    [
      async (phone) => {
        // Set before the answer is sent, since the hook has to be there when the reply streams in.
        // It waits until the question can be read in the last row and writes then, before the
        // reply has ended.
        beforeEnd = () =>
          vi
            .waitFor(() => expect(phone.room.rows.value.at(-1)?.content).toContain('背景对不对'))
            .then(() => write(phone))
        await say(phone, '对')
        await hear(phone)
      },
    ],
  ],
])('takes a text for an answer to the newest question that was %s', async (_name, steps) => {
  const phone = await openStory()
  const before = await see(phone)
  for (const step of steps) await step(phone)
  const next = questionIn(phone)!
  expect(next.deliveryId).not.toBe(before.deliveryId)
  expect(await sendWritten(phone)).toBe(next.deliveryId)
})

it('takes a text for an answer to the question to which it was begun while that is open, also when it was gone on with below the next one', async () => {
  const phone = await openStory()
  const delivery = await see(phone)
  write(phone)
  await answerElsewhere(phone)
  await readAgain(phone)
  typeOn(phone)
  expect(questionIn(phone)?.deliveryId).not.toBe(delivery.deliveryId)
  const { value: chatId } = phone.room.conversation.currentChatId
  const isOpenAgain = { status: 'found', sourceStatus: 'current', questionActive: true } as const
  const { replyBinding } = delivery
  // Hands the conversation a read that says the first question is open again, though the server
  // has taken an answer to it. The text must then go back to that question, even though it was
  // last typed on below the next one.
  phone.room.conversation.applyCreationDeliveryRead(chatId!, { ...isOpenAgain, delivery, replyBinding })
  const { value: text } = phone.turns.composer.draft
  expect(phone.deliveries.questionOf({ text } as TextTurn)).toMatchObject({ deliveryId: delivery.deliveryId })
})

it('takes the next words for an answer to the same question when the ones before have not left', async () => {
  const phone = await openStory()
  const { deliveryId } = questionIn(phone)!
  vi.useFakeTimers({ shouldAdvanceTime: true })
  const isSent = say(phone, '对')
  await vi.waitFor(() => expect(phone.turns.composer.draft.value).toBe(''))
  // Typed during the wait of the first send. These words must outlive its failure and keep the
  // same question, which is still unanswered.
  phone.turns.updateDraft('对，就是这样')
  await vi.advanceTimersByTimeAsync(8000)
  expect(await isSent).toBe(false)
  expect(await sendWritten(phone)).toBe(deliveryId)
})

it('shows the next question to whoever answers one that is over, and takes their next words for an answer to it', async () => {
  const phone = await openStory()
  const { deliveryId } = await see(phone)
  await answerElsewhere(phone)
  // The phone hasn't heard of the other answer, so this text still carries the old question and is
  // refused. The refusal makes the page fetch the next question without a reading by the test.
  expect(await say(phone, '对')).toBe(false)
  expect(answerIn(phone)?.status?.label).toBe('当前问题已变化，原文已保留，请按当前问题重新输入')
  await vi.waitFor(() => expect(questionIn(phone)?.deliveryId).not.toBe(deliveryId))
  write(phone)
  expect(await sendWritten(phone)).toBe(questionIn(phone)?.deliveryId)
})

/** The server takes an answer, and the phone doesn't hear of it. */
async function answerUnheard(phone: Phone): Promise<void> {
  // Blocks both ways in which the phone could learn the outcome: the answer to its post is lost,
  // and asking after the request hangs.
  await teller.call('/dev/faults', { path: `${ROOT}/chats/*/message-requests/*`, does: 'hang' })
  const post = { path: `${ROOT}/chats/*/messages`, method: 'POST' }
  await teller.call('/dev/faults', { ...post, does: 'drop-answer', times: 1 })
  expect(await say(phone, '对')).toBe(true)
  const path = `${ROOT}/chats/${phone.room.conversation.currentChatId.value}/creation-deliveries`
  const { deliveryId } = questionIn(phone)!
  // Asks the server directly, because the rows can't show that the question has moved on.
  await vi.waitFor(async () => expect((await teller.call(path)).currentDeliveryId).not.toBe(deliveryId))
}

/** The same aloud. */
async function speakUnheard(phone: Phone): Promise<void> {
  await answerElsewhere(phone)
  // Looks like a recording of this phone that is still being delivered, while the server has
  // already taken the answer. No reply is attached, so the old question stays the newest in the
  // rows. failToSpeak differs only in that its recording has failed.
  phone.spoken.place({
    clientRequestId: 'spoken',
    chatId: phone.room.conversation.currentChatId.value!,
    stage: 'delivering',
    bubble: { voiceMessageId: 'spoken', durationMs: 1000, state: 'sending', recoveryPending: true },
  })
}

async function failToSpeak(phone: Phone): Promise<void> {
  await answerElsewhere(phone)
  phone.spoken.place({
    clientRequestId: 'spoken',
    chatId: phone.room.conversation.currentChatId.value!,
    stage: 'failed',
    bubble: { voiceMessageId: 'spoken', durationMs: 1000, state: 'failed' },
  })
}

// What decides is whether this phone may itself have answered. An answer of its own with an
// unknown end makes the next text an ordinary one, [undefined]. After a failed one the text still
// carries the old question, [deliveryId], and the server refuses it.
it.each<[string, boolean, Step[]]>([
  ['leaves as an ordinary text after a typed answer', true, [answerUnheard]],
  ['leaves as an ordinary text after a spoken answer', true, [speakUnheard]],
  ['is refused when another phone has answered, and a text here was never sent', false, [failToSay, answerElsewhere]],
  ['is refused when another phone has answered, and a recording here was never sent', false, [failToSpeak]],
])('what is said to a question whose end nobody has heard of %s', async (_name, isTaken, steps) => {
  const phone = await openStory()
  const { deliveryId } = await see(phone)
  for (const step of steps) await step(phone)
  expect(questionIn(phone)?.deliveryId).toBe(deliveryId)
  teller.sent.length = 0
  expect(await say(phone, '那把伞还在。')).toBe(isTaken)
  expect(answers()).toEqual([isTaken ? undefined : deliveryId])
  const said = phone.room.rows.value.find(({ content }) => content === '那把伞还在。')
  expect(said?.status?.label).toBe(isTaken ? undefined : '当前问题已变化，原文已保留，请按当前问题重新输入')
})

it('takes the words of a button for no answer, also when others stand in the field', async () => {
  const phone = await openStory()
  await see(phone)
  write(phone)
  // The text differs from the draft, so it is sent without a question, and the draft '对' stays for
  // its own send.
  expect(await phone.turns.send('开始整理')).toBe(true)
  expect([answers(), phone.turns.composer.draft.value]).toEqual([[undefined], '对'])
})

it.each<[string, boolean, Step[]]>([
  ['as long as nothing was said since', true, []],
  ['not when something was said since', false, [answerElsewhere]],
])('takes a text for an answer while the questions are unknown: %s', async (_name, isAnswer, steps) => {
  const phone = await openStory()
  const { deliveryId } = await see(phone)
  write(phone)
  for (const step of steps) await step(phone)
  // Nine losses keep the questions unknown beyond this one reading. The messages still arrive, and
  // they alone must show whether something was said since the text was begun.
  await teller.call('/dev/faults', { path: QUESTIONS, does: 'drop-request', times: 9 })
  await phone.room.conversation.refreshLatest()
  expect(phone.room.conversation.creationDeliveryRestore.value?.status).toBe('unknown')
  expect(phone.deliveries.questionOf({ text: '对' } as TextTurn) === 'over').toBe(!isAnswer)
  expect(await sendWritten(phone)).toBe(isAnswer ? deliveryId : undefined)
})

it('takes kept words for an answer to the newest question, also when the phone shows its copy of the chat before them', async () => {
  const before = await openStory()
  await see(before)
  // The copy is taken before the other phone answers, so it ends with the old question. Words
  // bound by the copy instead of the later reading would go to the wrong one.
  before.room.keepSnapshot()
  write(before)
  leave(before)
  await answerElsewhere(before)
  // A new window of a browser doesn't know yet which chat it will show, and whose words its field will hold.
  for (const key of steadyStorage.keys()) if (key.startsWith('lumo.createChat.window')) steadyStorage.remove(key)
  const phone = createPage()
  await phone.room.seedSnapshot()
  // The copy already fills the rows while the field is empty; the kept words come with restore,
  // when the chat is known.
  expect([phone.room.rows.value.length > 0, phone.turns.composer.draft.value]).toEqual([true, ''])
  await phone.room.restore()
  expect(phone.turns.composer.draft.value).toBe('对')
  const { deliveryId } = questionIn(phone)!
  expect(deliveryId).not.toBe(questionIn(before)!.deliveryId)
  expect(await sendWritten(phone)).toBe(deliveryId)
})

it.each<[string, boolean, Step[]]>([
  ['stands there then', true, []],
  ['comes later', false, [answerElsewhere, readAgain]],
])('takes words that were begun before the chat was there for an answer to what %s', async (_name, isAnswer, steps) => {
  const before = await openStory()
  await see(before)
  leave(before)
  const phone = createPage()
  // Written before restore, when the page has no rows at all. The text is bound to what the first
  // reading brings; a question that comes with a later reading is too late for it.
  write(phone)
  await phone.room.restore()
  for (const step of steps) await step(phone)
  expect(await sendWritten(phone)).toBe(isAnswer ? questionIn(before)?.deliveryId : undefined)
})

it('takes no text for an answer to a question that came after it was begun, though nobody knew yet what was asked then', async () => {
  const before = await openStory()
  const { deliveryId } = await see(before)
  const phone = await reopenUnasked(before)
  write(phone)
  // Uses the id from the old page, as answerElsewhere would look for a question in the new page
  // and find none.
  await teller.say(phone.room.conversation.currentChatId.value!, '对', { creationDeliveryRef: { deliveryId } })
  await phone.room.conversation.refreshLatest()
  await vi.waitFor(() => expect(questionIn(phone)).toBeDefined(), 3000)
  phone.deliveries.noteSeen(questionIn(phone)!.deliveryId)
  teller.sent.length = 0
  // The question was unknown when the text was begun, yet the answer given since shows that it
  // can't be the one that stands there now.
  expect(phone.deliveries.questionOf({ text: '对' } as TextTurn)).toBe('over')
  expect(await phone.turns.send('对')).toBe(true)
  expect(answers()).toEqual([undefined])
})

it('takes words that were kept in a longer chat for an answer to its question when their writer returns there', async () => {
  const phone = await openStory()
  const { deliveryId } = questionIn(phone)!
  const { value: chatId } = phone.room.conversation.publicChatId
  write(phone)
  // Opens a second, shorter chat with a draft of its own. Returning must bring back both the words
  // and the question of the longer chat, not what was noted for this one.
  await phone.room.switchChat()
  await say(phone, TOLD[0]!)
  await hear(phone)
  phone.turns.updateDraft(TOLD[1]!)
  await phone.room.switchChat(chatId!)
  expect(phone.turns.composer.draft.value).toBe('对')
  phone.deliveries.noteSeen(deliveryId)
  teller.sent.length = 0
  expect(await phone.turns.send('对')).toBe(true)
  expect(answers()).toEqual([deliveryId])
})

it('takes kept words for an answer to the question that is open when their writer comes back, also when they left before the last one was known', async () => {
  const phone = await openStory()
  const { deliveryId } = await see(phone)
  write(phone)
  // One loss leaves the questions unknown at the moment of leaving. The kept words must still find
  // the question that is open on return.
  await teller.call('/dev/faults', { path: QUESTIONS, does: 'drop-request', times: 1 })
  await phone.room.conversation.refreshLatest()
  leave(phone)
  await teller.say(phone.room.conversation.currentChatId.value!, '对', { creationDeliveryRef: { deliveryId } })
  await comeBack(phone)
  const next = questionIn(phone)!
  expect(next.deliveryId).not.toBe(deliveryId)
  phone.deliveries.noteSeen(next.deliveryId)
  await phone.turns.send('对')
  expect(answers().at(-1)).toBe(next.deliveryId)
})

it('takes kept words for an answer to the question of their own chat, also when their writer came from a shorter one that was still being read', async () => {
  const phone = await openStory()
  const { conversation } = phone.room
  const longer = conversation.publicChatId.value!
  write(phone)
  await phone.room.switchChat()
  await say(phone, TOLD[0]!)
  await hear(phone)
  // Left running on purpose, so that the reading of the shorter chat overlaps the switch. Both are
  // awaited below, so a late result has had its chance to disturb the binding.
  const isRead = readAgain(phone)
  phone.turns.updateDraft(TOLD[1]!)
  await Promise.all([isRead, phone.room.switchChat(longer)])
  const { deliveryId } = questionIn(phone)!
  phone.deliveries.noteSeen(deliveryId)
  await phone.turns.send('对')
  expect(answers().at(-1)).toBe(deliveryId)
})

it('takes a text for an answer to the newest question, also when nobody knew yet that the one before was over', async () => {
  const phone = await openStory()
  const { conversation } = phone.room
  const { deliveryId } = await see(phone)
  const answer = await teller.say(conversation.currentChatId.value!, '对', { creationDeliveryRef: { deliveryId } })
  await teller.call('/dev/faults', { path: QUESTIONS, does: 'drop-request', times: 1 })
  await conversation.refreshLatest({ userMessageEventId: String(answer.userMessageEventId) })
  expect(conversation.creationDeliveryRestore.value?.status).toBe('unknown')
  write(phone)
  // null and not 'over': the answer was there before the text was begun, so the text is meant for
  // a question that isn't known yet. Once the list is found, it is bound to that one.
  expect(phone.deliveries.questionOf({ text: '对' } as TextTurn)).toBeNull()
  await vi.waitFor(() => expect(conversation.creationDeliveryRestore.value?.status).toBe('found'), 3000)
  const next = questionIn(phone)!
  phone.deliveries.noteSeen(next.deliveryId)
  await phone.turns.send('对')
  expect(answers().at(-1)).toBe(next.deliveryId)
})
