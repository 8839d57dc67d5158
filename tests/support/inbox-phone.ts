/*
 * Opens the app for a test with a back end that answers in the same process. What the app fetches
 * and what the test asks for go through one function, which marks the request with this phone's
 * world, notes it and lets the service answer. Signing in takes that road too, so its calls stand
 * among the noted ones. Navigation is only noted, and its outcome is read from an object that the
 * test can change.
 */
import { randomUUID } from 'node:crypto'
import { vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import type { NavigationOutcome } from '@/platform/page-host'
import { pageNavigator } from '@/platform/page-host/host'
import type { FaultOrder } from '../../service/fault-orders'
import { answer } from '../../service/index'
import { openAccountApp } from './account-app'

/** The phone of somebody who reads messages, and a local back end of its own, which answers without a network. Close it. */
export async function openInboxPhone(as = 'linwan') {
  const app = openAccountApp()
  const world = randomUUID()
  const sent: string[] = []
  const opened: string[] = []
  /** What comes of each way that the app wants to go. */
  const road: { outcome: NavigationOutcome } = { outcome: { ok: true } }

  // The signal is taken out of the options, so a call that the app aborts is still answered here.
  // The note leaves the query out: a sign-in as linwan is noted as "GET /dev/sign-in".
  async function carry(address: string, { signal: _signal, ...init }: RequestInit = {}): Promise<Response> {
    const headers = new Headers(init.headers)
    headers.set('x-service-world', world)
    sent.push(`${init.method ?? 'GET'} ${new URL(address).pathname}`)
    const response = await answer(new Request(address, { ...init, headers }), { isLocal: true })
    // A real fetch doesn't give a response of type error but rejects with a TypeError, so a posed
    // break of the connection has to reach the app in that way.
    if (response.type === 'error') throw new TypeError('The connection broke')
    return response
  }

  /** Asks the back end past the page, by default as the phone's owner. */
  async function call<T>(path: string, body?: object, token = getConsumerSession().getAccessToken()): Promise<T> {
    const headers = new Headers({ Authorization: `Bearer ${token}` })
    if (body) headers.set('Content-Type', 'application/json')
    const init = body ? { method: 'POST', body: JSON.stringify(body), headers } : { headers }
    // The status isn't looked at: a refusal doesn't throw here, and a body without data gives
    // undefined.
    return ((await (await carry(`http://localhost${path}`, init)).json()) as { data: T }).data
  }

  async function tokensOf(name: string): Promise<{ accessToken: string; refreshToken: string }> {
    // The refresh token of the sign-in is exchanged at once, and the pair from that exchange is
    // what the session gets.
    const { refreshToken } = await call<{ refreshToken: string }>(`/dev/sign-in?as=${name}`)
    return call('/api/v1/auth/refresh', { refreshToken, clientChannel: 'native' })
  }

  async function signIn(name: string): Promise<void> {
    getConsumerSession().setSession(await tokensOf(name))
    restoreLoginIdentity()
  }

  vi.stubGlobal('fetch', carry)
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (navigation) => {
    // Going back names no address, so it leaves no note, but it gets the same outcome as the other
    // ways.
    if (navigation.kind !== 'back') opened.push(navigation.url)
    return road.outcome
  })
  await signIn(as)

  return {
    sent,
    opened,
    road,
    call,
    signIn,
    /** Asks the back end as somebody else. */
    callAs: async <T>(name: string, path: string, body?: object): Promise<T> =>
      call(path, body, (await tokensOf(name)).accessToken),
    fault: (order: FaultOrder) => call('/dev/faults', order),
    clearFaults: () => carry('http://localhost/dev/faults', { method: 'DELETE' }),
    close: (): void => void app.close(),
  }
}

export type InboxPhone = Awaited<ReturnType<typeof openInboxPhone>>
