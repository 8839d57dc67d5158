/*
 * Tests the room's interactions against a fake account app whose two routes answer through the
 * replaceable functions `ticket` and `act`. Tests swap these between steps to play a busy server,
 * a late answer or a missing ticket, while a posed live controller supplies the phase, the
 * permissions and the answers to comments. openRoom sets up each room in an effect scope of its
 * own, and afterEach stops it so that its watchers do not reach into the next test.
 */
import { effectScope, watch } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { consumeDanmakuLoginIntent } from '@/features/consume/danmaku/danmaku-login-intent'
import { messages } from '@/platform/messages/message-state'
import { openAccountApp, signInAs, signOut, type AccountApp } from '../../../../../tests/support/account-app'
import { openPageSetup } from '../../../../../tests/support/page-setup'
import { poseLiveController } from '../../../../../tests/support/posed-live-controller'
import type { RoomVisitor } from './room-core'
import { useRoomInteractions } from './use-room-interactions'

const AT = '2026-12-24T12:00:00Z'
/**
 * Only `state` varies: 'issued' does not admit a profile visitor, 'seated' does. checkedInAt is
 * null in both, so it plays no part in the difference.
 */
const ticketIn = (state: string) => ({
  ticketId: 't1',
  premiereId: 'p1',
  displayTicketNo: 'No. 1',
  ownerName: '陈默',
  dramaTitle: '伞',
  source: 'assist',
  zone: '观众席',
  seatCode: 'B-08',
  state,
  issuedAt: AT,
  checkedInAt: null,
  seatedAt: null,
  revision: 1,
  slotLabel: '今晚',
  startsAt: AT,
  opensAt: AT,
  closesAt: AT,
})

type Answer = { status?: number; error?: string; data?: unknown }
let app: AccountApp
/**
 * The routes look these up at each request, so assigning a new function changes the next answer
 * without reopening the app.
 */
let ticket: () => Answer | Promise<Answer>
let act: () => Answer | Promise<Answer>

beforeEach(() => {
  ticket = () => ({ data: ticketIn('seated') })
  // Acts fail by default; a test that needs one to arrive has to replace this.
  act = () => ({ status: 503, error: 'busy' })
  app = openAccountApp({
    '/api/v1/premieres/p1/ticket': () => ticket(),
    '/api/v1/premieres/p1/live-events': () => act(),
  })
  signInAs('chenmo')
})
const scopes: { stop(): void }[] = []
afterEach(() => {
  // splice empties the list as it hands out the scopes, so none is stopped a second time after a
  // later test.
  scopes.splice(0).forEach((scope) => scope.stop())
  consumeDanmakuLoginIntent('')
  messages.hideToast()
  app.close()
  window.localStorage.clear()
})

function openRoom(visitor: RoomVisitor = {}) {
  const live = poseLiveController('p1')
  const scope = effectScope()
  scopes.push(scope)
  const room = scope.run(() => useRoomInteractions(live.controller))
  if (!room) throw new Error('no room')
  room.enter({ premiereId: 'p1', ...visitor })
  // Outside the interactive phase handleRoomAction ignores everything but 'switch-view', so most
  // tests need this step.
  live.displayPhase.value = 'interactive'
  return { live, room }
}

const toast = () => messages.state.toast?.text
const sentActs = () => app.sent.filter(({ path }) => path.endsWith('/live-events')).map(({ body }) => body)
const fromProfile: RoomVisitor = { isFromProfile: true, ticketId: 't1' }

it('lets somebody who came by a profile join in once their ticket is checked in', async () => {
  ticket = () => ({ data: ticketIn('issued') })
  const { room } = openRoom(fromProfile)
  await vi.waitFor(() => expect(room.admission.unavailableMessage.value).toBe('检票后可参与评论'))
  // canWrite stops this before a request goes out, so the toast is the room's own and not the
  // failure text of the default 503.
  room.handleRoomAction('moved')
  expect(toast()).toBe('检票后可参与互动')
  expect((await room.comments.submit('好看')).ok).toBe(false)

  ticket = () => ({ data: ticketIn('seated') })
  // Goes through because the room is shown, the visitor is not admitted, and t1 is a known ticket
  // of somebody signed in.
  room.admission.recheck()
  await vi.waitFor(() => expect(room.admission.unavailableMessage.value).toBeNull())
  expect((await room.comments.submit('好看')).ok).toBe(true)
})

it('reads the ticket again when the server refuses a comment for lack of it', async () => {
  // Without isFromProfile this visitor is admitted from the start, so the comment goes out and the
  // refusal alone closes the room to them.
  const { room, live } = openRoom({ ticketId: 't1' })
  await vi.waitFor(() => expect(room.admission.check.ticket.value).not.toBeNull())
  live.posed.answerComment = () => ({ ok: false, kind: 'admission-required', message: '', status: 403 })
  // The open promise holds the check in 'checking' long enough for its message to be read.
  let reply: (answer: Answer) => void = () => undefined
  ticket = () => new Promise<Answer>((resolve) => (reply = resolve))
  await room.comments.submit('好看')
  expect(room.admission.unavailableMessage.value).toBe('正在核对票券…')
  // `reply` does nothing until the route has run and put the real resolver in its place; answering
  // before the second request would leave the check waiting.
  await vi.waitFor(() => expect(app.sent.filter(({ path }) => path.endsWith('/ticket'))).toHaveLength(2))
  reply({ data: ticketIn('seated') })
  await vi.waitFor(() => expect(room.admission.unavailableMessage.value).toBeNull())
})

it('keeps a ticket whose check got lost, and drops one that is gone', async () => {
  const { room } = openRoom(fromProfile)
  await vi.waitFor(() => expect(room.admission.isAdmitted.value).toBe(true))
  // A 503 tells nothing about the ticket, so the seated one read earlier still admits. The 404
  // below does tell something, and admission ends.
  ticket = () => ({ status: 503, error: 'busy' })
  await room.admission.refresh()
  expect(room.admission.isAdmitted.value).toBe(true)
  ticket = () => ({ status: 404, error: 'ticket_not_found' })
  await room.admission.refresh()
  expect(room.admission.isAdmitted.value).toBe(false)
})

it('marks a story as moving once, also when the first answer was lost', async () => {
  const { room, live } = openRoom()
  room.handleRoomAction('moved')
  room.handleRoomAction('moved')
  await vi.waitFor(() => expect(toast()).toBe('感动发送失败，请稍后重试'))
  act = () => ({ data: { eventId: 'e1', kind: 'premiere.moved', sequence: 3 } })
  room.handleRoomAction('moved')
  await vi.waitFor(() => expect(room.acts.isMovedConfirmed.value).toBe(true))
  room.handleRoomAction('moved')
  // Four calls make two requests: the second call falls into the first one's flight, and the
  // fourth comes after the confirmation. The retry keeps the same id, so both requests name one
  // act.
  expect(sentActs().map(({ clientEventId }) => clientEventId)).toEqual(['premiere-moved:v1', 'premiere-moved:v1'])
  expect(live.posed.refreshes).toBe(1)
})

it('says nothing of a flower to who has left meanwhile', async () => {
  const { room } = openRoom()
  const told: (string | undefined)[] = []
  // With the sync flush every change of the text is recorded at once; a batched watcher could miss
  // one that is soon replaced.
  const stop = watch(toast, (text) => told.push(text), { flush: 'sync' })
  let reply: (answer: Answer) => void = () => undefined
  act = () => new Promise<Answer>((resolve) => (reply = resolve))
  room.handleRoomAction('flower')
  await vi.waitFor(() => expect(sentActs()).toHaveLength(1))
  // hide raises the visit counter and show does not lower it, so the flower belongs to an earlier
  // visit although the room is visible again.
  room.hide()
  room.show()
  reply({ status: 503, error: 'busy' })
  act = () => ({ status: 503, error: 'busy' })
  // Waiting for a whole later act gives the flower's failure time to surface; the list below then
  // holds the applause's toast alone.
  await room.acts.run('applause')
  stop()
  expect(told).toEqual(['鼓掌失败，请稍后重试'])
  expect(room.acts.flowerEffectRevision.value).toBe(0)
})

it('brings a comment back after the sign-in that it needed', async () => {
  app.close()
  app = openAccountApp()
  const { room } = openRoom()
  await room.comments.submit('好看')
  // The way back to the room is encoded inside the opened address, hence the decoding before the
  // comparison.
  expect(decodeURIComponent(app.opened.join())).toContain('/pages/launch/conference-room?premiereId=p1&role=viewer')
  signInAs('chenmo')
  // A second room plays the page opened anew, so the draft cannot come from the first room's own
  // refs.
  const { comments } = openRoom().room
  expect([comments.isOpen.value, comments.draft.value]).toEqual([true, '好看'])
})

it('shows the comment of a guest who comes back without having signed in to them, and to nobody else', async () => {
  signOut()
  const page = openPageSetup(openRoom)
  const { room } = page.result
  room.comments.toggle()
  room.comments.draft.value = '好看'
  await room.comments.submit('好看')
  room.hide()
  room.show()
  expect([room.comments.isOpen.value, room.comments.draft.value]).toEqual([true, '好看'])
  page.close()
  signInAs('chenmo')
  // The guest's text must not pass to the account that signs in afterwards, so this room starts
  // closed and blank.
  const { comments } = openRoom().room
  expect([comments.isOpen.value, comments.draft.value]).toEqual([false, ''])
})

it('closes what lies over the film when its clip ends, and nothing else', () => {
  const { room, live } = openRoom()
  room.handleRoomAction('comment')
  expect(room.comments.isOpen.value).toBe(true)
  room.comments.draft.value = '好看'
  // The room watches the phase with a sync flush, so the comments are closed on the very next line
  // without waiting for a tick.
  live.displayPhase.value = 'drama'
  expect(room.comments.isOpen.value).toBe(false)
  expect(room.comments.draft.value).toBe('好看')
})

it('shows an author either view, and their panel over a film alone', () => {
  const { room, live } = openRoom()
  room.handleRoomAction('switch-view')
  expect(toast()).toBe('仅主创可切换视角')
  live.change({ permissions: { role: 'creator', canReadProgram: true } })
  live.displayPhase.value = 'theater'
  expect(room.viewRole.value).toBe('creator')
  // 'switch-view' is handled before the phase is looked at, 'dominate' after it, so in the theater
  // the panel stays shut even for a creator.
  room.handleRoomAction('dominate')
  expect(room.panel.mode.value).toBeUndefined()
  live.displayPhase.value = 'interactive'
  room.handleRoomAction('dominate')
  expect(room.panel.mode.value).toBe('dominate')
  room.handleRoomAction('switch-view')
  expect([room.viewRole.value, room.panel.mode.value]).toEqual(['viewer', undefined])
})

it('keeps a full-screen message in its field until it is known to have arrived', async () => {
  const { room, live } = openRoom()
  live.change({ permissions: { role: 'creator', canReadProgram: true } })
  room.handleRoomAction('dominate')
  room.panel.draft.value = '谢谢大家 '
  // The default 503 leaves it open whether the message arrived, so it stays pending and the panel
  // stays up.
  await room.panel.submit('谢谢大家')
  expect(room.panel.pendingContent.value).toBe('谢谢大家')
  expect(room.panel.mode.value).toBe('dominate')
  act = () => ({ data: { eventId: 'e1', kind: 'premiere.dominate', sequence: 3 } })
  await room.panel.submit('另一句')
  expect([room.panel.mode.value, toast(), room.panel.draft.value]).toEqual([undefined, '霸屏寄语已发送', ''])
  const [first, second] = sentActs()
  // While a message is pending, submit repeats it whatever text it is given: the bodies are equal,
  // so '另一句' was not sent.
  expect(second).toEqual(first)
})
