/*
 * Pins how an episode's playback descriptor is requested, how failures are told and how a short
 * lifetime is treated. `fetch` itself is replaced, so the real request code runs and the final
 * address can be checked.
 */
import { expect, it, vi } from 'vitest'
import { sampleEpisode } from '../../../../tests/support/episode-playback'
import { fetchPlaybackDescriptor, type PlaybackDescriptorOptions } from './fetch-playback-descriptor'

/**
 * The slash in the id shows whether it is encoded; left bare, it would split the path.
 */
const episode = sampleEpisode({ name: 'e/1' })

/** Answers every request and keeps where it went. */
function serve(status: number, body: object) {
  const asked: [path: string, continuation: string | null][] = []
  vi.stubGlobal('fetch', async (address: string, { headers }: RequestInit) => {
    const { pathname, search } = new URL(address)
    asked.push([pathname + search, new Headers(headers).get('X-LUMO-Watch-Continuation')])
    return new Response(JSON.stringify(body), { status })
  })
  return asked
}

// An expiry that isn't a date, such as "soon", is left out. A valid one is sent in whole seconds,
// so its 900 ms are cut off and not rounded up. The continuation goes in a header, not in the
// address.
it.each<[PlaybackDescriptorOptions, string, string | null]>([
  [{}, '', null],
  [{ previousExpiry: 'soon' }, '', null],
  [
    { previousExpiry: '2026-12-01T08:00:00.900Z', watchContinuation: 'grant', shareToken: 's 1' },
    '?previousUntil=1796112000&t=s%201',
    'grant',
  ],
])('asks for an episode with %o', async (options, query, continuation) => {
  const asked = serve(200, { data: episode })
  expect(await fetchPlaybackDescriptor('r 1', 'e/1', options)).toEqual({ ok: true, data: episode })
  expect(asked).toEqual([[`/api/v1/releases/r%201/episodes/e%2F1/playback-descriptor${query}`, continuation]])
})

it.each<[string, number, object, object]>([
  ['e2', 200, { data: episode }, { kind: 'episode_mismatch', message: '分集播放信息不匹配，请重试', status: null }],
  ['e/1', 200, { data: {} }, { kind: 'network', message: 'invalid episodeId', status: null }],
  [
    'e/1',
    403,
    { error: { code: 'forbidden', message: '请先购买' } },
    { kind: 'forbidden', message: '请先购买', status: 403 },
  ],
  [' ', 200, { data: episode }, { kind: 'invalid', message: '缺少合法作品或分集 ID', status: null }],
  ['\uD83D', 200, { data: episode }, { kind: 'network', message: expect.any(String), status: null }],
])('tells why episode "%s" does not play (%i)', async (episodeId, status, body, failure) => {
  serve(status, body)
  expect(await fetchPlaybackDescriptor('rain', episodeId)).toEqual({ ok: false, ...failure })
})

it('takes an address that comes in its last minute for a new one: on a phone ten minutes ahead each would be fetched at once', async () => {
  // The address has 30 seconds left, yet the result must end more than 240 seconds from now, so
  // the sent expiry can't have been taken as it stands.
  serve(200, { data: sampleEpisode({ name: 'e/1', lifetimeMs: 30_000 }) })
  const result = await fetchPlaybackDescriptor('rain', 'e/1')
  // A failed fetch gives 0, which lies far in the past and fails the check below.
  const endsAtMs = result.ok ? Date.parse(result.data.expiresAt) : 0
  expect(endsAtMs - Date.now()).toBeGreaterThan(4 * 60_000)
})
