/*
 * Plays the native app's consumer session from the outside, with scripted answers for the network
 * and a memory store for the phone's secure one. `openApp` joins the real runtime to the real auth
 * and records the session's events. A test then signs in with `signIn().commit(...)`, restores or
 * sends requests, and looks at the events, the access token in memory and the refresh token in the
 * store. Two apps that share a backend are one phone before and after a restart. Some tests hold
 * an answer or a write open, because the order in which they finish decides whose session counts.
 */
import { describe, expect, it } from 'vitest'
import { createMemoryTokenStore, type TokenBackend } from '@/platform/native-refresh-token-store'
import { ApiClientError } from './api-client-error'
import { createConsumerAuth, type ConsumerAuthHooks } from './create-consumer-auth'
import { createServiceRuntime } from './service-runtime'
import type { SessionEvent } from './session-holder'
import { createTestService, refusalReply, type Answer, type SentRequest } from './test-service'

const REFRESH = '/api/v1/auth/refresh'
const CLOSURE = '/api/v1/account-closure'
const renewed: Answer = { body: { data: { accessToken: 'a2', refreshToken: 'r2' } } }
const ana = { accessToken: 'ana', refreshToken: 'r-ana' }
const ben = { accessToken: 'ben', refreshToken: 'r-ben' }

/**
 * `backend` is what outlives an app: hand it to a second `openApp` and the phone has restarted.
 * `answers` goes by path, and each function may return a promise to keep a request waiting.
 */
interface Phone {
  backend?: TokenBackend
  answers?: Record<string, (request: SentRequest) => Answer | Promise<Answer>>
  hooks?: ConsumerAuthHooks
  reviewOrigin?: string
}

function openApp({ backend = createMemoryTokenStore(), answers = {}, hooks = {}, reviewOrigin }: Phone = {}) {
  // A path without an answer of its own gets a 404. So a test that lists just the refresh path
  // still has its question about an account closure answered, and the restore goes on from there
  // to the refresh.
  const service = createTestService((request) => answers[request.path]?.(request) ?? refusalReply(404, 'not_found'))
  // Without `reviewOrigin` the runtime has no review service, which is how a test gets a build
  // that can't use a token stored for that lane.
  const settings = { LUMO_API_BASE_URL: 'https://api.test', REVIEW_API_ORIGIN: reviewOrigin }
  const { captureScope, lanes: switcher } = createServiceRuntime(settings, true)
  const auth = createConsumerAuth({
    channel: 'native',
    backend,
    isRelease: true,
    fetcher: service.fetcher,
    captureScope,
    lanes: switcher,
    hooks,
  })
  const { session } = auth.lanes
  const events: string[] = []
  session.subscribe((event) => events.push(nameOf(event)))
  // `signIn` is `capture`: calling it ties the attempt to the session of that moment, while its
  // `commit` may follow much later. The tests of overtaken attempts need these two moments apart.
  return { ...service, ...auth, session, events, backend, signIn: auth.lanes.capture }
}

/**
 * An update carries no reason, so it gets a fixed word; an ended session is told by its reason,
 * such as "account_changed" or "session_cleared".
 */
function nameOf(event: SessionEvent): string {
  return event.type === 'session_updated' ? 'updated' : event.reason
}

/**
 * A timer runs after the promise callbacks that are already waiting, so work that needs no timer
 * of its own has moved on by then.
 */
const nextTask = (): Promise<void> => new Promise((resolve) => setTimeout(resolve))

/**
 * Writes the text straight into the backend, past the session's own saving. A bare token is read
 * as well as the JSON form that names a lane.
 */
async function phoneWith(token: string): Promise<TokenBackend> {
  const backend = createMemoryTokenStore()
  await backend.write(token)
  return backend
}

describe('after a restart', () => {
  it('is signed in again, with the new refresh token stored', async () => {
    const first = openApp()
    await first.signIn().commit({ accessToken: 'a1', refreshToken: 'r1' })

    // Just the backend is shared. The access token "a1" was in the first app's memory and is gone,
    // so the new app has nothing but "r1" to start from.
    const app = openApp({ backend: first.backend, answers: { [REFRESH]: () => renewed } })
    expect(await app.restoreSessionState()).toEqual({ state: 'authenticated' })
    // The closure is asked about before the token is spent: that question carries "r1" itself in a
    // header, and the refresh then replaces it with "r2".
    expect(app.sent.map(({ path }) => path)).toEqual([CLOSURE, REFRESH])
    expect(app.sent[0]?.headers['x-account-closure-recovery']).toBe('r1')
    expect(await app.lanes.readStoredRefreshToken()).toBe('r2')
    expect(app.session.getAccessToken()).toBe('a2')
  })

  // Each row gives the answer to the refresh, the outcome and the token that is left. A 403 with a
  // code from the service drops "r1", but a 403 with an HTML page says nothing about the token and
  // keeps it. A 401 drops it even without a code.
  it.each<[string, Answer, object, string | null]>([
    ['a refused token', refusalReply(403, 'forbidden'), { state: 'anonymous', reason: 'invalid_credential' }, null],
    ['a refusal without a code', { status: 401 }, { state: 'anonymous', reason: 'invalid_credential' }, null],
    ['a firewall', { status: 403, body: '<html>' }, { state: 'retryable', reason: 'unknown' }, 'r1'],
    ['a server in trouble', refusalReply(503, 'down'), { state: 'retryable', reason: 'server' }, 'r1'],
    ['a busy server', refusalReply(429, 'rate_limited'), { state: 'retryable', reason: 'rate_limited' }, 'r1'],
  ])('meets %s', async (_name, answer, outcome, stored) => {
    const app = openApp({ backend: await phoneWith('r1'), answers: { [REFRESH]: () => answer } })
    expect(await app.restoreSessionState()).toEqual(outcome)
    expect(app.session.getAccessToken()).toBeUndefined()
    expect(await app.lanes.readStoredRefreshToken()).toBe(stored)
  })

  it.each<[string, Answer, string[]]>([
    ['is given up', refusalReply(403, 'forbidden'), ['forbidden']],
    ['cannot be renewed yet', refusalReply(503, 'down'), []],
    ['is there', renewed, ['updated']],
  ])('lets a guest read on when the stored session %s', async (_name, answer, events) => {
    // The promise puts its own `resolve` into `show` when the request arrives. The story is thus
    // still open while the restore runs from start to end, and is answered after it.
    let show = (_answer: Answer): void => undefined
    const answers = { '/story': () => new Promise<Answer>((resolve) => (show = resolve)), [REFRESH]: () => answer }
    const app = openApp({ backend: await phoneWith('r1'), answers })
    const reading = app.lanes.client.request('/story')
    await app.restoreSessionState()
    show({ body: { data: 'once upon a time' } })
    // The guest's request must outlive the restore in all three rows, unlike a request that waits
    // while another user signs in, which is rejected.
    expect(await reading).toMatchObject({ data: 'once upon a time' })
    expect(app.events).toEqual(events)
  })

  // A closure that is cooling off stops the restore before the refresh, so "r1" stays for the
  // recovery. A cancelled one lets it go on to "r2". If the question fails, the outcome is
  // retryable, "r1" stays and no closure is marked as pending.
  it.each<[string, Answer, string, boolean]>([
    ['runs', { body: { data: { closureId: 'c', state: 'cooling_off' } } }, 'closure_pending', true],
    ['was called off', { body: { data: { closureId: 'c', state: 'cancelled' } } }, 'authenticated', false],
    ['cannot be asked about', refusalReply(500, 'down'), 'retryable', false],
  ])('heeds that the closure of the account %s', async (_name, answer, state, isPending) => {
    const answers = { [CLOSURE]: () => answer, [REFRESH]: () => renewed }
    const app = openApp({ backend: await phoneWith('r1'), answers })
    expect(await app.restoreSessionState()).toMatchObject({ state })
    expect(app.closure.isPending()).toBe(isPending)
    expect(await app.lanes.readStoredRefreshToken()).toBe(state === 'authenticated' ? 'r2' : 'r1')
  })

  it('spends the stored token once, though two links ask for the session', async () => {
    // A second refresh would be refused as a replay. Both callers come out signed in only if they
    // share the first one.
    const answers = [renewed, refusalReply(401, 'refresh_replay_detected')]
    const app = openApp({ backend: await phoneWith('r1'), answers: { [REFRESH]: () => answers.shift() ?? {} } })
    const outcomes = await Promise.all([app.restoreSessionState(), app.restoreSessionState()])
    expect(outcomes).toEqual([{ state: 'authenticated' }, { state: 'authenticated' }])
    expect(await app.lanes.readStoredRefreshToken()).toBe('r2')
  })

  it('is signed out when the renewed session was ended at once', async () => {
    const app = openApp({ backend: await phoneWith('r1'), answers: { [REFRESH]: () => renewed } })
    // The listener also hears later events, so it checks for an access token before it clears. The
    // microtask ends the session after the update is told but before `restoreSessionState` looks
    // whether anybody is signed in.
    app.session.subscribe(() => {
      if (app.session.getAccessToken()) queueMicrotask(() => app.session.clearSession())
    })
    expect(await app.restoreSessionState()).toEqual({ state: 'retryable', reason: 'unknown' })
  })

  it('keeps the token of a service that this build does not know', async () => {
    const text = JSON.stringify({ version: 1, lane: 'review', refreshToken: 'r1' })
    const app = openApp({ backend: await phoneWith(text) })
    expect(await app.restoreSessionState()).toEqual({ state: 'retryable', reason: 'secure_store' })
    // The text must be unchanged to the letter: dropping it would sign the user out of a service
    // that another build can still reach.
    expect(await app.backend.read()).toBe(text)

    const answers = { [REFRESH]: () => renewed }
    const reviewed = openApp({ backend: app.backend, answers, reviewOrigin: 'https://review.test' })
    expect(await reviewed.restoreSessionState()).toEqual({ state: 'authenticated' })
    // The restore has moved the app to the lane that was stored with the token, so a new sign-in
    // attempt starts at the review origin.
    expect(reviewed.signIn().origin).toBe('https://review.test')
  })
})

describe('another user signs in', () => {
  it('ends at once what the one before still waits for', async () => {
    const answers = { '/slow': () => new Promise<never>(() => undefined) }
    const app = openApp({ answers })
    await app.signIn().commit(ana)
    // `allSettled` takes up the rejection from the start. It arrives while the next line is still
    // waiting for the commit, where nobody else would handle it.
    const outcome = Promise.allSettled([app.lanes.client.request('/slow')])
    await app.signIn().commit(ben)
    expect(await outcome).toEqual([{ status: 'rejected', reason: new Error('consumer_session_changed') }])
    // The commit replaces the old session first, then tells "account_changed" because Ana was
    // signed in, and sets Ben's record last, which gives the second "updated".
    expect(app.events).toEqual(['updated', 'account_changed', 'updated'])
    expect(await app.lanes.readStoredRefreshToken()).toBe('r-ben')
  })

  it('lets only the first of two attempts from the same page count', async () => {
    const app = openApp()
    // Both attempts belong to the same guest session. The first commit replaces it, so the second
    // fails its check and leaves neither a token in the store nor a session.
    const [first, second] = [app.signIn(), app.signIn()]
    await first.commit(ana)
    await expect(second.commit(ben)).rejects.toThrow('consumer_session_changed')
    expect(app.session.getAccessToken()).toBe('ana')
    expect(await app.lanes.readStoredRefreshToken()).toBe('r-ana')
  })

  it('keeps the new token though the stored one is refused meanwhile', async () => {
    const memory = await phoneWith('r1')
    let refuse = (_answer: Answer): void => undefined
    const answers = { [REFRESH]: () => new Promise<Answer>((resolve) => (refuse = resolve)) }
    // The refusal of "r1" is let loose in the middle of storing "r-ben". A cleanup that didn't
    // check whose token it removes would delete the new one.
    const write = async (text: string): Promise<void> => {
      refuse(refusalReply(401, 'invalid_refresh_token'))
      await nextTask()
      await memory.write(text)
    }
    const app = openApp({ backend: { ...memory, write }, answers })
    const restoring = app.restoreSessionState()
    // Gives the restore time to send its refresh. Before that, `refuse` is still the empty
    // function and the refusal would be lost.
    await nextTask()
    await app.signIn().commit(ben)
    await restoring
    expect(app.session.getAccessToken()).toBe('ben')
    expect(await app.lanes.readStoredRefreshToken()).toBe('r-ben')
  })

  it('keeps the new token though the old session is being refreshed', async () => {
    const memory = createMemoryTokenStore()
    const write = async (text: string): Promise<void> => {
      await nextTask()
      await memory.write(text)
    }
    const answers = { '/mine': () => refusalReply(401, 'unauthorized'), [REFRESH]: () => renewed }
    const app = openApp({ backend: { ...memory, write }, answers })
    await app.signIn().commit(ana)
    // Not awaited, so that the request below still belongs to Ana: its 401 starts a refresh with
    // "r-ana" while "r-ben" is being written. The "r2" from that refresh must not end up over
    // "r-ben".
    const signingIn = app.signIn().commit(ben)
    // Its new token waits behind the one that is just being stored.
    const refreshing = Promise.allSettled([app.lanes.client.request('/mine')])
    await Promise.all([signingIn, refreshing])
    // Shows that the refresh really went out; without it the last check would prove nothing about
    // the race.
    expect(app.sentTo(REFRESH)).toHaveLength(1)
    expect(await app.lanes.readStoredRefreshToken()).toBe('r-ben')
  })
})

describe('the session ends', () => {
  it('with a word to everybody, and nothing left on the phone', async () => {
    const app = openApp({ answers: { '/public': () => ({ body: { data: 'open to all' } }) } })
    await app.signIn().commit(ana)
    const reloads: Promise<{ data: unknown }>[] = []
    app.session.subscribe(() => reloads.push(app.lanes.client.request('/public')))
    app.session.clearSession()
    expect(app.events).toEqual(['updated', 'session_cleared'])
    expect(await app.lanes.readStoredRefreshToken()).toBeNull()
    // What a listener starts right away belongs to the guest and is not dropped with the old session.
    expect(await reloads[0]).toMatchObject({ data: 'open to all' })
  })

  it('quietly, and keeps the stored token', async () => {
    const app = openApp()
    await app.signIn().commit(ana)
    // The quiet end takes the session from memory but leaves its token, so a later start could
    // restore it.
    app.session.clearSession({ notify: false })
    expect(app.events).toEqual(['updated'])
    expect(app.session.getAccessToken()).toBeUndefined()
    expect(await app.lanes.readStoredRefreshToken()).toBe('r-ana')
  })

  it('when the server refuses to refresh it', async () => {
    const refused = () => refusalReply(401, 'refresh_token_expired')
    const app = openApp({ answers: { '/mine': () => refusalReply(401, 'unauthorized'), [REFRESH]: refused } })
    await app.signIn().commit(ana)
    // The caller gets the code of the refused refresh, not the "unauthorized" of its own request,
    // and the event gives the same reason.
    await expect(app.lanes.client.request('/mine')).rejects.toMatchObject({ code: 'refresh_token_expired' })
    expect(app.events).toEqual(['updated', 'refresh_token_expired'])
    expect(await app.lanes.readStoredRefreshToken()).toBeNull()
  })

  it('and the features above are told in order', async () => {
    const calls: string[] = []
    const names = ['refreshWelcomeReward', 'forgetAiConsentReturnAddress', 'forgetLoginIdentity']
    const hooks = Object.fromEntries(names.map((name) => [name, () => void calls.push(name)]))
    const app = openApp({ hooks })
    await app.signIn().commit(ana)
    // Signing in calls just the first hook. The end of the session calls it again and then the two
    // that forget, all before `clearSession` returns.
    expect(calls).toEqual(names.slice(0, 1))
    app.session.clearSession()
    expect(calls.slice(1)).toEqual(names)
  })
})

it('refuses the sign-in that the phone cannot store', async () => {
  // The token is stored before the session is set, so a failed write in a released app leaves the
  // user a guest.
  const app = openApp({ backend: { ...createMemoryTokenStore(), write: () => Promise.reject(new Error('locked')) } })
  await expect(app.signIn().commit(ana)).rejects.toThrow('locked')
  expect(app.session.getAccessToken()).toBeUndefined()
})

it('sends nothing that a feature refuses', async () => {
  const refused = new ApiClientError('forbidden', '请先同意', { serverCode: 'ai_consent_required' })
  const app = openApp({ hooks: { guardRequest: () => Promise.reject(refused) } })
  // The very same error object must come through the client, so that the feature can recognize its
  // own refusal.
  await expect(app.lanes.client.request('/api/v1/ai')).rejects.toBe(refused)
  expect(app.sent).toEqual([])
})

it('follows the closure of an account with its stored token until it is called off', async () => {
  const app = openApp({ answers: { [`${CLOSURE}/cancel`]: () => ({ body: { data: 'cancelled' } }) } })
  await app.signIn().commit(ana)
  await app.closure.enter()
  expect(app.closure.isPending()).toBe(true)
  await app.closure.request(`${CLOSURE}/cancel`, '{}')
  const headers = { 'x-account-closure-recovery': 'r-ana' }
  // The first request sent is the cancellation, so entering the closure sent nothing. A body makes
  // it a POST, and the stored token names the account.
  expect(app.sent[0]).toMatchObject({ method: 'POST', credentials: 'omit', headers })
  await app.closure.leave()
  expect(app.closure.isPending()).toBe(false)
  expect(await app.lanes.readStoredRefreshToken()).toBeNull()
})
