/*
 * Joins the opened account app to a local service, so that tests can act both through the page and
 * past it. The stubbed `fetch` and `call` share `carry`, which marks each request with the phone's
 * world and notes it in `sent`. Somebody is signed in before the phone is handed over, so `sent`
 * doesn't start empty.
 */
import { randomUUID } from 'node:crypto'
import { vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import { answer } from '../../service/index'
import { openAccountApp } from './account-app'

const ROOT = '/api/v1/creation'
type Answer = Record<string, unknown>

export type CreationPhone = Awaited<ReturnType<typeof openCreationPhone>>

/** A phone of somebody who tells stories, and a local back end of its own, which answers without a network. Close it. */
export async function openCreationPhone(road: 'buttons' | 'talk' | 'interview' = 'talk', as = 'linwan') {
  const app = openAccountApp()
  const world = randomUUID()
  const sent: { path: string; body: Answer }[] = []

  // The caller's signal is left out, so breaking off a request doesn't stop it here. A body has to
  // be JSON text; a missing one is noted as `{}`.
  async function carry(address: string, { signal: _signal, ...init }: RequestInit = {}): Promise<Response> {
    const headers = new Headers(init.headers)
    headers.set('x-service-world', world)
    const body = JSON.parse((init.body as string | undefined) ?? '{}') as Answer
    const url = new URL(address, 'http://localhost')
    // Only the path is kept: `/dev/sign-in?as=linwan` is noted as `/dev/sign-in`.
    sent.push({ path: url.pathname, body })
    const response = await answer(new Request(url, { ...init, headers }), { isLocal: true })
    // A real `fetch` rejects when the network fails, so an error response has to become a
    // rejection too.
    if (response.type === 'error') throw new TypeError('The connection broke')
    return response
  }
  // Read anew for each request, as `signInAs` changes the token.
  const authorization = () => ({ Authorization: `Bearer ${getConsumerSession().getAccessToken()}` })

  /** Asks the back end past the page. */
  async function call(path: string, body?: object, method = 'POST'): Promise<Answer> {
    const posted = { ...authorization(), 'Content-Type': 'application/json' }
    // Without a body this is a GET, whatever `method` says.
    const order = body ? { headers: posted, method, body: JSON.stringify(body) } : { headers: authorization() }
    const reply = (await (await carry(`http://localhost${path}`, order)).json()) as { data?: object }
    // The status isn't looked at: a reply without `data` gives `{}`.
    return { ...reply.data }
  }

  async function signInAs(name: string): Promise<void> {
    const { refreshToken } = await call(`/dev/sign-in?as=${name}`)
    const { accessToken } = await call('/api/v1/auth/refresh', { refreshToken, clientChannel: 'native' })
    getConsumerSession().setSession({ accessToken: String(accessToken), refreshToken: String(refreshToken) })
    restoreLoginIdentity()
  }

  // Stubbed before the sign-in, so that what the app fetches from then on comes to `carry`.
  vi.stubGlobal('fetch', carry)
  await signInAs(as)
  await call('/dev/interviewer', { pace: 0, road })

  return {
    sent,
    /** Where the app wanted to go. */
    opened: app.opened,
    call,
    /** Somebody else takes the phone. */
    signInAs,
    /** Says something past the page, and gives the end of the reply. */
    async say(chatId: string, text: string, more: object = {}): Promise<Answer> {
      // Made here because the receipt is asked for by the same id.
      const clientRequestId = randomUUID()
      const { streamPath } = await call(`${ROOT}/chats/${chatId}/messages`, { text, clientRequestId, ...more })
      // Reading the text waits for the end of the stream; only then is the receipt asked for.
      await (await carry(`http://localhost${String(streamPath)}`, { headers: authorization() })).text()
      const { receipt } = await call(`${ROOT}/chats/${chatId}/message-requests/${clientRequestId}`)
      return receipt as Answer
    },
    close: (): void => void app.close(),
  }
}
