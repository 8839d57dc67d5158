/*
 * Runs the danmaku composable against the answers of a test account app, with a playback clock
 * that the tests move by hand. setClock swaps the snapshot and tells the listeners, the composable
 * passes the position on to its timeline, and texts() reads what the state then shows. Requests
 * are recorded in app.sent, so the tests can count them and compare their bodies. The preference
 * and the toast live outside a player and are put back after each test, when the players are
 * disposed.
 */
import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { createListeners } from '@/lib/listeners'
import { messages } from '@/platform/messages/message-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import type { PlaybackClockSnapshot } from '../playback/playback-clock'
import { consumeDanmakuLoginIntent } from './danmaku-login-intent'
import { getDanmakuPreferenceStore } from './danmaku-preference'
import { useEpisodeDanmaku } from './use-episode-danmaku'

const DANMAKU = '/api/v1/releases/r1/episodes/e1/danmaku'
const itemAt = (playbackMs: number, content: string) => ({
  danmakuId: content,
  playbackMs,
  content,
  actorRole: 'audience',
  createdAt: '2026-11-02T08:00:00Z',
})
const history = {
  items: [itemAt(1000, '来了'), itemAt(9000, '高能')],
  nextCursor: null,
  realtime: { streamId: 's', cursorScope: 'c', afterSequence: 0 },
}

let app: AccountApp
/**
 * A status with which POSTs are refused; undefined lets them through. The handler reads it at each
 * request, so a test can change it between two sends.
 */
let refusal: number | undefined
beforeEach(() => {
  refusal = undefined
  app = openAccountApp({
    [DANMAKU]({ method, body }) {
      if (method === 'GET') return { data: history }
      if (refusal) return { status: refusal, error: 'busy' }
      return { data: { danmakuId: 'stored', item: itemAt(1000, String(body.content)), deduplicated: false } }
    },
    '/api/v1/events': () => ({ data: { items: [] } }),
  })
})
const scope = effectScope()
const players: ReturnType<typeof useEpisodeDanmaku>[] = []
afterEach(() => {
  for (const player of players.splice(0)) player.dispose()
  getDanmakuPreferenceStore().setEnabled(true)
  consumeDanmakuLoginIntent('')
  messages.hideToast()
  app.close()
})

/** The player's page: its clock, and the danmaku that go with it. */
function openPlayer() {
  let clock: PlaybackClockSnapshot = { positionMs: 0, advancing: false, seekGestureActive: false }
  const listeners = createListeners<[snapshot: PlaybackClockSnapshot]>()
  const danmaku = scope.run(() => useEpisodeDanmaku({ getClockSnapshot: () => clock, subscribeClock: listeners.add }))
  if (!danmaku) throw new Error('the scope has ended')
  players.push(danmaku)
  // The new snapshot is stored before anybody is told, so a listener and getClockSnapshot() agree
  // on the position.
  const setClock = (change: Partial<PlaybackClockSnapshot>): void => {
    clock = { ...clock, ...change }
    listeners.tell(clock)
  }
  return {
    danmaku,
    setClock,
    play: (positionMs: number) => setClock({ positionMs, advancing: true }),
    texts: () => danmaku.state.value.items.map(({ content }) => content),
  }
}

const requests = (method: string) => app.sent.filter((one) => one.path === DANMAKU && one.method === method)
/**
 * The request for events is taken as the sign that an episode's history has been loaded. The count
 * is a total, not an increase, so a second binding waits for 2.
 */
const loaded = (count = 1) =>
  vi.waitFor(() => expect(app.sent.filter(({ path }) => path === '/api/v1/events')).toHaveLength(count))

it('takes the screen clear while the viewer looks for a place, and goes on from there', async () => {
  const { danmaku, play, setClock, texts } = openPlayer()
  danmaku.bind('r1', 'e1')
  // The same pair again returns before anything is unbound, hence the single GET below.
  danmaku.bind('r1', 'e1')
  await loaded()
  expect(requests('GET')).toHaveLength(1)
  play(1100)
  expect(texts()).toEqual(['来了'])
  setClock({ seekGestureActive: true, advancing: false })
  expect(texts()).toEqual([])
  // The gesture ends at 8900, which seeks there. Playing on to 9100 then passes 9000 and shows the
  // second danmaku, while the one at 1000 stays behind.
  setClock({ seekGestureActive: false, positionMs: 8900 })
  play(9100)
  expect(texts()).toEqual(['高能'])
  danmaku.bind('r1', ' ')
  expect(danmaku.state.value).toMatchObject({ available: false, items: [] })
})

it('flies what was written at once, and closes the composer when it has arrived', async () => {
  signInAs('ana')
  const { danmaku, play, texts } = openPlayer()
  danmaku.bind('r1', 'e1')
  play(3000)
  danmaku.compose()
  const sending = danmaku.submit('我也在看')
  // Comes while the first is being sent and returns at once: one POST, and the draft stays the
  // first text.
  void danmaku.submit('再点一下')
  expect(texts()).toEqual(['我也在看'])
  expect(danmaku.state.value).toMatchObject({ composerOpen: true, sending: true, draft: '我也在看' })
  await sending
  expect(requests('POST').map(({ body }) => body)).toEqual([
    {
      clientMessageId: expect.stringMatching(/^cm-[a-z0-9]+-[a-z0-9]+$/) as string,
      position: { kind: 'episode', playbackMs: 3000 },
      content: '我也在看',
    },
  ])
  expect(danmaku.state.value).toMatchObject({ composerOpen: false, sending: false, draft: '' })
  expect(messages.state.toast?.text).toBe('弹幕已发送')
})

it('leaves the text in the open composer when it could not be sent, and sends what may have arrived as the same one', async () => {
  signInAs('ana')
  const { danmaku, play, texts } = openPlayer()
  danmaku.bind('r1', 'e1')
  danmaku.compose()
  // A 503 leaves open whether the danmaku arrived, so the second try repeats the first body, with
  // 3000 although the clock is at 5000. The 422 that it gets is a clear refusal, so the third try
  // counts as new: another id, and 7000 as its moment.
  for (const [positionMs, status, told] of [
    [3000, 503, '发送结果未确认，请重试'],
    [5000, 422, '弹幕发送失败'],
    [7000, 422, '弹幕发送失败'],
  ] as const) {
    refusal = status
    play(positionMs)
    await danmaku.submit('我也在看')
    expect(texts()).toEqual([])
    expect(danmaku.state.value).toMatchObject({ composerOpen: true, sending: false, draft: '我也在看' })
    expect(messages.state.toast?.text).toBe(told)
  }
  const sent = requests('POST').map(({ body }) => body)
  expect(sent[1]).toEqual(sent[0])
  expect(sent[2]?.clientMessageId).not.toBe(sent[0]?.clientMessageId)
})

it('brings the text back after the sign-in, on the player that it opens', async () => {
  const first = openPlayer()
  first.danmaku.bind('r1', 'e1')
  await first.danmaku.submit('好看')
  expect(requests('POST')).toEqual([])
  const returnPage = encodeURIComponent('/pages/consume/player?releaseId=r1&episodeId=e1')
  expect(app.opened).toEqual([`navigate /pages/auth/login?gate=1&redirect=${returnPage}`])
  first.danmaku.hide()
  signInAs('ana')
  first.danmaku.dispose()

  // The page is shown before its episode is there.
  const { danmaku } = openPlayer()
  // Without an episode there is no key to look the draft up by, so this show() leaves it for
  // bind().
  danmaku.show()
  danmaku.bind('r1', 'e1')
  expect(danmaku.state.value).toMatchObject({ composerOpen: true, draft: '好看' })
  danmaku.closeComposer()
  // The stored draft was used up by bind(), so showing the page again doesn't reopen the composer.
  danmaku.show()
  expect(danmaku.state.value.composerOpen).toBe(false)
})

it('shows a danmaku to nobody who signs in after the guest who wrote it', async () => {
  const { danmaku } = openPlayer()
  danmaku.bind('r1', 'e1')
  danmaku.compose()
  danmaku.updateDraft('好看')
  await danmaku.submit('好看')
  danmaku.hide()
  // Coming back as a guest uses up the stored draft, though this player keeps the words in its own
  // state. For ana there is nothing left to find.
  danmaku.show()
  expect(danmaku.state.value).toMatchObject({ composerOpen: true, draft: '好看' })
  danmaku.dispose()
  signInAs('ana')
  const next = openPlayer()
  next.danmaku.bind('r1', 'e1')
  expect(next.danmaku.state.value).toMatchObject({ composerOpen: false, draft: '' })
})

it('says nothing about a danmaku whose episode has gone', async () => {
  signInAs('ana')
  const { danmaku } = openPlayer()
  danmaku.bind('r1', 'e1')
  const sending = danmaku.submit('好看')
  // When the answer comes, submit() sees that its episode is no longer bound and stops there,
  // without a toast. unbind() has already emptied the state.
  danmaku.unbind()
  await sending
  expect(messages.state.toast).toBeUndefined()
  expect(danmaku.state.value).toMatchObject({ available: false, sending: false, draft: '' })
})

it('writes nothing while danmaku are off', () => {
  const { danmaku } = openPlayer()
  danmaku.bind('r1', 'e1')
  danmaku.compose()
  danmaku.disable()
  danmaku.compose()
  expect(danmaku.state.value).toMatchObject({ enabled: false, composerOpen: false })
  danmaku.enable()
  expect(danmaku.state.value.enabled).toBe(true)
})

it('leaves a guest who becomes known what they are writing', async () => {
  const { danmaku, play, texts } = openPlayer()
  danmaku.bind('r1', 'e1')
  await loaded()
  play(1000)
  danmaku.compose()
  danmaku.updateDraft('好看')
  getAccountState().login('ben')
  // The login loads the history again on the same binding; a fresh binding would have lost the
  // composer and the draft.
  await vi.waitFor(() => expect(requests('GET')).toHaveLength(2))
  expect([danmaku.state.value, texts()]).toMatchObject([{ composerOpen: true, draft: '好看' }, ['来了']])
})

it('binds the episode anew for another account, once the page is shown', async () => {
  signInAs('ana')
  const { danmaku } = openPlayer()
  danmaku.bind('r1', 'e1')
  await loaded()
  danmaku.hide()
  signInAs('ben')
  // The change of account unbinds while the page is hidden, and the episode waits until show()
  // binds it with a second load.
  expect(danmaku.state.value.available).toBe(false)
  danmaku.show()
  expect(danmaku.state.value.available).toBe(true)
  await loaded(2)
})
