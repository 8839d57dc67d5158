/*
 * Drives the material counts through a conversation room and a visit, then checks the rows that
 * come out and the requests that went out. Each test opens a page in the shared effect scope,
 * tells something through the shared phone, and refreshes the conversation so that new replies
 * reach the counts. Counts arrive later than the rows, so the tests wait for them.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import { openCreationPhone, type CreationPhone } from '../../../../../tests/support/creation-phone'
import { createConversationRoom, type ConversationRoom } from '../conversation/conversation-room'
import { createVisit, type Visit } from '../visit/visit'
import { createMaterialCounts } from './material-counts'

let teller: CreationPhone
let page: EffectScope

async function openPage(): Promise<{ visit: Visit; room: ConversationRoom }> {
  const phone = beginPage()
  await phone.room.restore()
  return phone
}

function beginPage(): { visit: Visit; room: ConversationRoom } {
  return page.run(() => {
    const visit = createVisit()
    // The callback closes over materials, which can only be made once the room exists. It must not
    // be called before the next statement has run, or it would touch an uninitialized const.
    const room: ConversationRoom = createConversationRoom(visit, { rowSources: [(rows) => materials.addCounts(rows)] })
    const materials = createMaterialCounts(visit, room)
    // Targets stay empty until the visit is active, so no count would be asked for without this.
    visit.activity.show()
    return { visit, room }
  })!
}

const countReads = (): number => teller.sent.filter(({ path }) => path.endsWith('/material-summary')).length

beforeEach(async () => {
  page = effectScope()
  teller = await openCreationPhone('interview')
})
afterEach(() => {
  // Stopping the scope ends the pollers first, so none of them asks a phone that is already
  // closed.
  page.stop()
  teller.close()
  vi.useRealTimers()
})

it('tells below the newest six replies what has come together, on lines that were free before', async () => {
  const { room } = await openPage()
  await room.switchChat()
  const chatId = room.conversation.currentChatId.value ?? ''
  for (let told = 1; told <= 8; told += 1) await teller.say(chatId, `第${told}把伞是红的。`)
  await room.conversation.refreshLatest()
  const replies = () => room.rows.value.filter(({ replyToUserMessageEventId }) => replyToUserMessageEventId)
  // Checked without waiting: a line is reserved as soon as its reply is in the rows, before any
  // count is known.
  expect(replies().map(({ materialCountReserved }) => materialCountReserved === true)).toEqual([
    false,
    false,
    ...Array(6).fill(true),
  ])
  // A total includes all earlier messages, so the third reply shows 3 although the first two have
  // no line.
  await vi.waitFor(() => {
    const totals = replies().map(({ materialCount }) => materialCount?.total)
    expect(totals).toEqual([undefined, undefined, 3, 4, 5, 6, 7, 8])
  })
})

it('keeps these lines free also at the next visit, before the server has answered', async () => {
  const { room } = await openPage()
  await room.switchChat()
  await teller.say(room.conversation.currentChatId.value ?? '', '外婆在灯笼巷修伞。')
  await room.conversation.refreshLatest()
  const linesOf = ({ rows }: ConversationRoom) => rows.value.map((row) => row.materialCountReserved === true)
  await vi.waitFor(() => expect(linesOf(room).at(-1)).toBe(true))
  room.keepSnapshot()
  const next = beginPage()
  await vi.waitFor(async () => {
    await next.room.seedSnapshot()
    expect(linesOf(next.room)).toEqual([false, true])
  })
})

it('asks for nothing while the page is covered, and again when it is back', async () => {
  const { visit, room } = await openPage()
  await room.switchChat()
  const chatId = room.conversation.currentChatId.value ?? ''
  // A count that arrived would mark its message ready and end the asking, so the request is made
  // to fail beforehand.
  await teller.call('/dev/faults', { path: `/api/v1/creation/chats/${chatId}/material-summary`, does: 'drop-request' })
  await teller.say(chatId, '外婆在灯笼巷修伞。')
  vi.useFakeTimers({ shouldAdvanceTime: true })
  await room.conversation.refreshLatest()
  await vi.waitFor(() => expect(countReads()).toBeGreaterThan(1))
  visit.activity.hide()
  // Hiding reaches the watches through a watcher that runs a moment later, so the baseline is
  // taken only after that.
  await vi.advanceTimersByTimeAsync(100)
  const before = countReads()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(countReads()).toBe(before)
  visit.activity.show()
  await vi.waitFor(() => expect(countReads()).toBe(before + 1))
})
