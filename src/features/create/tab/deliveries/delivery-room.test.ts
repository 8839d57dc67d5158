import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import { openCreationPhone, type CreationPhone } from '../../../../../tests/support/creation-phone'
import { readReplyStreams } from '../../../../../tests/support/reply-streams'
import { creationReplyDeliveryOf } from '../../chat/messages/delivery-binding'
import { createConversationRoom, type ConversationRoom } from '../conversation/conversation-room'
import { createTextTurns, type TextTurns } from '../turns/text-turns'
import { createVisit, type Visit } from '../visit/visit'
import { createDeliveryRoom, type DeliveryRoom } from './delivery-room'

const ROOT = '/api/v1/creation'
const TOLD = ['我想讲讲我外婆，她在灯笼巷修伞。', '每次下雨，她都撑着一把红伞来接我。', '那把伞总是往我这边歪。']

let teller: CreationPhone
let page: EffectScope
let stopReading: () => void

interface Phone {
  visit: Visit
  room: ConversationRoom
  turns: TextTurns
  deliveries: DeliveryRoom
}

/** Opens the page in a new chat. */
async function openPage(): Promise<Phone> {
  const phone = page.run((): Phone => {
    const visit = createVisit()
    const room: ConversationRoom = createConversationRoom(visit)
    const turns: TextTurns = createTextTurns(visit, room, {
      async prepare(turn) {
        const question = deliveries.questionOf(turn)
        return question ? deliveries.admit(turn.text, question) : {}
      },
      confirmRendered: (chatId, deliveryId) => deliveries.confirmRendered(chatId, deliveryId),
    })
    const { composer } = turns
    const deliveries = createDeliveryRoom(visit, room, { composer, isAllowed: () => true, heardKey: () => null })
    visit.activity.show()
    return { visit, room, turns, deliveries }
  })!
  await phone.room.restore()
  await phone.room.switchChat()
  return phone
}

/** Writes a text and sends it. */
function say({ turns }: Phone, text: string): Promise<boolean> {
  turns.updateDraft(text)
  return turns.send(text)
}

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
  stopReading = readReplyStreams()
})
afterEach(() => {
  page.stop()
  stopReading()
  teller.close()
  vi.useRealTimers()
})

it('confirms asset after asset by an answer that carries its question, and waits until that was seen', async () => {
  const phone = await openStory()
  const { storyId } = questionIn(phone)!
  const asked: unknown[] = []
  for (const does of ['answer-late', 'drop-request', 'drop-answer', undefined, undefined]) {
    const { deliveryId } = questionIn(phone)!
    asked.push(deliveryId)
    const path = `${ROOT}/chats/${phone.room.conversation.currentChatId.value}/creation-deliveries/${deliveryId}/facts`
    if (does) await teller.call('/dev/faults', { path, does, delayMs: 200, times: 1 })
    phone.deliveries.noteSeen(deliveryId)
    const isSent = say(phone, '对')
    await vi.waitFor(() => expect(phone.turns.composer.draft.value).toBe(''))
    expect(answerIn(phone)?.content).toBe('对')
    // A second tap sends nothing, and what was typed on stays until it is sent.
    expect(await say(phone, '对，')).toBe(false)
    expect(await isSent).toBe(true)
    await hear(phone)
    expect(phone.turns.composer.draft.value).toBe('对，')
  }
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
  vi.useFakeTimers({ shouldAdvanceTime: true })
  const isSent = say(phone, '对')
  await vi.waitFor(() => expect(phone.turns.composer.draft.value).toBe(''))
  await vi.advanceTimersByTimeAsync(8000)
  expect(await isSent).toBe(false)
  const { status } = answerIn(phone) ?? {}
  expect(status).toMatchObject({ kind: 'not-sent', action: 'resend' })
  expect(answers()).toEqual([])
  phone.deliveries.noteSeen(deliveryId)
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
  visit.activity.show()
  await room.restore()
}

it.each([
  ['leaves', false],
  ['leaves and comes back', true],
])('sends an answer whose writer %s while its question is being asked about', async (_name, isBack) => {
  const phone = await openStory()
  const { deliveryId } = questionIn(phone)!
  await teller.call('/dev/faults', { path: `${ROOT}/chats/*/creation-deliveries/*`, does: 'answer-late', delayMs: 100 })
  phone.deliveries.noteSeen(deliveryId)
  const isSent = say(phone, '对')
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
