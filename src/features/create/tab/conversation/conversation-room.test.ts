/*
 * Drives a whole telling page against a simulated phone and checks what the room has to keep up
 * when reads are repeated, broken or never end. Rows once in sight stay in the 'ready' phase, and
 * writing stays possible below them. In each test the page is closed before the teller that it
 * talks to.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { watch } from 'vue'
import { openCreationPhone } from '../../../../../tests/support/creation-phone'
import { createTellingPage } from '../../../../../tests/support/telling-page'

it('keeps a talk in sight that was chosen from the list, while its teller comes back and it is read again', async () => {
  const teller = await openCreationPhone('talk')
  const { chatId } = await teller.call('/api/v1/creation/chats', { operation: 'new', conversationId: 'other' })
  await teller.say(String(chatId), '我想讲讲我外婆。')
  const page = createTellingPage('linwan')
  onTestFinished(() => {
    page.close()
    teller.close()
  })
  await page.arrive()
  const { room } = page
  // Picks whichever of the two chats is not open, so that a real switch takes place.
  await page.switchChat(room.conversation.currentChatId.value === chatId ? 'chat-grandma-2' : String(chatId))
  expect(room.phase.value).toBe('ready')
  const phases: string[] = []
  // The sync flush records every change of phase. A queued watcher would miss one that is taken
  // back within the same tick.
  watch(room.phase, (phase) => phases.push(phase), { flush: 'sync' })
  await page.comeBack()
  expect(phases).toEqual([])
})

it('shows the first message of a talk at once after a restart, also when its reply had not been read to its end', async () => {
  const teller = await openCreationPhone('talk', 'chujian')
  await teller.call('/dev/interviewer', { pace: 5 })
  const before = createTellingPage('chujian')
  await before.arrive()
  await before.turns.send('我想讲讲我外婆。')
  before.close()
  const page = createTellingPage('chujian')
  onTestFinished(() => {
    page.close()
    teller.close()
  })
  const { room } = page
  // No request settles from here on, so the rows can only come from what the phone holds.
  vi.stubGlobal('fetch', () => new Promise(() => undefined))
  void page.arrive()
  await room.seedSnapshot()
  expect([room.phase.value, room.rows.value.map(({ content }) => content)]).toEqual(['ready', ['我想讲讲我外婆。']])
})

it('lets somebody write below the copy of a talk that could not be read, also while it is read again', async () => {
  const teller = await openCreationPhone('talk')
  const before = createTellingPage('linwan')
  await before.arrive()
  before.close()
  const page = createTellingPage('linwan')
  onTestFinished(() => {
    page.close()
    teller.close()
  })
  const { room, turns } = page
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('The connection broke')))
  await page.arrive()
  await room.seedSnapshot()
  expect([room.phase.value, turns.sendLocked.value]).toEqual(['ready', false])
  // A read that never ends holds the room in the middle of its second restore, where the next
  // checks look.
  vi.stubGlobal('fetch', () => new Promise(() => undefined))
  void room.restore()
  expect(room.isRestoring.value).toBe(true)
  expect([room.phase.value, turns.sendLocked.value]).toEqual(['ready', false])
})

it('learns what is asked in a talk whose teller left before its story was read, and after the call for its questions was lost', async () => {
  const teller = await openCreationPhone('talk')
  const page = createTellingPage('linwan')
  onTestFinished(() => {
    page.close()
    teller.close()
  })
  const { creationDeliveryRestore, restoreState } = page.room.conversation
  await teller.call('/dev/faults', {
    path: '/api/v1/creation/chats/*/creation-deliveries',
    does: 'drop-request',
    times: 1,
  })
  // Watched before the page arrives, so that the change to 'ready' can't be missed.
  const isRead = new Promise((resolve) => watch(restoreState, (state) => state === 'ready' && resolve(state)))
  void page.arrive()
  await isRead
  // The history is there, but the room sets its standing to 'read' only after onRestored, so
  // isReady is still false.
  expect([page.room.isReady.value, creationDeliveryRestore.value?.status]).toEqual([false, 'unknown'])
  await page.comeBack()
  await vi.waitFor(() => expect(creationDeliveryRestore.value?.status).not.toBe('unknown'), 3000)
})
