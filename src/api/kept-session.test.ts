/*
 * Checks that a user stays signed in through deaths of the app, broken connections and a failing
 * secure store. The real auth talks to a development back end over a fetcher with delays, and fake
 * timers move the clock, so minutes pass at once. `openPhone` keeps what outlives an app, and each
 * `start` kills the app before it and opens a new one on the same phone. The last test mixes the
 * faults by seeded chance, then takes them away and expects the session to be there.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openBackEnd } from '../../tests/support/back-end'
import { createChance, seedsOr } from '../../tests/support/chance'
import { createConsumerAuth } from './create-consumer-auth'
import type { RequestFetcher } from './request-types'
import { createServiceRuntime } from './service-runtime'

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-12-24T12:00:00Z') }))
afterEach(() => void vi.useRealTimers())

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))
const never = () => new Promise<never>(() => undefined)

/** What it has come to after a second. */
async function soon(task: Promise<unknown>): Promise<unknown> {
  // Turns a rejection into a value, so a failure while the clock is moved isn't unhandled. In the
  // race a finished task comes first; otherwise the words "nothing yet" win.
  const outcome = task.catch((error: unknown) => error)
  await vi.advanceTimersByTimeAsync(1000)
  return Promise.race([outcome, Promise.resolve('nothing yet')])
}

type StoreFault = 'fails' | 'hangs' | 'is slow'

/** A phone with its secure store. What a dead app has sent may still arrive; nothing comes back to it. */
async function openPhone() {
  const backEnd = openBackEnd()
  const { refreshToken } = (await backEnd.ask('GET', '/dev/sign-in?as=linwan')) as { refreshToken: string }
  // The apps read these fields when they need them, so a test can change the delay or the fault
  // while a call is under way.
  const phone = { stored: refreshToken, fault: undefined as StoreFault | undefined, answerMs: 20 }
  let kill = (): void => undefined

  function start() {
    kill()
    let isAlive = true
    // Killing stops no code. It makes `comeBack` hand out promises that never settle, so the old
    // app waits forever for what it asked.
    kill = () => (isAlive = false)
    const comeBack = async <T>(value: T): Promise<T> => (isAlive ? value : never())

    const fetcher: RequestFetcher = async (url, { method, headers, body }) => {
      await pause(20)
      const sent = typeof body === 'string' ? (JSON.parse(body) as object) : undefined
      const reply = await backEnd.send(method, url.replace('https://api.test', ''), sent, headers)
      // The server has done its work before this pause. An app that dies here has had its refresh
      // token spent without hearing of the new one.
      await pause(url.endsWith('/refresh') ? phone.answerMs : 20)
      if (reply.type === 'error') throw new TypeError('The connection broke')
      const bytes = new Uint8Array(await reply.arrayBuffer())
      return comeBack({ status: reply.status, headers: reply.headers, bytes })
    }
    async function useStore(slowMs = 4000): Promise<void> {
      // A call that has hung stays so even when the fault is taken away later; the app has to get
      // over it by itself.
      if (phone.fault === 'hangs') await never()
      await pause(phone.fault === 'is slow' ? slowMs : 10)
      if (phone.fault === 'fails') throw new Error('locked')
      await comeBack(undefined)
    }
    const { captureScope, lanes } = createServiceRuntime({ LUMO_API_BASE_URL: 'https://api.test' }, true)
    const backend = {
      kind: 'secure-native',
      read: () => useStore().then(() => phone.stored),
      // The token changes only after `useStore` has finished for a living app. If the app dies
      // during a write, the phone keeps the old one.
      write: (text: string) => useStore(8000).then(() => void (phone.stored = text)),
      delete: () => useStore().then(() => void (phone.stored = '')),
    } as const
    const auth = createConsumerAuth({
      channel: 'native',
      backend,
      isRelease: true,
      fetcher,
      captureScope,
      lanes,
      hooks: {},
    })
    const { request } = auth.lanes.client
    return { ...auth, request, askUser: () => request('/api/v1/auth/me') }
  }
  return {
    backEnd,
    phone,
    start,
    // With a fault it's posted to the back end; without one, the faults there are deleted.
    order: (fault?: object) => backEnd.ask(fault ? 'POST' : 'DELETE', '/dev/faults', fault),
  }
}

it('is still signed in though the answer and the store together take longer than a call may', async () => {
  const { phone, start } = await openPhone()
  // Reading takes 4 s, the refresh about 10 s and writing 8 s, so some 22 s in a row. The 40 s
  // below leave room for that before the next start kills the app.
  Object.assign(phone, { answerMs: 10_000, fault: 'is slow' })
  void start().restoreSessionState()
  await vi.advanceTimersByTimeAsync(40_000)
  Object.assign(phone, { answerMs: 20, fault: undefined })
  expect(await soon(start().restoreSessionState())).toEqual({ state: 'authenticated' })
})

/** The access token has ended, and nothing has been asked since. */
async function comeBackAfterBreak() {
  const { start, ...rest } = await openPhone()
  const app = start()
  expect(await soon(app.restoreSessionState())).toEqual({ state: 'authenticated' })
  await vi.advanceTimersByTimeAsync(16 * 60_000)
  return { app, ...rest }
}

it('accepts a role in the name of whoever does so as the first thing after a break', async () => {
  const { app, backEnd } = await comeBackAfterBreak()
  // This sign-in goes straight to the back end, past the app, whose own session stays that of the
  // first user.
  const { accessToken } = await backEnd.signInAs('heqingshan')
  const order = { roleId: '孙女', expiresAt: new Date(Date.now() + 86_400_000).toISOString() }
  const film = '/api/v1/promo-videos/asset-promo-village/cast-invitations'
  const reply = await backEnd.send('POST', film, order, { Authorization: `Bearer ${accessToken}` })
  const { invitationId, token: capability } = ((await reply.json()) as { data: Record<string, string> }).data

  const consent = { authorizationConfirmed: true, authorizationEvidence: 'h5-explicit-portrait-authorization-v1' }
  const body = JSON.stringify({ action: 'accept', capability, ...consent })
  // The outcome isn't looked at here. The list below shows whether the acceptance counted for the
  // app's user, though the access token had ended when it was sent.
  await soon(app.request(`/api/v1/cast-invitations/${invitationId}/respond`, { method: 'POST', body }))
  const { data } = (await soon(app.request('/api/v1/cast-invitations/mine'))) as { data: { items: object[] } }
  expect(data.items).toContainEqual(expect.objectContaining({ invitationId, state: 'accepted' }))
})

it.each([503, 429])('shows what is public after a break though the session is not renewed: %i', async (status) => {
  const { app, order } = await comeBackAfterBreak()
  await order({ does: 'refuse', status, path: '/api/v1/auth/refresh' })
  expect(await soon(app.request('/api/v1/profiles/search?q='))).toMatchObject({ status: 200 })
  // With the fault gone, the same app must get its user back, so the failed renewals haven't cost
  // it the session.
  await order()
  expect(await soon(app.askUser())).toMatchObject({ status: 200 })
})

const NETWORK_FAULTS = [
  undefined,
  undefined,
  { does: 'drop-answer' },
  { does: 'drop-request' },
  { does: 'hang' },
  { does: 'refuse', status: 503 },
]
const STORE_FAULTS: StoreFault[] = ['fails', 'hangs', 'is slow']

it.each(seedsOr([2, 5, 26]))(
  'is still signed in, whenever the phone dies, the network breaks or the secure store fails (seed %i)',
  async (seed) => {
    const chance = createChance(seed)
    const { phone, start, order } = await openPhone()
    let app = start()
    const steps: string[] = []

    for (let turn = 0; turn < 30; turn += 1) {
      // By then the access token has ended; otherwise the app is opened once more at once.
      if (chance.isIn(0.7)) await vi.advanceTimersByTimeAsync(16 * 60_000)
      const fault = chance.pick(NETWORK_FAULTS)
      if (fault) await order({ ...fault, path: '/api/v1/auth/refresh', times: 1 })
      phone.answerMs = chance.pick([20, 20, 10_000]) ?? 0
      phone.fault = chance.isIn(0.5) ? chance.pick(STORE_FAULTS) : undefined
      // The short times fall between the steps of a fresh start with a working store: read by 10
      // ms, closure question at the server by 30 and back by 50, refresh there by 70 and back by
      // 90, written by 100. Dying at 75 ms thus loses a refresh that the server has already done.
      const livesMs = chance.pick([5, 15, 35, 45, 55, 65, 75, 85, 95, 12_000, 20_000, 20_000, 40_000, 40_000]) ?? 0
      const dies = chance.isIn(0.6)
      steps.push(
        `${fault?.does ?? `answers after ${phone.answerMs} ms`}, store ${phone.fault ?? 'works'}, ${livesMs} ms, ${dies ? 'dies' : ''}`,
      )
      // A failure during the turn is allowed and swallowed; what counts is the state once the
      // faults are gone.
      void app
        .restoreSessionState()
        .then(() => app.askUser())
        .catch(() => undefined)
      await vi.advanceTimersByTimeAsync(livesMs)
      if (dies) app = start()

      // Sometimes the next fault meets what this one has left behind.
      if (chance.isIn(0.5)) continue
      await order()
      Object.assign(phone, { answerMs: 20, fault: undefined })
      // An app that wasn't killed may still be busy with slow or hanging calls, and gets this time
      // to finish or give them up.
      await vi.advanceTimersByTimeAsync(40_000)
      const restored = await soon(app.restoreSessionState())
      const { status } = Object(await soon(app.askUser())) as { status?: number }
      // `steps` stands on both sides, so it can't fail the check, but a failure prints the turns
      // that led to it.
      expect({ restored, status, steps }).toEqual({ restored: { state: 'authenticated' }, status: 200, steps })
    }
  },
)
