/*
 * Checks the public status request of a live premiere against a stubbed fetch: what is sent, which
 * replies are refused and which ids are asked for at all.
 */
import { expect, it, vi } from 'vitest'
import { fetchPremiereLiveShare, premiereLiveIdFromQuery } from './premiere-live-share'

/**
 * A valid reply before the start. The tests change only the fields that they are about.
 */
const waiting = {
  premiereId: 'p1',
  title: '雨夜归人',
  state: 'waiting',
  streamKey: null,
  serverNow: '2026-03-05T08:04:00Z',
  nextChangeAt: null,
}

/**
 * Puts a stub in place of the global fetch that wraps the data as the service does, and returns it
 * so that a test can look at the calls.
 */
function answer(status: number, data: unknown) {
  const send = vi.fn(async (_url: string, _request: RequestInit) => Response.json({ data }, { status }))
  vi.stubGlobal('fetch', send)
  return send
}

it('tells anybody how a live premiere stands, without saying who asks', async () => {
  const send = answer(200, { ...waiting, state: 'live', streamKey: 's1' })
  expect(await fetchPremiereLiveShare('p1')).toMatchObject({ ok: true, data: { state: 'live', streamKey: 's1' } })
  const [url, request] = send.mock.calls[0] ?? []
  expect([url, request?.credentials]).toEqual([expect.stringMatching(/\/api\/v1\/premieres\/p1\/live-share$/), 'omit'])
})

it.each<[string, number, object, number]>([
  ['of another premiere', 200, { premiereId: 'p2' }, 0],
  ['with a stream before the start', 200, { streamKey: 's1' }, 0],
  ['without a stream while live', 200, { state: 'live' }, 0],
  ['with a time that nobody can read', 200, { nextChangeAt: 'soon' }, 0],
  ['that refuses', 403, {}, 403],
])('takes no answer %s', async (_what, status, changes, told) => {
  answer(status, { ...waiting, ...changes })
  expect(await fetchPremiereLiveShare('p1')).toEqual({ ok: false, status: told })
})

it('asks only for an id that a premiere can have', async () => {
  const send = answer(200, waiting)
  // The dot is outside the pattern, so 404 is given without a request.
  expect(await fetchPremiereLiveShare('p.1')).toEqual({ ok: false, status: 404 })
  expect(send).not.toHaveBeenCalled()
  expect(premiereLiveIdFromQuery({ premiereId: 'p1' })).toBe('p1')
  // One more parameter is enough to refuse the link, though the id itself is fine. The space below
  // isn't trimmed away either.
  expect(premiereLiveIdFromQuery({ premiereId: 'p1', from: 'u1' })).toBeNull()
  expect(premiereLiveIdFromQuery({ premiereId: ' p1' })).toBeNull()
})
