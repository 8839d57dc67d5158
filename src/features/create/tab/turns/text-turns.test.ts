/*
 * Disturbs the way of a text from the composer to the server with planned faults, and checks what
 * the teller is told, what is posted and what stays in the field. openTalk opens a new chat inside
 * an effect scope, and each fault is set before the call it is meant for. A text on its way keeps
 * the next one back, but asking what became of a text does not.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import { messages } from '@/platform/messages/message-state'
import { openCreationPhone, type CreationPhone } from '../../../../../tests/support/creation-phone'
import { createConversationRoom } from '../conversation/conversation-room'
import { createVisit } from '../visit/visit'
import { createTextTurns } from './text-turns'

const RESERVATIONS = '/api/v1/creation/chats/*/input-intents'
const FIRST = '外婆在灯笼巷修伞。'
const NEXT = '那把伞总是往我这边歪。'

let teller: CreationPhone
let page: EffectScope

beforeEach(async () => {
  teller = await openCreationPhone()
  page = effectScope()
})
afterEach(() => {
  page.stop()
  teller.close()
  vi.restoreAllMocks()
})

/** The texts that the server has got. */
const posted = (): unknown[] =>
  teller.sent.filter(({ path, body }) => path.endsWith('/messages') && 'text' in body).map(({ body }) => body.text)

async function openTalk() {
  const phone = page.run(() => {
    const visit = createVisit()
    const room = createConversationRoom(visit)
    visit.activity.show()
    return { visit, room, turns: createTextTurns(visit, room) }
  })!
  await phone.room.restore()
  await phone.room.switchChat()
  return phone
}

type Phone = Awaited<ReturnType<typeof openTalk>>

it.each([
  [false, '当前网络不可用，请检查连接后重试。'],
  [true, '暂时没连上，请稍后重试'],
])('says why a text could not be sent again (online: %s)', async (isOnline, text) => {
  const { room, turns } = await openTalk()
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(isOnline)
  await teller.call('/dev/faults', { path: '/api/v1/creation/chats/*', does: 'drop-request' })
  expect(await turns.send(FIRST)).toBe(false)
  // Clears what the failed send may have shown, so the toast checked below comes from resend.
  messages.hideToast()
  await turns.resend(room.conversation.messages.value.at(-1)?.status?.requestId ?? '')
  expect(messages.state.toast?.text).toBe(text)
})

it('says at the first tap why a text can not be sent again whose question is over', async () => {
  const { room, turns } = await openTalk()
  // This fault strikes once: the first send fails at the reservation, while the resend gets past
  // it and meets the 409 at the message itself.
  await teller.call('/dev/faults', { path: RESERVATIONS, does: 'drop-request', times: 1 })
  expect(await turns.send(FIRST)).toBe(false)
  const isOver = { does: 'refuse', status: 409, code: 'creation_input_scope_changed' }
  await teller.call('/dev/faults', { path: '/api/v1/creation/chats/*/messages', method: 'POST', ...isOver })
  messages.hideToast()
  await turns.resend(room.conversation.messages.value.at(-1)?.status?.requestId ?? '')
  expect(messages.state.toast?.text).toBe('当前问题已变化，原文已保留，请按当前问题重新输入')
})

/** How a text can be leaving without the composer's doing. Each gives the end of its way. */
const ways: Record<string, (phone: Phone) => Promise<{ end: Promise<unknown> }>> = {
  async 'sent again'({ room, turns }) {
    await teller.call('/dev/faults', { path: RESERVATIONS, does: 'drop-request', times: 1 })
    expect(await turns.send(FIRST)).toBe(false)
    await teller.call('/dev/faults', { path: RESERVATIONS, does: 'answer-late', delayMs: 100, times: 1 })
    // Wrapped in an object, because an async function that returned the bare promise would settle
    // only after the text had left.
    return { end: turns.resend(room.conversation.messages.value.at(-1)?.status?.requestId ?? '') }
  },
  async 'left behind'({ visit, room, turns }) {
    await teller.call('/dev/faults', { path: RESERVATIONS, does: 'answer-late', delayMs: 100, times: 1 })
    const end = turns.send(FIRST)
    // The text has to be on its way before the page is hidden, or there would be nothing to leave
    // behind.
    await vi.waitFor(() => expect(room.conversation.messages.value.at(-1)?.status?.kind).toBe('sending'))
    visit.activity.hide()
    turns.forgetSends()
    room.rest()
    visit.activity.show()
    // Not awaited, so the next text can be tried while the chat is still being restored.
    void room.restore()
    return { end }
  },
}

it.each(Object.keys(ways))('keeps the next text in the field until one that was %s has left', async (way) => {
  const phone = await openTalk()
  const { turns } = phone
  const leaving = await ways[way]?.(phone)
  turns.updateDraft(NEXT)
  // Refused while FIRST is held up by the late reservation. NEXT doesn't follow by itself
  // afterwards either: it stays in the draft, and FIRST is the one text posted.
  expect(await turns.send(NEXT)).toBe(false)
  await leaving?.end
  expect([posted(), turns.composer.draft.value]).toEqual([[FIRST], NEXT])
})

it('holds nobody up while they ask what became of a text: that may take minutes', async () => {
  const { room, turns } = await openTalk()
  await teller.call('/dev/faults', { path: '/api/v1/creation/chats/*/messages', does: 'drop-request', method: 'POST' })
  // The question about the text gets no answer, so the asking is still busy when the lock is
  // looked at.
  await teller.call('/dev/faults', { path: '/api/v1/creation/chats/*/message-requests/*', does: 'hang' })
  await turns.send(FIRST)
  const statusNow = () => room.conversation.messages.value.at(-1)?.status
  room.conversation.retryPendingTurn(statusNow()?.requestId)
  expect(statusNow()).toMatchObject({ busy: true, action: 'reload' })
  expect(turns.sendLocked.value).toBe(false)
})
