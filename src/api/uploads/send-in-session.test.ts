/*
 * Runs uploadInSession against a stubbed fetch that plays three parts: the source of the picture,
 * the refresh route and the cover route. The stub notes the bearer token of each upload, and the
 * cases compare that list, since its order shows whether a renewal came before the first try,
 * after a 401 or not at all. The consumer session and window.tavloShell are shared by the cases,
 * so both are cleared after each one, and the clock is made real again.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { poseSecureStore } from '../../../tests/support/account-app'
import { getConsumerSession } from '../consumer-auth'
import { uploadInSession } from './send-in-session'

afterEach(() => {
  getConsumerSession().clearSession()
  delete window.tavloShell
  vi.useRealTimers()
})

it.each([
  ['has ended by the clock of the phone', '2020-01-01T00:00:00Z', ['new']],
  ['the server alone knows to have ended', undefined, ['old', 'new']],
])('sends a picture with a new token when the old one %s', async (_why, accessExpiresAt, tokens) => {
  poseSecureStore({ canStore: true })
  const uploads: unknown[] = []
  vi.stubGlobal('fetch', async (address: string, init: RequestInit = {}) => {
    if (address.startsWith('blob:')) return new Response('a picture')
    const { pathname } = new URL(address)
    if (pathname === '/api/v1/auth/refresh') return Response.json({ data: { accessToken: 'new', refreshToken: 'r2' } })
    const token = new Headers(init.headers).get('Authorization')?.slice('Bearer '.length)
    if (pathname === '/api/v1/cover') uploads.push(token)
    // Any token but "new" gets 401 here. An expiry in 2020 is renewed before sending, so the list
    // is just ["new"]. Without an expiry "old" goes out first, is refused, and the repeat makes it
    // ["old", "new"].
    return Response.json({ data: {} }, { status: token === 'new' ? 200 : 401 })
  })
  getConsumerSession().setSession({ accessToken: 'old', refreshToken: 'r1', accessExpiresAt })
  const answer = await uploadInSession({ path: '/api/v1/cover', filePath: 'blob:picture', name: 'file' })
  expect([answer.status, uploads]).toEqual([200, tokens])
})

it.each([
  ['once, where it looks over already when it comes', -60, ['t1', 't1']],
  ['again, once it has ended as well', 10, ['t1', 't2']],
])('renews a token %s', async (_name, lifeMinutes, tokens) => {
  const MINUTE_MS = 60_000
  // The timers stay real, so awaited work that rests on a timeout still moves while the date
  // stands still.
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  poseSecureStore({ canStore: true })
  let renewals = 0
  const uploads: unknown[] = []
  vi.stubGlobal('fetch', async (address: string, init: RequestInit = {}) => {
    if (address.startsWith('blob:')) return new Response('a picture')
    const { pathname } = new URL(address)
    if (pathname === '/api/v1/cover')
      uploads.push(new Headers(init.headers).get('Authorization')?.slice('Bearer '.length))
    if (pathname !== '/api/v1/auth/refresh') return Response.json({ data: {} })
    renewals += 1
    // With -60 the token arrives with an expiry that is already an hour past, as on a phone whose
    // clock runs ahead of the server.
    const accessExpiresAt = new Date(Date.now() + lifeMinutes * MINUTE_MS).toISOString()
    return Response.json({ data: { accessToken: `t${renewals}`, refreshToken: `r${renewals}`, accessExpiresAt } })
  })
  getConsumerSession().setSession({ accessToken: 'old', refreshToken: 'r0', accessExpiresAt: '2020-01-01T00:00:00Z' })
  const upload = () => uploadInSession({ path: '/api/v1/cover', filePath: 'blob:picture', name: 'file' })
  await upload()
  // For the row with 10 minutes the clock moves by 20, past the end of t1, so the second upload
  // needs t2. For the row with -60 one minute passes and t1 must serve again, or each upload would
  // bring a renewal.
  vi.advanceTimersByTime(lifeMinutes < 0 ? MINUTE_MS : 20 * MINUTE_MS)
  await upload()
  expect(uploads).toEqual(tokens)
})
