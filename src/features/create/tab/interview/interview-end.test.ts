/*
 * Drives the end of an interview through the real room, composer and handoff against a simulated
 * server. `teller` is that server with its phone, and `page` is the effect scope in which the
 * features live; `beforeEach` makes both anew. Stopping only `page` plays a restart, because
 * `teller` keeps what it has. Faults ordered with `breakNext` lose, delay or refuse single calls,
 * and the tests then look at the draft, the last rows and the commands sent.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import { openCreationPhone, type CreationPhone } from '../../../../../tests/support/creation-phone'
import { createConversationRoom, type ConversationRoom } from '../conversation/conversation-room'
import { createTextTurns, type TextTurns } from '../turns/text-turns'
import { createVisit, type Visit } from '../visit/visit'
import { createInterviewEnd, type InterviewEnd } from './interview-end'

let teller: CreationPhone
let page: EffectScope

interface Phone {
  visit: Visit
  room: ConversationRoom
  turns: TextTurns
  end: InterviewEnd
}

/**
 * Room, turns and end need one another, so the room and the turns get closures that read `end`
 * later. Calling one of them before the last `const` has run would throw. `restore` comes after
 * the whole ring is built, since it brings rows that go through `end.addRows`.
 */
async function openPage(): Promise<Phone> {
  const phone = page.run((): Phone => {
    const visit = createVisit()
    const room: ConversationRoom = createConversationRoom(visit, { rowSources: [(rows) => end.addRows(rows)] })
    const turns: TextTurns = createTextTurns(visit, room, {
      takers: [(turn) => end.taker(turn)],
      prepare: (turn) => end.invitationFor(turn),
      isSendingHeld: () => end.isHolding() || end.isBeingRead(),
    })
    const end: InterviewEnd = createInterviewEnd(visit, room, { composer: turns.composer, isTalking: () => false })
    visit.activity.show()
    return { visit, room, turns, end }
  })!
  await phone.room.restore()
  return phone
}

/**
 * The old scope must stop first, or its watchers and polls would go on answering beside those of
 * the new page.
 */
function restart(): Promise<Phone> {
  page.stop()
  page = effectScope()
  return openPage()
}

/**
 * Waits for the send lock to open, since `isBeingRead` holds sending until the first handoff read
 * has come back or failed.
 */
async function beginInterview(): Promise<Phone> {
  const phone = await openPage()
  await phone.room.switchChat()
  await vi.waitFor(() => expect(phone.turns.sendLocked.value).toBe(false))
  return phone
}

/**
 * Goes through the draft as well as `send`, because the tests are about what remains in the
 * composer afterwards.
 */
function answer({ turns }: Phone, text: string): Promise<boolean> {
  turns.updateDraft(text)
  return turns.send(text)
}

const lastWords = ({ room }: Phone): string[] => room.rows.value.slice(-2).map(({ content }) => content)
/**
 * `order` is spread last, so a test can replace the path or method. As it stands the fault hits
 * one POST to a chat and then is used up.
 */
const breakNext = (order: object): Promise<unknown> =>
  teller.call('/dev/faults', { path: '/api/v1/creation/chats/*', method: 'POST', times: 1, ...order })
/**
 * Only posts to the handoff that carry an `action` count, so ordinary turns to the interviewer
 * don't show up in the list.
 */
const commands = (): unknown[] =>
  teller.sent.flatMap(({ path, body }) => (path.endsWith('/m2') && body.action ? [body.action] : []))

beforeEach(async () => {
  page = effectScope()
  teller = await openCreationPhone('interview')
})
afterEach(() => {
  page.stop()
  teller.close()
})

// The command arrives but its reply is lost, so `send` gives false and the text first stays. The
// history that is read afterwards holds one more such entry than before, and that empties the
// composer.
it('takes an answer out of the composer once the server has heard it, also when nobody said so', async () => {
  const phone = await beginInterview()
  await breakNext({ does: 'drop-answer' })
  expect(await answer(phone, '结束采访')).toBe(false)
  await vi.waitFor(() => expect(phone.turns.composer.draft.value).toBe(''))
  expect(lastWords(phone)).toEqual(['结束采访', expect.stringMatching(/^采访先到这里/)])
  await breakNext({ does: 'drop-answer' })
  await answer(phone, '开始整理')
  await vi.waitFor(() => expect(phone.turns.composer.draft.value).toBe(''))
  expect(commands()).toEqual(['ask', 'finish_and_organize'])
})

// Only the words that were sent leave the draft: `结束采访还有一把伞` minus `结束采访` leaves `还有一把伞`. The lock
// stays shut meanwhile although typing is allowed.
it('keeps what somebody types on while the server hears that the interview ends', async () => {
  const phone = await beginInterview()
  const { turns } = phone
  await breakNext({ does: 'answer-late', delayMs: 200 })
  const isHeard = answer(phone, '结束采访')
  await vi.waitFor(() => expect(phone.end.isHolding()).toBe(true))
  turns.updateDraft('结束采访还有一把伞')
  expect(turns.sendLocked.value).toBe(true)
  expect(await isHeard).toBe(true)
  expect(turns.composer.draft.value).toBe('还有一把伞')
})

// The page is hidden while the call is under way, so the visit that sent it is over and its result
// may not touch the draft. The next history does that instead, and it compares whole texts: `结束采访`
// equals the entry and goes, the longer text doesn't and stays untouched.
it.each([
  { after: 'a moment elsewhere', field: '结束采访', left: '' },
  { after: 'a restart', field: '结束采访', left: '' },
  { after: 'a restart', field: '结束采访还有一把伞', left: '结束采访还有一把伞' },
])('empties the field of what was heard meanwhile: after $after $field becomes $left', async (given) => {
  let phone = await beginInterview()
  await breakNext({ does: 'answer-late', delayMs: 100 })
  const isHeard = answer(phone, '结束采访')
  await vi.waitFor(() => expect(commands()).toEqual(['ask']))
  phone.turns.updateDraft(given.field)
  phone.visit.activity.hide()
  await isHeard
  expect(phone.turns.composer.draft.value).toBe(given.field)
  if (given.after === 'a restart') phone = await restart()
  else phone.visit.activity.show()
  await vi.waitFor(() => expect(lastWords(phone)).toEqual(['结束采访', expect.stringMatching(/^采访先到这里/)]))
  expect(phone.turns.composer.draft.value).toBe(given.left)
})

// After a restart no entry has been seen yet, so each one looks new. What saves the draft is that
// only the last user row is compared: that is `还有一把伞。`, not the earlier `结束采访`.
it('keeps the wish to end an interview also when it was said before, and something else since', async () => {
  let phone = await beginInterview()
  expect(await answer(phone, '结束采访')).toBe(true)
  expect(await answer(phone, '还有一把伞。')).toBe(true)
  await vi.waitFor(() => expect(phone.turns.sendLocked.value).toBe(false))
  phone.turns.updateDraft('结束采访')
  phone = await restart()
  await vi.waitFor(() => expect(phone.room.rows.value.map(({ content }) => content)).toContain('结束采访'))
  expect(phone.turns.composer.draft.value).toBe('结束采访')
})

// In the second chat the refused answer is remembered with none heard before, and the first chat's
// history holds one. Comparing 1 with 0 would pass for success, so the remembered visit has to
// rule it out; the first chat's entry is also known already and doesn't empty the draft as a new
// one.
it.each(['结束采访', '结束采访的时候，她笑了'])(
  'keeps %s unsent in its chat, when 结束采访 was lost in another',
  async (text) => {
    const phone = await beginInterview()
    const { visit, room, turns } = phone
    const { value: firstChat } = room.conversation.currentChatId
    expect(await answer(phone, '结束采访')).toBe(true)
    turns.updateDraft(text)
    visit.leaveChat()
    await room.switchChat()
    await vi.waitFor(() => expect(turns.sendLocked.value).toBe(false))
    await breakNext({ does: 'refuse', status: 409 })
    expect(await answer(phone, '结束采访')).toBe(false)
    visit.leaveChat()
    await room.switchChat(firstChat!)
    await vi.waitFor(() => expect(lastWords(phone)[0]).toBe('结束采访'))
    expect(turns.composer.draft.value).toBe(text)
  },
)

// A refusal adds nothing to the history, so the draft waits and the same words can be sent again.
it('keeps an answer that was refused', async () => {
  const phone = await beginInterview()
  await breakNext({ does: 'refuse', status: 409 })
  expect(await answer(phone, '结束采访')).toBe(false)
  expect(phone.turns.composer.draft.value).toBe('结束采访')
  expect(await answer(phone, '结束采访')).toBe(true)
  expect(phone.turns.composer.draft.value).toBe('')
})

// The interview is finished behind the page's back and the first handoff read is dropped, so the
// page knows no state and no invitation. Sending is open nevertheless, because a failed read no
// longer counts as being read. `invitationFor` must then ask again before the turn goes, or the
// reply would not come from the architect.
it('follows the curator also when the page has not heard yet that they are done', async () => {
  const { room } = await beginInterview()
  const handoff = `/api/v1/creation/chats/${room.conversation.currentChatId.value}/m2`
  await teller.call(handoff, { action: 'finish_and_organize', clientRequestId: 'done' })
  page.stop()
  page = effectScope()
  // The fault has to be in place before `openPage`, whose first read of the handoff is the one to
  // lose.
  await teller.call('/dev/faults', { path: handoff, method: 'GET', times: 1, does: 'drop-request' })
  const phone = await openPage()
  await vi.waitFor(() => expect(phone.turns.sendLocked.value).toBe(false))
  await answer(phone, '开始吧')
  await vi.waitFor(() => expect(lastWords(phone)[1]).toMatch(/^好，《.+》交给我/))
})

// The late answer keeps `isBeingRead` true for about 200 ms, which leaves time to see that the
// lock holds back sending but not the draft.
it('lets somebody write while the page asks how far the interview is', async () => {
  const { room } = await beginInterview()
  const handoff = `/api/v1/creation/chats/${room.conversation.currentChatId.value}/m2`
  page.stop()
  page = effectScope()
  await teller.call('/dev/faults', { path: handoff, method: 'GET', times: 1, does: 'answer-late', delayMs: 200 })
  const { end, turns } = await openPage()
  await vi.waitFor(() => expect(end.isBeingRead()).toBe(true))
  turns.updateDraft('外婆的伞')
  expect([turns.composer.draft.value, turns.sendLocked.value]).toEqual(['外婆的伞', true])
  await vi.waitFor(() => expect(turns.sendLocked.value).toBe(false))
})
