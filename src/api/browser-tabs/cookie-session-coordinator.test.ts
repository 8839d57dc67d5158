/*
 * Runs the coordinator against a simulated browser: `openBrowser` holds one storage, one lock, one
 * set of channel listeners and one service, and `openTab` puts a session, a coordinator and a
 * request client on top of them. Signing in makes a tab store a marker and post its token; other
 * tabs react when the message arrives or at their next read. Tests then compare the tokens held
 * and the refreshes counted, after bending the shared state by hand: `validToken` to outdate
 * tokens, `old` for late storage, `isFull` and `damage` for a broken one.
 */
import { expect, it } from 'vitest'
import type { BrowserTabs } from '@/platform/browser-tabs'
import { createRequestClient } from '../request-client'
import { createSessionHolder } from '../session-holder'
import { createTestService, refusalReply } from '../test-service'
import { createCookieSessionCoordinator } from './cookie-session-coordinator'

const ORIGIN = 'https://api.tavlo.example'

/**
 * The random signature makes each token differ from the last one of the same user, so a renewed
 * token can be told from the one it replaces.
 */
function tokenOf(userId: string, exp = 4_000_000_000): string {
  const claims = JSON.stringify({ sub: userId, sid: 's1', realm: 'consumer', exp })
  return `${btoa(claims).replace(/=+$/, '')}.${Math.random().toString(36).slice(2)}`
}

/** One browser: its tabs share a storage, a lock and a cookie, and a service that counts refreshes. */
function openBrowser() {
  const stored = new Map<string, string>()
  const listeners = new Set<(message: unknown) => void>()
  let lock: Promise<unknown> = Promise.resolve()
  let waiting = 0
  const service = { refreshes: 0, userId: 'ana', validToken: '', reads: [] as string[], hasCookie: true }
  const storage = {
    isFull: false,
    // Still valid JSON, but without the marker's other fields, so reading it as a marker throws.
    damage: () => stored.forEach((_, key) => stored.set(key, '{"epoch":1}')),
    /** What tabs read while the latest writes have not reached them. */
    old: undefined as Map<string, string> | undefined,
    // Reads now come from this copy while writes go on to `stored`; setting `old` to undefined
    // lets the tabs catch up.
    fallBehind: () => (storage.old = new Map(stored)),
  }

  const tabs: BrowserTabs = {
    read: (key) => (storage.old ?? stored).get(key) ?? null,
    write(key, text) {
      if (storage.isFull) throw new Error('full')
      stored.set(key, text)
    },
    remove: (key) => void stored.delete(key),
    withLock(_name, action) {
      // Judged at the time of the call: with one action running or queued, the next caller is told
      // that it has waited.
      const hasWaited = waiting > 0
      waiting += 1
      const run = lock.then(() => action(hasWaited))
      // A failed action must not block the queue, so the chain swallows the error; the caller
      // still gets it through `run`.
      lock = run.catch(() => undefined).finally(() => (waiting -= 1))
      return run
    },
    openChannel(_name, listener) {
      listeners.add(listener)
      return {
        // The sender doesn't hear itself, and the others hear only after the current code has
        // finished.
        post: (message) => listeners.forEach((other) => other !== listener && queueMicrotask(() => other(message))),
        close: () => void listeners.delete(listener),
      }
    },
  }

  const { fetcher } = createTestService(({ path, headers }) => {
    if (path === '/api/v1/auth/refresh') {
      // Counted before the cookie is looked at, so refused refreshes count too.
      service.refreshes += 1
      if (!service.hasCookie) return refusalReply(401, 'refresh_token_required')
      service.validToken = tokenOf(service.userId)
      return { body: { data: { accessToken: service.validToken } } }
    }
    const token = headers.Authorization?.slice('Bearer '.length)
    if (token && token !== service.validToken) return refusalReply(401, 'unauthorized')
    service.reads.push(token ? 'member' : 'guest')
    return { body: { data: 'ok' } }
  })

  function openTab() {
    const session = createSessionHolder('consumer')
    const sessionCoordination = createCookieSessionCoordinator(ORIGIN, session, tabs)
    const client = createRequestClient({
      channel: 'web',
      apiBaseUrl: ORIGIN,
      session,
      sessionCoordination,
      fetcher,
    })
    const read = async () => (await client.request('/api/v1/comments')).data
    return { session, sessionCoordination, read, restore: () => client.refreshSession() }
  }

  function signIn(tab: ReturnType<typeof openTab>): void {
    service.validToken = tokenOf(service.userId)
    tab.session.setSession({ accessToken: service.validToken })
  }
  return { service, storage, openTab, signIn }
}

/**
 * Enough for posted messages, but less than the coordinator's 100 ms wait for late storage.
 */
const messagesArrive = () => new Promise((resolve) => setTimeout(resolve, 20))

async function openTwoSignedInTabs() {
  const browser = openBrowser()
  const [one, other] = [browser.openTab(), browser.openTab()]
  browser.signIn(one)
  // This read finds the marker of the first tab, asks for its token over the channel and adopts
  // it.
  await other.read()
  return { ...browser, one, other }
}

it('lets a second tab join the sign-in of the first', async () => {
  const { other, service } = await openTwoSignedInTabs()
  expect(other.session.getAccessToken()).toBe(service.validToken)
  expect(service.refreshes).toBe(0)
})

it('refreshes once for two tabs whose token has run out', async () => {
  const { one, other, service, storage } = await openTwoSignedInTabs()
  service.validToken = 'none any more'
  // The tab that gets the lock second still sees the old marker. It has to wait for the new one,
  // which shows after 50 ms of the 100 it allows, or it would refresh again.
  storage.fallBehind()
  setTimeout(() => (storage.old = undefined), 50)
  expect(await Promise.all([one.read(), other.read()])).toEqual(['ok', 'ok'])
  expect(service.refreshes).toBe(1)
})

it('renews a token that is about to end, though both tabs still hold it', async () => {
  const { one, service } = await openTwoSignedInTabs()
  // Three seconds left count as over: the tab doesn't offer itself this token, no other tab hands
  // it out, and so the service is asked.
  one.session.setSession({ accessToken: tokenOf(service.userId, Date.now() / 1000 + 3) })
  await messagesArrive()
  await one.restore()
  expect(service.refreshes).toBe(1)
})

it('renews a token before its time for a call that takes long', async () => {
  const { one, other, service } = await openTwoSignedInTabs()
  await one.restore()
  await messagesArrive()
  expect(service.refreshes).toBe(1)
  // A renewal keeps the marker's epoch, so the other tab takes the new token from the message
  // instead of ending its session.
  expect(other.session.getAccessToken()).toBe(service.validToken)
})

it('knows somebody again after a reload, also while the page asks for something as soon as it hears of them', async () => {
  const { openTab, signIn } = openBrowser()
  const before = openTab()
  signIn(before)
  before.sessionCoordination.dispose()
  const reloaded = openTab()
  const reads: Promise<unknown>[] = []
  // This read starts during the commit. If the renewed marker weren't stored by then, the check
  // before the request would find a foreign epoch and end the new session.
  reloaded.session.subscribe(() => reads.push(reloaded.read()))
  await reloaded.restore()
  expect(await Promise.all(reads)).toEqual(['ok'])
  expect(reloaded.session.getAccessToken()).toBeTruthy()
})

it('leaves somebody signed out whose cookie has outlived that', async () => {
  const { one, openTab, service } = await openTwoSignedInTabs()
  one.session.clearSession()
  // The cleared marker makes the tab refuse by itself, before the service could accept the cookie.
  await expect(openTab().restore()).rejects.toMatchObject({ serverCode: 'refresh_token_required' })
  expect(service.refreshes).toBe(0)
})

it('asks once about a browser in which nobody has signed in', async () => {
  const { openTab, service, signIn } = openBrowser()
  service.hasCookie = false
  // The first refusal stores a cleared marker without an owner; the second tab finds it and
  // doesn't ask.
  for (const tab of [openTab(), openTab()]) await tab.restore().catch(() => undefined)
  expect(service.refreshes).toBe(1)
  const tab = openTab()
  signIn(tab)
  expect(await tab.read()).toBe('ok')
})

it('signs the other tab out too, while a guest reads on', async () => {
  const { one, other, openTab, service } = await openTwoSignedInTabs()
  one.session.clearSession()
  await messagesArrive()
  expect(other.session.getAccessToken()).toBeUndefined()
  const guest = openTab()
  expect(await guest.read()).toBe('ok')
  expect(await other.read()).toBe('ok')
  expect(service.reads.slice(-2)).toEqual(['guest', 'guest'])
})

it('drops the session of a tab when somebody else signs in in another', async () => {
  const { one, other, service, signIn } = await openTwoSignedInTabs()
  service.userId = 'bo'
  signIn(one)
  await messagesArrive()
  expect(other.session.getAccessToken()).toBeUndefined()
})

it('hears of another sign-in also when the message outruns what is stored', async () => {
  const { one, other, service, storage, signIn } = await openTwoSignedInTabs()
  service.userId = 'bo'
  storage.fallBehind()
  signIn(one)
  // The message names a revision that can't be read yet, so the other tab looks again after 100
  // ms; by then `old` is gone.
  await messagesArrive()
  storage.old = undefined
  await expect.poll(() => other.session.getAccessToken()).toBeUndefined()
})

it('signs in and out, and lets guests read, whatever has become of the storage', async () => {
  const { one, openTab, service, signIn, storage } = await openTwoSignedInTabs()
  storage.damage()
  expect(await openTab().read()).toBe('ok')
  // A tab with a token must check the marker and fails, whereas the guest above does without it.
  await expect(one.read()).rejects.toMatchObject({ code: 'refresh_failed' })
  await one.sessionCoordination.change(async () => one.session.clearSession(), 'logout')
  expect(one.session.getAccessToken()).toBeUndefined()

  // The new marker can't be written, so the older one is removed; left there, it would end this
  // sign-in at the next check.
  storage.isFull = true
  const alone = openTab()
  signIn(alone)
  expect(await alone.read()).toBe('ok')
  expect(alone.session.getAccessToken()).toBe(service.validToken)
})

it('keeps both tabs signed in through a renewal that a full storage could not take', async () => {
  const { one, other, service, storage } = await openTwoSignedInTabs()
  // In the first round nothing is stored or posted: the other tab keeps its outdated token, and
  // the old marker stays because its epoch is the same. The second round can write again, and its
  // message brings the other tab up to date.
  for (const isFull of [true, false]) {
    storage.isFull = isFull
    service.validToken = 'none any more'
    expect(await one.read()).toBe('ok')
    await messagesArrive()
  }
  expect(other.session.getAccessToken()).toBe(service.validToken)
})
