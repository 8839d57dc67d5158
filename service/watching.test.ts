// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { ProgressBody } from '@/features/consume/player/progress-body'
import type { WatchInterval } from '@/features/wallet/watch-reward/watch-reward-records'
import { createRouter } from './router'
import { readingProgressRoutes } from './reading-progress'
import { openSession } from './sessions'
import { grantWatching, watchRewardRoutes } from './watch-reward'
import { rewardRoutes } from './wallet/reward-routes'
import { createWorld } from './world'

/**
 * Gives each test a world of its own and a way to ask its routes. The router is called directly
 * with a Request, so no server runs; localhost is there because a Request needs a full address.
 */
function openService() {
  const world = createWorld()
  const [userId = ''] = world.accounts.keys()
  const { accessToken } = openSession(world, userId)
  const route = createRouter({ ...readingProgressRoutes, ...watchRewardRoutes, ...rewardRoutes })
  const ask = async (method: string, path: string, body?: object, token = accessToken): Promise<unknown> => {
    const headers = { Authorization: `Bearer ${token}`, ...(body && { 'content-type': 'application/json' }) }
    const request = new Request(`http://localhost${path}`, { method, headers, body: body && JSON.stringify(body) })
    const { data, error } = (await (await route(request, world)).json()) as { data?: unknown; error?: { code: string } }
    // A refusal comes back as its bare code, so a test can compare it with a string such as
    // 'watch_grant_invalid'.
    return data ?? error?.code
  }
  return { world, ask }
}

it('keeps the place of the latest report, whichever comes last', async () => {
  const { ask } = openService()
  const read = () => ask('GET', '/api/v1/reading-progress?release_id=rain')
  const report = (client_sequence: number, position: number) => {
    const ids = { release_id: 'rain', component_id: 'e1', playback_session_id: 'pb', client_event_id: randomUUID() }
    const body: ProgressBody = { ...ids, client_sequence, position }
    return ask('POST', '/api/v1/reading-progress', body)
  }
  expect(await read()).toEqual({ data: null })
  // The later report goes first: sequence 2 at place 41, then sequence 1 at 40. The place has to
  // stay at 41.
  await report(2, 41)
  await report(1, 40)
  expect(await read()).toMatchObject({ data: { componentId: 'e1', lastPosition: 41, clientSequence: 2 } })
})

it('counts only what was watched while the grant held', async () => {
  const { world, ask } = openService()
  const expiresAtMs = Date.now() + 600_000
  const { token, issuedAtMs } = grantWatching(world, { episodeId: 'e1', mediaId: 'm1', expiresAtMs })
  const report = (grant: string, ...intervals: WatchInterval[]) =>
    ask('POST', '/api/v1/points/rewards/watch', {
      releaseId: 'rain',
      episodeId: 'e1',
      mediaId: 'm1',
      generation: 1,
      grant,
      intervals,
    })
  // The interval would be fine under the real grant, so the token alone causes this refusal.
  expect(await report('unknown', [issuedAtMs, issuedAtMs + 5000, 0, 5000])).toBe('watch_grant_invalid')
  // A single millisecond before the grant was issued is already too early.
  expect(await report(token, [issuedAtMs - 1, issuedAtMs + 5000, 0, 5000])).toBe('watch_interval_invalid')
  // Neither of the refused reports may leave an interval behind.
  expect(world.watchedIntervals).toEqual([])
  await report(token, [issuedAtMs, issuedAtMs + 5000, 0, 5000])
  expect(world.watchedIntervals).toHaveLength(1)
})

it('rewards whoever has watched for 20 minutes once a day, however often they send it', async () => {
  const { world, ask } = openService()
  const issuedAtMs = Date.parse('2026-03-07T04:00:00Z')
  // Only Date is faked, so timers run as usual. The clock stands still at the time of issue, and
  // the intervals below lie ahead of it, which works because the route measures them against the
  // grant and not against the present.
  vi.useFakeTimers({ toFake: ['Date'], now: issuedAtMs })
  // Brings the real clock back even if an expectation fails.
  onTestFinished(() => void vi.useRealTimers())
  // A session for the second account, opened once the clock is faked; the one in openService was
  // opened before that.
  const { accessToken } = openSession(world, [...world.accounts.keys()][1] ?? '')
  const { token } = grantWatching(world, { episodeId: 'e1', mediaId: 'm1', expiresAtMs: issuedAtMs + 3_600_000 })
  const video = { releaseId: 'rain', episodeId: 'e1', mediaId: 'm1', generation: 1, grant: token }
  const watch = (fromMinute: number, toMinute: number) => {
    const interval = [issuedAtMs + fromMinute * 60_000, issuedAtMs + toMinute * 60_000, 0, 0]
    return ask('POST', '/api/v1/points/rewards/watch', { ...video, intervals: [interval] }, accessToken)
  }
  const progress = () => ask('GET', '/api/v1/points/rewards/progress', undefined, accessToken)
  await watch(0, 12)
  // Sent twice, the same 12 minutes count once: 12 * 60,000 = 720,000 ms, which is short of the 20
  // minutes.
  await watch(0, 12)
  expect(await progress()).toMatchObject({ day: '2026-03-07', watchMs: 720_000, watchGranted: false, earnedPoints: 0 })
  // Minutes 12 to 20 add 480,000 ms to the 720,000, which makes 1,200,000, just the 20 minutes
  // that are needed. The second round must raise neither the time nor the 20 points.
  for (const _time of [1, 2]) await watch(12, 20)
  expect(await progress()).toMatchObject({ watchMs: 1_200_000, watchGranted: true, earnedPoints: 20 })
})
