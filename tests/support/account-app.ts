import { vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { addNavigationInterceptor, type NavigationCall } from '@/platform/page-host'
import { accountConnections } from '@/features/account/account-connections'
import { getAccountState } from '@/features/account/account-state'
import { rememberConsumerLoginIdentity } from '@/features/account/login-identity'
import { poseOpenPages } from './page-setup'

interface SentRequest {
  path: string
  method: string
  body: Record<string, unknown>
}

type Reply = { status?: number; headers?: Record<string, string>; data?: unknown; error?: string }
type Answers = Record<string, (request: SentRequest) => Reply | Promise<Reply>>

/** The app's account code on a phone with a secure store, talking to a service that the test scripts by path. */
export function openAccountApp(answers: Answers = {}) {
  const sent: SentRequest[] = []
  const opened: string[] = []
  const phone = { token: undefined as string | undefined, canStore: true }

  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    const path = new URL(url).pathname
    const request = { path, method: init.method ?? 'GET', body: JSON.parse((init.body as string | undefined) ?? '{}') }
    sent.push(request)
    const {
      status = 200,
      headers,
      data,
      error,
    } = (await answers[path]?.(request)) ?? { status: 404, error: 'not_found' }
    const body = error ? { error: { code: error, message: error } } : { data }
    return new Response(JSON.stringify(body), { status, headers })
  })
  poseSecureStore(phone)
  // All test files share one page host, and others leave pages open. Here every call is refused.
  const stack = poseOpenPages()
  const stopWatching = addNavigationInterceptor((call: NavigationCall) => {
    if (call.kind !== 'back') opened.push(`${call.kind} ${call.url}`)
    return 'refuse'
  })

  return {
    sent,
    /** Where the app wanted to go. */
    opened,
    phone,
    bodyOf: (path: string) => sent.find((request) => request.path === path)?.body,
    close() {
      stopWatching()
      stack.mockRestore()
      signOut()
      rememberConsumerLoginIdentity(undefined)
      for (const name of Object.keys(accountConnections)) Reflect.deleteProperty(accountConnections, name)
      delete window.tavloShell
      window.localStorage.clear()
    },
  }
}

/** Keeps the signed-in person's token. */
export function poseSecureStore(phone: { token?: string; canStore: boolean }): void {
  window.tavloShell = {
    ready: Promise.resolve(),
    modules: {
      'lumo-secure-session': {
        read: async () => phone.token,
        write: async (text: string) => {
          if (!phone.canStore) throw new Error('locked')
          phone.token = text
        },
        delete: async () => void (phone.token = undefined),
        readSandbox: async () => undefined,
        writeSandbox: async () => undefined,
        deleteSandbox: async () => undefined,
      },
    },
  }
}

export type AccountApp = ReturnType<typeof openAccountApp>

/** An access token as the service makes them: its first half says who it belongs to. */
export function accessTokenOf(userId: string): string {
  const claims = JSON.stringify({ sub: userId, sid: 's1', realm: 'consumer', exp: 4_000_000_000 })
  return `${btoa(claims).replace(/=+$/, '')}.signature`
}

export function signInAs(userId: string): void {
  getConsumerSession().setSession({ accessToken: accessTokenOf(userId), refreshToken: `refresh-${userId}` })
}

/** In the app's order: its stores sign in the person whom the session still names. */
export function signOut(): void {
  getConsumerSession().clearSession()
  getAccountState().logout()
}
