/*
 * Exercises `createPremiereDanmaku` through its public methods, with a fake account app in place
 * of the server and a plain listener set in place of the realtime source. `openRoom` attaches a
 * viewer to `p1`; a test then lets danmaku arrive with `hear`, sends its own with `submit`, and
 * reads the outcome from the state. Requests go through the replaceable `answer`, so a test
 * decides whether and when a send succeeds. The clock, the sign-in and `answer` are set before
 * each test, and rooms, preference and app are cleaned up after it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { consumeDanmakuLoginIntent } from '@/features/consume/danmaku/danmaku-login-intent'
import { getDanmakuPreferenceStore } from '@/features/consume/danmaku/danmaku-preference'
import { createListeners } from '@/lib/listeners'
import { monotonicNowMs, noteServerTime } from '@/platform/clock'
import { messages } from '@/platform/messages/message-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import type { PremiereRealtimeEvent } from './event-decode'
import { createPremiereDanmaku } from './premiere-danmaku'

/**
 * Ages in the tests count from this moment, which `beforeEach` also notes as the server's time.
 */
const NOW_MS = Date.parse('2026-12-24T12:00:00Z')
const words = (danmakuId: string, change: object = {}) => ({
  danmakuId,
  programItemId: 'clip',
  programOffsetMs: 0,
  content: '泪目',
  actorRole: 'audience',
  actorDisplayName: '小满',
  occurredAt: new Date(NOW_MS).toISOString(),
  ...change,
})

type Answer = { status?: number; error?: string; data?: unknown }
let app: AccountApp
/**
 * Looked up at each request, so a test can swap it while the room is already open.
 */
let answer: () => Answer | Promise<Answer>
/**
 * Bears the same id as `words('own')`, so the answer and the event speak of one danmaku.
 */
const accept = (): Answer => ({ data: { danmakuId: 'own', item: words('own'), deduplicated: false } })

beforeEach(() => {
  noteServerTime(NOW_MS, monotonicNowMs())
  answer = accept
  const send = () => answer()
  app = openAccountApp({ '/api/v1/premieres/p1/danmaku': send, '/api/v1/premieres/p2/danmaku': send })
  signInAs('chenmo')
})
afterEach(() => {
  // `splice(0)` empties the list while handing over its entries, so no room is disposed of twice.
  opened.splice(0).forEach((dispose) => dispose())
  // One test switches danmaku off, and the store would carry that into the next.
  getDanmakuPreferenceStore().setEnabled(true)
  consumeDanmakuLoginIntent('')
  messages.hideToast()
  app.close()
})

const opened: (() => void)[] = []
function openRoom(isInteractive = true) {
  const danmaku = createPremiereDanmaku('viewer')
  const listeners = createListeners<[event: PremiereRealtimeEvent]>()
  const source = { subscribeEvents: listeners.add }
  danmaku.attach(source, 'p1')
  danmaku.setInteractive(isInteractive)
  opened.push(danmaku.dispose)
  return {
    danmaku,
    // Attaches the same source again, as on a return to the page or a change of premiere.
    enter: (premiereId = 'p1') => danmaku.attach(source, premiereId),
    hear(payload: object, premiereId = 'p1') {
      const event = { eventId: 'e', premiereId, sequence: 1, kind: 'premiere.danmaku', projectionVersion: 'v' }
      listeners.tell({ ...event, payload: { ...payload } })
    },
    texts: () => danmaku.state.value.items.map(({ content }) => content),
  }
}

/**
 * Client message ids in the order of the requests, failed ones included.
 */
const sentIds = () => app.sent.filter(({ path }) => path.endsWith('/danmaku')).map(({ body }) => body.clientMessageId)

it('lets danmaku fly in five lanes, each of them once', () => {
  const { danmaku, hear, texts } = openRoom()
  for (const id of ['1', '2', '3', '4', '5', '6', '6']) hear(words(id))
  const { items } = danmaku.state.value
  // The repeated `6` adds nothing, and the sixth danmaku is back in lane 0.
  expect(items.map(({ lane }) => lane)).toEqual([0, 1, 2, 3, 4, 0])
  // The duration goes with the lane, in steps of 1.8 s: lane 4 starts over at 13, and so does the
  // sixth danmaku in lane 0.
  expect(items.map(({ durationSeconds }) => durationSeconds)).toEqual([13, 14.8, 16.6, 18.4, 13, 13])
  hear(words('7', { actorRole: 'creator', actorDisplayName: '林晚', content: '谢谢' }))
  expect(texts().at(-1)).toBe('主创 · 林晚：谢谢')
})

it.each([
  ['9 s old', { occurredAt: new Date(NOW_MS - 9000).toISOString() }, 'p1', 1],
  ['11 s old', { occurredAt: new Date(NOW_MS - 11_000).toISOString() }, 'p1', 0],
  ['of another premiere', {}, 'p2', 0],
])('shows danmaku by the time of the server: one %s', (_name, change, premiereId, count) => {
  const { hear, texts } = openRoom()
  hear(words('1', change), premiereId)
  expect(texts()).toHaveLength(count)
})

it.each(['the answer', 'the event'])('shows one’s own danmaku once when %s comes first', async (first) => {
  const { danmaku, hear, texts } = openRoom()
  let reply: (value: Answer) => void = () => undefined
  answer = () => new Promise<Answer>((resolve) => (reply = resolve))
  const sending = danmaku.submit('泪目')
  // Before the server has answered there is no name in front of one's own words.
  expect(texts()).toEqual(['泪目'])
  // `reply` is a no-op until the request has gone out; called sooner, it would leave `sending`
  // waiting forever.
  await vi.waitFor(() => expect(sentIds()).toHaveLength(1))
  if (first === 'the event') hear(words('own'))
  reply(accept())
  await sending
  hear(words('own'))
  expect(texts()).toEqual(['小满：泪目'])
  expect(danmaku.state.value.items).toMatchObject([{ own: true, pending: false }])
  expect(danmaku.state.value).toMatchObject({ draft: '', composerOpen: false, sending: false })
})

it('lets nothing fly over a clip that was said about the one before', () => {
  const { danmaku, hear, texts } = openRoom()
  hear(words('1'))
  danmaku.beginClip()
  expect(texts()).toEqual([])
  // Two seconds old would be fresh enough by age alone; it is refused because it was said before
  // the clip began.
  hear(words('2', { occurredAt: new Date(NOW_MS - 2000).toISOString() }))
  expect(texts()).toEqual([])
  hear(words('3', { occurredAt: new Date(NOW_MS + 1000).toISOString() }))
  expect(texts()).toHaveLength(1)
})

it('keeps the words until they have arrived, and sends them again under one id', async () => {
  const { danmaku, texts } = openRoom()
  danmaku.compose()
  answer = () => Promise.reject(new Error('offline'))
  await danmaku.submit('泪目')
  expect(danmaku.state.value).toMatchObject({ draft: '泪目', composerOpen: true, sending: false })
  expect(texts()).toEqual([])
  answer = accept
  await danmaku.submit('😭 泪目', true)
  await danmaku.submit('泪目')
  await danmaku.submit('泪目')
  // The four ids belong to the failed send, the picked phrase, the retry and a new send. The retry
  // reuses the first id; once the words have arrived, the same words get a new one.
  const [first, , second, third] = sentIds()
  expect(second).toBe(first)
  expect(third).not.toBe(first)
})

it('keeps typed words while a picked one is sent, while no clip is on, and over an absence', async () => {
  const { danmaku, enter } = openRoom()
  danmaku.updateDraft('还没写完')
  await danmaku.submit('😭 泪目', true)
  danmaku.compose()
  danmaku.setInteractive(false)
  // Leaving the clip closes the field but doesn't touch the draft.
  expect(danmaku.state.value).toMatchObject({ draft: '还没写完', composerOpen: false })
  danmaku.detach()
  enter()
  expect(danmaku.state.value.draft).toBe('还没写完')
  danmaku.detach()
  // Another person in the same premiere is another owner, so the draft must not show up for them.
  signInAs('linwan')
  enter()
  expect(danmaku.state.value.draft).toBe('')
})

it('hears after an absence that the words have arrived', async () => {
  const { danmaku, enter } = openRoom()
  let reply: (value: Answer) => void = () => undefined
  answer = () => new Promise<Answer>((resolve) => (reply = resolve))
  const sending = danmaku.submit('泪目')
  await vi.waitFor(() => expect(sentIds()).toHaveLength(1))
  danmaku.detach()
  enter()
  // The send outlives the absence: the same owner finds it still running.
  expect(danmaku.state.value).toMatchObject({ draft: '泪目', sending: true })
  reply(accept())
  await sending
  expect(danmaku.state.value).toMatchObject({ draft: '', sending: false })
  // The toast belongs to the visit in which the words were sent, and that one is over.
  expect(messages.state.toast).toBeUndefined()
})

it('shows none to who switched them off, and not later either', async () => {
  const { danmaku, hear, texts } = openRoom()
  danmaku.disable()
  hear(words('1'))
  await danmaku.submit('泪目')
  danmaku.enable()
  // The same id again: a danmaku heard while they were off counts as seen.
  hear(words('1'))
  expect(texts()).toEqual([])
})

it('brings the words back after a sign-in, as soon as there is a film to write over', async () => {
  // The new app has nobody signed in, so `submit` leads to the sign-in instead of sending.
  app.close()
  app = openAccountApp()
  const { danmaku } = openRoom()
  await danmaku.submit('泪目')
  // The way back is nested in the query of the opened page, hence the decoding.
  expect(decodeURIComponent(app.opened.join())).toContain('/pages/launch/conference-room?premiereId=p1&role=viewer')
  signInAs('chenmo')
  // Without a clip the stashed words stay where they are; `setInteractive(true)` fetches them.
  const later = openRoom(false)
  expect(later.danmaku.state.value).toMatchObject({ composerOpen: false })
  later.danmaku.setInteractive(true)
  expect(later.danmaku.state.value).toMatchObject({ composerOpen: true, draft: '泪目' })
})
