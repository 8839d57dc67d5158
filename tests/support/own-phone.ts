import { vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { losses } from '@/api/own-changes'
import { rememberConsumerLoginIdentity } from '@/features/account/login-identity'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import { addNavigationInterceptor } from '@/platform/page-host'
import type { FaultOrder } from '../../service/fault-orders'
import { poseSecureStore, signOut } from './account-app'
import { openBackEnd } from './back-end'
import { closePageSetups, openPageSetup, poseOpenPages } from './page-setup'

/**
 * The phone of one of the sample people, at a back end of its own: for the setups of pages, and the code that they call. Nothing is
 * drawn, and no page is really opened. Close it after each test.
 */
export async function openOwnPhone(name = 'linwan') {
  const backEnd = openBackEnd()
  const opened: string[] = []
  const sent: string[] = []
  Object.assign(losses, { atWorkMs: 1000, lastLossMs: -Infinity })

  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    const { pathname, search } = new URL(address)
    sent.push(`${init.method ?? 'GET'} ${pathname}`)
    const body = init.body ? (JSON.parse(init.body as string) as object) : undefined
    const headers = Object.fromEntries(new Headers(init.headers))
    const reply = await backEnd.send(init.method ?? 'GET', `${pathname}${search}`, body, headers)
    if (reply.type === 'error') throw new TypeError('The connection broke')
    return reply
  })
  const secureStore: Parameters<typeof poseSecureStore>[0] = { canStore: true }
  poseSecureStore(secureStore)
  poseOpenPages()
  const stopWatching = addNavigationInterceptor((call) => {
    opened.push(call.kind === 'back' ? 'back' : `${call.kind} ${call.url}`)
    return 'refuse'
  })

  async function signInAs(person: string): Promise<void> {
    const { accessToken = '', refreshToken = '' } = await backEnd.signInAs(person)
    secureStore.token = refreshToken
    getConsumerSession().setSession({ accessToken, refreshToken })
    restoreLoginIdentity()
  }
  await signInAs(name)

  return {
    ...backEnd,
    signInAs,
    /** Somebody signs in on another phone. */
    signInElsewhere: backEnd.signInAs,
    /** Where the app wanted to go. */
    opened,
    /** As in "GET /api/v1/auth/me". */
    sent,
    fail: (fault: FaultOrder) => backEnd.ask('POST', '/dev/faults', fault),
    /** The connection breaks after a call has taken effect, and the web view sends it once more without a word. */
    repeatCalls(path: string): void {
      const send = fetch
      vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
        if (new URL(address).pathname === path) await send(address, init)
        return send(address, init)
      })
    },
    clearFaults: () => backEnd.ask('DELETE', '/dev/faults'),
    async readCode(phone: string): Promise<string> {
      const codes = (await backEnd.ask('GET', '/dev/sms-codes')) as { phone: string; code: string }[]
      return codes.find((one) => one.phone === phone)?.code ?? ''
    },
    /** Opens a page on top of the others. */
    open: openPageSetup,
    close(): void {
      closePageSetups()
      stopWatching()
      signOut()
      rememberConsumerLoginIdentity(undefined)
      delete window.tavloShell
      Object.assign(losses, { atWorkMs: 0, lastLossMs: -Infinity })
      vi.restoreAllMocks()
      vi.unstubAllGlobals()
    },
  }
}

export type OwnPhone = Awaited<ReturnType<typeof openOwnPhone>>
