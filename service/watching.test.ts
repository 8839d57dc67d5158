// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { expect, it } from 'vitest'
import type { ProgressBody } from '@/features/consume/player/progress-body'
import type { WatchInterval } from '@/features/wallet/watch-reward/watch-reward-records'
import { createRouter } from './router'
import { readingProgressRoutes } from './reading-progress'
import { openSession } from './sessions'
import { grantWatching, watchRewardRoutes } from './watch-reward'
import { createWorld } from './world'

function openService() {
  const world = createWorld()
  const [userId = ''] = world.accounts.keys()
  const { accessToken } = openSession(world, userId)
  const route = createRouter({ ...readingProgressRoutes, ...watchRewardRoutes })
  const ask = async (method: string, path: string, body?: object): Promise<unknown> => {
    const headers = { Authorization: `Bearer ${accessToken}`, ...(body && { 'content-type': 'application/json' }) }
    const request = new Request(`http://localhost${path}`, { method, headers, body: body && JSON.stringify(body) })
    const { data, error } = (await (await route(request, world)).json()) as { data?: unknown; error?: { code: string } }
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
  expect(await report('unknown', [issuedAtMs, issuedAtMs + 5000, 0, 5000])).toBe('watch_grant_invalid')
  expect(await report(token, [issuedAtMs - 1, issuedAtMs + 5000, 0, 5000])).toBe('watch_interval_invalid')
  expect(world.watchedIntervals).toEqual([])
  await report(token, [issuedAtMs, issuedAtMs + 5000, 0, 5000])
  expect(world.watchedIntervals).toHaveLength(1)
})
