/*
 * Plays against the service's own `answer`, called in this process through a stubbed fetch, to
 * check that half an hour of viewing uses up a round. Fake timers make the minutes pass at once.
 * `send` notes each call and passes it on unless the head of `losses` names it. `watch` acts as a
 * page with a player, and `forgetEverything` as a restart: it empties the state in memory and
 * leaves what was stored.
 */
import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession, restoreConsumerSession } from '@/api/consumer-auth'
import { openAccountApp, type AccountApp } from '../../../tests/support/account-app'
import { answer } from '../../../service'
import { manageMinorMode } from './minor-mode-management'
import { createMinorModeState, minorMode, minorModeBlock, minorModeStatus } from './minor-mode-state'
import { refreshMinorModeStatus } from './minor-mode-status'
import { startMinorModeHeartbeat } from './viewing-heartbeat'

const MINUTE_MS = 60_000
const pin = '2580'

/** What the connection will lose, in this order. A call is named by its method and the end of its path. */
let losses: [call: string, what: 'question' | 'answer' | 'refused'][]
let calls: string[]
let app: AccountApp

async function send(url: string, init: RequestInit): Promise<Response> {
  const call = `${init.method ?? 'GET'} ${url.slice(url.lastIndexOf('/'))}`
  calls.push(call)
  // Just the head of the list is compared, so a loss waits for its call and holds back those
  // behind it.
  const isLost = losses[0]?.[0] === call ? losses.shift()?.[1] : undefined
  // Here the service never hears of the call; when the answer is lost, further down, it has
  // already done the work.
  if (isLost === 'question') throw new TypeError('offline')
  if (isLost === 'refused') return Response.json({ error: { code: 'unheard_of' } }, { status: 409 })
  const reply = await answer(new Request(url, init), { isLocal: true })
  if (isLost === 'answer') throw new TypeError('offline')
  return reply
}

beforeEach(async () => {
  vi.useFakeTimers()
  losses = []
  calls = []
  app = openAccountApp()
  vi.stubGlobal('fetch', send)
  const reply = await send('http://localhost/dev/sign-in?as=linwan', {})
  const { data } = (await reply.json()) as { data: { refreshToken: string } }
  app.phone.token = JSON.stringify({ version: 1, lane: 'production', refreshToken: data.refreshToken })
  await restoreConsumerSession()
  await refreshMinorModeStatus()
  await manageMinorMode({ action: 'enable', pin, confirmation: pin })
})

afterEach(async () => {
  // Losses go first, or the switch-off might not arrive. The mode has to be ended at the service,
  // which emptying the state here doesn't reach.
  losses = []
  await manageMinorMode({ action: 'disable', pin })
  app.close()
  forgetEverything()
  vi.useRealTimers()
})

const forgetEverything = () => Object.assign(minorMode.state, createMinorModeState().state)

/** Plays until the time is over or minor mode stops it, and gives how long that was. */
async function watch(minutes: number): Promise<number> {
  const page = effectScope()
  const heartbeat = page.run(() => startMinorModeHeartbeat())
  let playedMs = 0
  while (playedMs < minutes * MINUTE_MS && !minorModeBlock.value) {
    // The position moves 1000 ms in 1000 ms, which counts as played. The first observation has
    // nothing to be compared with, so ten minutes give 599 counted seconds, and the expectations
    // below are rounded.
    const player = { state: 'playing', firstFrameObserved: true, isSeeking: false, positionSeconds: playedMs / 1000 }
    heartbeat?.observe(player, 'episode:1', true)
    await vi.advanceTimersByTimeAsync(1000)
    playedMs += 1000
  }
  heartbeat?.pause()
  page.stop()
  await vi.advanceTimersByTimeAsync(0)
  return playedMs / MINUTE_MS
}

it('stops an hour of watching after half an hour, also when the app is started anew in between', async () => {
  expect(await watch(10)).toBe(10)
  forgetEverything()
  await refreshMinorModeStatus()
  await vi.advanceTimersByTimeAsync(2000)
  // The round's 30 minutes less the 10 from before the restart. A precision of 0 allows half a
  // minute either way.
  expect(await watch(60)).toBeCloseTo(20, 0)
  expect(minorModeBlock.value).toBe('round_limit')
})

it('lets somebody watch on whose viewing the server refuses to count, and takes it off the round', async () => {
  losses = Array.from({ length: 9999 }, () => ['POST /viewing', 'refused'])
  expect(await watch(10)).toBe(10)
  forgetEverything()
  await refreshMinorModeStatus()
  expect(await watch(5)).toBe(5)
  losses = []
  // 30 - 10 - 5 = 15. The service has counted just these last minutes and still has about 15 to
  // give, but the refused 15 are taken off, which leaves 0.
  expect(await watch(60)).toBeCloseTo(15, 0)
  expect(minorModeStatus.value?.remainingMs).toBe(0)
  await manageMinorMode({ action: 'continue', pin })
  // The refused time doesn't carry over into a new round, or 15 minutes would be missing.
  expect(minorModeStatus.value?.playableMs).toBe(30 * MINUTE_MS)
})

it('reports what the player shows once a second, also while the feed lives on below it', async () => {
  const pages = [effectScope(), effectScope()]
  const [, player] = pages.map((page) => page.run(() => startMinorModeHeartbeat()))
  calls = []
  for (let time = 0; time < 10_000; time += 250) {
    const playing = { state: 'playing', firstFrameObserved: true, isSeeking: false, positionSeconds: time / 1000 }
    player?.observe(playing, 'episode:1', true)
    await vi.advanceTimersByTimeAsync(250)
  }
  // Ten seconds hold at most ten beats of the shared timer, though the player is observed 40
  // times. A timer for each page could send twice as many reports.
  expect(calls.filter((call) => call === 'POST /viewing').length).toBeLessThanOrEqual(10)
  pages.forEach((page) => page.stop())
})

it("opens again with the guardian's PIN, and with nothing else", async () => {
  await watch(60)
  await expect(manageMinorMode({ action: 'continue', pin: '0000' })).rejects.toThrow('监护密码不正确')
  expect(minorModeBlock.value).toBe('round_limit')

  vi.setSystemTime(Date.now() + 24 * 60 * MINUTE_MS)
  await refreshMinorModeStatus()
  expect(minorModeBlock.value).toBe('round_limit')

  losses = [['POST /manage', 'question']]
  await expect(manageMinorMode({ action: 'continue', pin })).rejects.toThrow('Network request failed')
  expect(minorModeBlock.value).toBe('round_limit')

  // The service has begun the round, and reading the status afterwards shows it, so the call
  // succeeds.
  losses = [['POST /manage', 'answer']]
  await manageMinorMode({ action: 'continue', pin })
  expect(minorModeBlock.value).toBeUndefined()
  expect(minorModeStatus.value?.playableMs).toBe(30 * MINUTE_MS)
})

it('starts one round, also when neither its answer nor the question about it came through', async () => {
  await watch(60)
  losses = [
    ['POST /manage', 'answer'],
    ['GET /minor-mode', 'question'],
  ]
  await expect(manageMinorMode({ action: 'continue', pin })).rejects.toThrow('Network request failed')
  calls = []
  await manageMinorMode({ action: 'continue', pin })
  // The second try asks first, finds the round begun and sends no other `continue`.
  expect(calls).toEqual(['GET /minor-mode'])
  expect(minorModeBlock.value).toBeUndefined()
})

it('is switched on once when the answer is lost', async () => {
  await manageMinorMode({ action: 'disable', pin })
  losses = [['POST /enable', 'answer']]
  calls = []
  await manageMinorMode({ action: 'enable', pin, confirmation: pin })
  // The reading shows that the mode is on, but not with whose PIN; the last call checks that.
  expect(calls).toEqual(['POST /enable', 'GET /minor-mode', 'POST /manage'])
  expect(minorModeStatus.value?.enabled).toBe(true)
})

it('waits after a restart until the viewing from before has been reported', async () => {
  losses = Array.from({ length: 99 }, () => ['POST /viewing', 'question'])
  await watch(1)
  forgetEverything()
  await refreshMinorModeStatus()
  expect(minorModeBlock.value).toBe('verify')

  losses = []
  const page = effectScope()
  page.run(() => startMinorModeHeartbeat())
  // The beat reports the restored spans by itself, without a player being observed.
  await vi.advanceTimersByTimeAsync(3000)
  page.stop()
  expect(minorModeBlock.value).toBeUndefined()
  expect(minorModeStatus.value?.playableMs).toBeLessThan(30 * MINUTE_MS)
})

it('counts nothing while the picture stands still or jumps', async () => {
  const page = effectScope()
  const heartbeat = page.run(() => startMinorModeHeartbeat())
  const at = (positionSeconds: number, isSeeking = false) =>
    heartbeat?.observe({ state: 'playing', firstFrameObserved: true, isSeeking, positionSeconds }, 'episode:1', true)
  // From 5 to 500 the picture advances 495,000 ms in 3 seconds, where 3 * 3000 + 250 = 9250 is the
  // most that counts. Going back to 20 is no advance at all.
  for (const position of [5, 5, 5, 500, 500, 20]) {
    at(position)
    await vi.advanceTimersByTimeAsync(1000)
  }
  // Two reports of nearly the same moment.
  at(30)
  // About 100 ms of picture in half a millisecond would pass the comparison of speeds, thanks to
  // its 250 ms of slack. The minimum of 1 ms is what keeps out a span that rounds down to no
  // length.
  vi.advanceTimersByTime(0.5)
  at(30.1)
  expect(minorMode.state.pendingSpans).toEqual([])
  page.stop()
  expect(minorModeStatus.value?.playableMs).toBe(30 * MINUTE_MS)
  expect(getConsumerSession().getAccessToken()).toBeTruthy()
})
