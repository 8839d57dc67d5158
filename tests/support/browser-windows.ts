/*
 * Poses a browser inside a test: some globals are replaced, and `fetch` leads to the back end
 * instead of a network. `openBrowser` holds what its windows share, such as the one cookie, the
 * channels and the locks, while `openWindow` loads the app's modules afresh for each of them.
 * Requests and messages wait on timers of a clock that stands still, so a window's methods that
 * ask the service have to run inside `live`, which moves that clock until they settle.
 */
import { onTestFinished, vi } from 'vitest'
import { openBackEnd } from './back-end'

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

export type BrowserWindow = Awaited<ReturnType<typeof openWindow>>

/**
 * One browser with the web build, and a back end of its own. Its windows share a cookie, a storage, locks and channels, and have
 * modules of their own. Time is posed: it passes only in `live`.
 */
export function openBrowser() {
  vi.useFakeTimers({ now: Date.parse('2026-12-24T12:00:00Z') })
  vi.stubGlobal('__PHONE__', false)
  const channels = createChannels()
  vi.stubGlobal('BroadcastChannel', channels)
  // It must be configurable: otherwise the deletion below fails, and the next `defineProperty` on
  // the same navigator throws.
  Object.defineProperty(window.navigator, 'locks', { value: createLocks(), configurable: true })
  onTestFinished(() => void Reflect.deleteProperty(window.navigator, 'locks'))
  window.localStorage.clear()
  letCookiesPass()
  const backEnd = openBackEnd()
  let cookie = ''

  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    const { pathname, search } = new URL(address)
    const headers = Object.fromEntries(new Headers(init.headers))
    const body = init.body ? (JSON.parse(init.body as string) as object) : undefined
    // Twenty milliseconds go by on each way, so requests of two windows can overlap. The cookie is
    // read after the first wait: a request carries what another window's reply has set in the
    // meantime.
    await pause(20)
    if (init.credentials === 'include') headers.cookie = cookie
    const reply = await backEnd.send(init.method ?? 'GET', pathname + search, body, headers)
    // Of `sid=1; Path=/` just `sid=1` is kept. A reply without the header leaves the cookie as it
    // was. There is room for a single one.
    cookie = reply.headers.get('Set-Cookie')?.replace(/;.*/, '') ?? cookie
    await pause(20)
    if (reply.type === 'error') throw new TypeError('The connection broke')
    return reply
  })

  async function readCode(phone: string): Promise<string> {
    const codes = (await backEnd.ask('GET', '/dev/sms-codes')) as { phone: string; code: string }[]
    return codes.find((one) => one.phone === phone)?.code ?? ''
  }
  return { ...backEnd, channels, openWindow: () => live(openWindow(readCode)) }
}

/** Lets time pass until something is done. It stands still while modules are loaded, which takes long on a busy machine. */
export async function live<Result>(task: Promise<Result>): Promise<Result> {
  const state = { isDone: false }
  const settle = (): void => void (state.isDone = true)
  // Both outcomes end the loop. Handling the rejection here keeps it from counting as unhandled
  // while the clock still moves; the caller gets it from `return task`.
  task.then(settle, settle)
  while (!state.isDone) {
    await vi.dynamicImportSettled()
    await vi.advanceTimersByTimeAsync(20)
  }
  return task
}

async function openWindow(readCode: (phone: string) => Promise<string>) {
  // All imports below have to follow the same reset, so that they share one set of modules. Open
  // windows one after another: a second reset between these steps would mix the modules of both.
  vi.resetModules()
  const [auth, { createCookieSessionCoordinator }, { getConsumerLoginIdentity, rememberConsumerLoginIdentity }] =
    await Promise.all([
      import('@/api/consumer-auth'),
      import('@/api/browser-tabs/cookie-session-coordinator'),
      import('@/features/account/login-identity'),
    ])
  const [{ getAccountState }, { completeSignIn, logoutAndResetAccount }, { loginWithCode }, { sendSmsCode }] =
    await Promise.all([
      import('@/features/account/account-state'),
      import('@/features/account/complete-sign-in'),
      import('@/features/account/sign-in-service'),
      import('@/features/account/sms-challenge'),
    ])
  const [reset, closure, { addNavigationInterceptor }, { leadOnFromEndedSessions }, { sessionRecovery }] =
    await Promise.all([
      import('@/features/account/password-reset'),
      import('@/features/settings/closure/closure-service'),
      import('@/platform/page-host'),
      import('@/runtime/session-invalidation'),
      import('@/runtime/session-recovery'),
    ])
  auth.connectConsumerAuth({
    createCookieSessionCoordinator,
    forgetLoginIdentity: () => rememberConsumerLoginIdentity(undefined),
  })
  const opened: string[] = []
  // Set before the session is restored, so that navigation during the start is noted too. A step
  // back is refused without a note.
  addNavigationInterceptor((call) => {
    if (call.kind !== 'back') opened.push(call.url)
    return 'refuse'
  })
  leadOnFromEndedSessions()
  await sessionRecovery.restore()

  const ask = async (path: string) => (await auth.getConsumerApiClient().request(path)).data

  return {
    ask,
    /** Where it went by itself. */
    opened,
    /** Whose window it is by its own account. */
    readUser: () => (getAccountState().getMode() === 'authenticated' ? getConsumerLoginIdentity()?.userId : undefined),
    /** As when it comes to the front. */
    look: () => sessionRecovery.retry(),
    /** Whose window it is for the service. */
    askUser: async (): Promise<unknown> => ((await ask('/api/v1/auth/me')) as { userId: string }).userId,
    async signIn(phone: string): Promise<boolean> {
      const sent = await sendSmsCode(phone, 'login')
      if (!sent.ok) return false
      const code = await readCode(phone)
      const result = await loginWithCode({ phone, code, challengeId: sent.data.challengeId })
      if (result.ok) await completeSignIn(phone, result.data.session)
      return result.ok
    },
    async signOut(): Promise<boolean> {
      await logoutAndResetAccount()
      return true
    },
    async changePassword(phone: string): Promise<boolean> {
      const sent = await reset.sendCurrentPasswordResetCode()
      if (!sent.ok) return false
      const code = await readCode(phone)
      const result = await reset.resetCurrentPassword(sent.data.challengeId, code, 'abcd1234', 'abcd1234')
      if (result.ok) getAccountState().expire()
      return result.ok
    },
    async closeAccount(phone: string): Promise<boolean> {
      const sent = await closure.requestClosureChallenge()
      if (!sent.ok) return false
      const result = await closure.submitAccountClosure(sent.data.challengeId, await readCode(phone))
      if (result.ok) getAccountState().logout()
      return result.ok
    },
  }
}

/** Messages reach all others of the same name a moment later. */
function createChannels() {
  const open = new Set<Channel>()
  class Channel {
    /** A window that sleeps in the background hears of everything when it wakes. */
    static delayMs = 0
    onmessage?: (event: { data: unknown }) => void
    constructor(readonly name: string) {
      open.add(this)
    }
    postMessage(data: object): void {
      for (const other of open) {
        if (other === this || other.name !== this.name) continue
        // Even a delay of 0 goes through a timer, so no listener runs inside `postMessage`.
        // Whether the other is still open is asked on arrival: one that has closed meanwhile hears
        // nothing. A later change of `delayMs` doesn't touch messages under way.
        setTimeout(() => open.has(other) && other.onmessage?.({ data }), Channel.delayMs)
      }
    }
    close(): void {
      open.delete(this)
    }
  }
  return Channel
}

function createLocks() {
  // By name, the end of the last turn in the queue. It never rejects, so a failed turn doesn't
  // block those behind it.
  const held = new Map<string, Promise<unknown>>()
  return {
    async request(name: string, ...[options, action]: [object, Action] | [Action, undefined?]): Promise<unknown> {
      const run = action ?? (options as Action)
      // A call with options is taken as one that doesn't wait, whatever they say: if the name is
      // held, its action gets `null` at once.
      if (action && held.has(name)) return run(null)
      const turn = Promise.resolve(held.get(name)).then(() => run({ name }))
      const leave = (): void => {
        // Just the last in the queue clears the name. When A holds it and B waits, the map has B's
        // end, so A leaves it there and B deletes it.
        if (held.get(name) === end) held.delete(name)
      }
      const end: Promise<void> = turn.then(leave, leave)
      // No `await` stands before this, so a request made right after finds the name held, though
      // the first action hasn't begun.
      held.set(name, end)
      return turn
    },
  }
}
type Action = (lock: object | null) => Promise<unknown>

/** As a browser does, the posed window hides cookies from scripts. The back end runs beside them and needs them. */
function letCookiesPass(): void {
  const keep = (headers: Headers, given: HeadersInit | undefined, name: string): void => {
    // Headers that stand alone belong to no request or reply, so they still show the name that is
    // dropped from those.
    const cookie = new Headers(given).get(name)
    if (cookie) headers.set(name, cookie)
  }
  vi.stubGlobal(
    'Request',
    class extends Request {
      constructor(address: string, init?: RequestInit) {
        super(address, init)
        keep(this.headers, init?.headers, 'Cookie')
      }
    },
  )
  vi.spyOn(Response, 'json').mockImplementation((data: unknown, init?: ResponseInit) => {
    const reply = new Response(JSON.stringify(data), init)
    keep(reply.headers, init?.headers, 'Set-Cookie')
    return reply
  })
}
