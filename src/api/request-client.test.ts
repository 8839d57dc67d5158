/*
 * Puts a request client in front of a test service whose answers are chosen test by test, then
 * checks what was sent, what the caller got and what became of the session. openClient joins
 * service, session holder, event log and client; strictService adds a server that refuses
 * everything but a renewed token, so that a 401 starts the refresh. From there the tests go
 * through ending tokens, pauses after refusals, the reading and writing of messages, and reads
 * held back after writes. Copies, losses, the server's time and fake timers are state shared by
 * the whole module, so tests that touch them put them back.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { pause } from '@/lib/pause'
import { forgetServerTime, serverNowMs } from '@/platform/clock'
import { ApiClientError } from './api-client-error'
import { copies, losses } from './own-changes'
import { createRequestClient, type RequestClient, type RequestClientOptions } from './request-client'
import type { ApiRequestOptions, SessionCoordination } from './request-types'
import { createSessionHolder, type SessionEvent } from './session-holder'
import { createTestService, refusalReply, type Answer, type SentRequest } from './test-service'

const REFRESH = '/api/v1/auth/refresh'

/**
 * The options are spread last and may replace the channel or the session. The returned session and
 * events still belong to the holder made here, so a test that passes its own holder has to watch
 * that one.
 */
function openClient(
  answer: (request: SentRequest) => Answer | Promise<Answer>,
  options: Partial<RequestClientOptions> = {},
) {
  const service = createTestService(answer)
  const session = createSessionHolder('consumer', { accessToken: 'old', refreshToken: 'r1' })
  const events: SessionEvent[] = []
  session.subscribe((event) => events.push(event))
  const client = createRequestClient({
    apiBaseUrl: 'https://api.test/',
    channel: 'native',
    fetcher: service.fetcher,
    session,
    ...options,
  })
  return { ...service, session, events, client }
}

/** Takes only the token "new", which a refresh gives. */
function strictService(refresh: () => Answer | Promise<Answer>) {
  // The session starts with "old", so a first try is refused with 401 and succeeds only when sent
  // again after a refresh.
  return (request: SentRequest): Answer | Promise<Answer> => {
    if (request.path === REFRESH) return refresh()
    return request.headers.Authorization === 'Bearer new'
      ? { body: { data: 'fine' } }
      : refusalReply(401, 'unauthorized')
  }
}

/**
 * It brings no refresh token, so the one that is held has to outlast the renewal.
 */
const renewed: Answer = { body: { data: { accessToken: 'new' } } }
const tenRequests = [...Array(10).keys()].map((index) => `/items/${index}`)

/** The windows of a browser wait for each other's renewals. */
const waitingWindow: SessionCoordination = {
  // 1500 ms is longer than the 800 ms that a guest's read waits for a token, so the read leaves
  // before this is over.
  synchronize: () => new Promise((resolve) => setTimeout(resolve, 1500)),
  refresh: ({ perform }) => perform(),
  beforeCommit: () => undefined,
}

it.each<[string, Partial<RequestClientOptions>, string | undefined]>([
  ['a browser', { channel: 'web' }, undefined],
  ['its second window', { channel: 'web', sessionCoordination: waitingWindow }, undefined],
  ['a phone', { channel: 'native' }, 'stored'],
])('lets the guest of %s read what is public while nobody knows yet who they are', async (_name, options, stored) => {
  // No token at all: requests start as those of a guest, and the refresh alone can tell who it is.
  const nobody = createSessionHolder('consumer')
  const answer = ({ path, headers }: SentRequest): Answer | Promise<Answer> => {
    // The renewal outlasts the guest's wait as well. "/works/1" leaves without a token after 800
    // ms and is answered; "/mine" leaves likewise, gets its 401, waits for the new token and is
    // sent again with it.
    if (path === REFRESH) return new Promise((resolve) => setTimeout(() => resolve(renewed), 1500))
    if (path === '/mine' && !headers.Authorization) return refusalReply(401, 'unauthorized')
    return { body: { data: headers.Authorization ?? 'as a guest' } }
  }
  const { client } = openClient(answer, { ...options, session: nobody })
  // Has to start before the requests. A phone without a refresh token in its session gives up on a
  // 401 unless a refresh is already running.
  void client.refreshSession(undefined, stored)
  const replies = await Promise.all(['/works/1', '/mine'].map((path) => client.request(path)))
  expect(replies.map(({ data }) => data)).toEqual(['as a guest', 'Bearer new'])
})

describe('a refused access token', () => {
  // The ten calls are refused together and share one run of the refresh instead of starting ten.
  it('is refreshed once for ten requests, and each is sent again as it was', async () => {
    const { client, sentTo, session, events } = openClient(strictService(() => renewed))
    const replies = await Promise.all(tenRequests.map((path) => client.request(path)))
    expect(replies.map((reply) => reply.data)).toEqual(Array(10).fill('fine'))
    expect(sentTo(REFRESH)).toHaveLength(1)
    expect(JSON.parse(String(sentTo(REFRESH)[0]?.body))).toEqual({ refreshToken: 'r1', clientChannel: 'native' })
    for (const path of tenRequests) {
      const [first, second, ...more] = sentTo(path)
      // The request ID is chosen once, before the first try, so the server can tell that the
      // second is the same call.
      expect(second?.headers['X-Request-ID']).toBe(first?.headers['X-Request-ID'])
      expect(more).toEqual([])
    }
    expect(session.getRefreshToken()).toBe('r1')
    expect(events).toEqual([{ type: 'session_updated', realm: 'consumer' }])
  })

  // Each call takes a lease on the session before it is sent. Replacing the session ends the
  // lease, and the check after the next awaited step throws "aborted", so nobody gets an answer
  // under another account.
  it('fails all requests with "aborted" when the session is replaced meanwhile', async () => {
    const { client, session } = openClient(
      strictService(() => {
        // The replacement comes while the refresh is still being answered, so its token arrives
        // for a session that is gone and must not overwrite the new one.
        session.setSession({ accessToken: 'of somebody else' })
        return renewed
      }),
    )
    const outcomes = await Promise.allSettled(tenRequests.map((path) => client.request(path)))
    for (const outcome of outcomes) expect(outcome).toMatchObject({ status: 'rejected', reason: { code: 'aborted' } })
    expect(session.getAccessToken()).toBe('of somebody else')
  })

  // The callers see "refresh_failed", not "aborted", though the session has ended: a rejected step
  // throws before its lease is looked at.
  it('ends the session once when the refresh token is refused too', async () => {
    const { client, events, sentTo } = openClient(strictService(() => refusalReply(401, 'invalid_refresh_token')))
    const outcomes = await Promise.allSettled(tenRequests.map((path) => client.request(path)))
    for (const outcome of outcomes) expect(outcome).toMatchObject({ reason: { code: 'refresh_failed' } })
    expect(events).toEqual([{ type: 'session_invalidated', realm: 'consumer', reason: 'refresh_failed' }])
    expect(sentTo(REFRESH)).toHaveLength(1)
  })

  // The code "refresh_failed" alone doesn't mean that the session is over. Here the server has not
  // refused the refresh token, so the old tokens stay and no event is sent.
  it.each([
    ['a server in trouble', refusalReply(503, 'down'), 'unknown_error'],
    ['a reply without a token', { body: { data: {} } }, 'refresh_failed'],
  ])('keeps the session after %s', async (_name, answer, code) => {
    const { client, events, session } = openClient(strictService(() => answer))
    await expect(client.request('/items')).rejects.toMatchObject({ code })
    expect(events).toEqual([])
    expect(session.getAccessToken()).toBe('old')
  })

  // A browser can't see whether it has a cookie, so it has to ask the server. A phone without a
  // refresh token knows that there is nothing to renew and sends no refresh. Both then pass on the
  // first 401 instead of an error about the renewal.
  it('is told to a guest as it was, in a browser and on a phone', async () => {
    const answer = strictService(() => refusalReply(401, 'refresh_token_required'))
    const browser = openClient(answer, { channel: 'web' })
    await expect(browser.client.request('/items')).rejects.toMatchObject({ code: 'unauthorized', status: 401 })
    expect(browser.events).toEqual([])
    expect(browser.sentTo(REFRESH)[0]).toMatchObject({ credentials: 'include', body: '{"clientChannel":"web"}' })

    const phone = openClient(answer, { session: createSessionHolder('consumer') })
    await expect(phone.client.request('/items')).rejects.toMatchObject({ code: 'unauthorized', status: 401 })
    expect(phone.sentTo(REFRESH)).toEqual([])
  })

  // The reply to the second try is returned whatever its status. Otherwise a server that refuses
  // every token would be asked without end.
  it('is not refreshed a second time', async () => {
    const answer = (request: SentRequest) => (request.path === REFRESH ? renewed : refusalReply(401, 'unauthorized'))
    const { client, sentTo } = openClient(answer)
    await expect(client.request('/items')).rejects.toMatchObject({ code: 'unauthorized', status: 401 })
    expect(sentTo(REFRESH)).toHaveLength(1)
  })

  // Both calls wait for the same run. The signal ends the wait of its own call and must not cancel
  // the run for the other.
  it('lets one waiting request give up without the others', async () => {
    const giveUp = new AbortController()
    const { client } = openClient(
      strictService(() => {
        giveUp.abort()
        return renewed
      }),
    )
    const impatient = client.request('/a', { signal: giveUp.signal })
    const patient = client.request('/b')
    await expect(impatient).rejects.toMatchObject({ code: 'aborted' })
    await expect(patient).resolves.toMatchObject({ data: 'fine' })
  })

  it('stays renewable though the phone stores nothing, and the server takes each refresh token once', async () => {
    let valid = 1
    const renew = ({ body }: SentRequest): Answer => {
      // Only the newest token counts: r1 gives a2 and r2, r2 gives a3 and r3, r3 gives a4. A
      // client that went on with r1 after the failed storing would be refused at the second
      // renewal.
      if (JSON.parse(body as string).refreshToken !== `r${valid}`) return refusalReply(401, 'invalid_refresh_token')
      valid += 1
      return { body: { data: { accessToken: `a${valid}`, refreshToken: `r${valid}` } } }
    }
    const answer = (request: SentRequest): Answer => (request.path === REFRESH ? renew(request) : {})
    const { client, events } = openClient(answer, { storeRefreshToken: () => Promise.reject(new Error('locked')) })
    for (const token of ['a2', 'a3', 'a4']) expect(await client.refreshSession()).toBe(token)
    expect(events.map(({ type }) => type)).not.toContain('session_invalidated')
  })

  // The new access token serves at once, while the session goes on showing r1 until r2 is stored.
  // The storing is tried again by a timer, which is why the clock is moved by hand.
  it('is renewed though the phone cannot store the next refresh token, which is used only once it is stored', async () => {
    vi.useFakeTimers()
    const next: Answer = { body: { data: { accessToken: 'new', refreshToken: 'r2' } } }
    let isLocked = true
    const storeRefreshToken = async (): Promise<void> => {
      if (isLocked) throw new Error('locked')
    }
    const { client, session } = openClient(
      strictService(() => next),
      { storeRefreshToken },
    )
    expect(await client.request('/items')).toMatchObject({ data: 'fine' })
    await vi.advanceTimersByTimeAsync(5000)
    // Five seconds of failed tries have changed nothing: a token that isn't stored would be lost
    // when the app restarts.
    expect(session.getRefreshToken()).toBe('r1')
    isLocked = false
    await vi.advanceTimersByTimeAsync(5000)
    expect(session.getRefreshToken()).toBe('r2')
    vi.useRealTimers()
  })
})

describe('a browser that has lost its cookie', () => {
  const isOver = '2020-01-01T00:00:00Z'
  const lasts = '2100-01-01T00:00:00Z'

  // The columns are the end of the token, whether somebody signs in during the refresh, the
  // reasons of the events and the token left over. In the first row the ended token is sent all
  // the same, gets its 401, and the refused renewal that follows ends the session. The other calls
  // then find that their token is no longer held, so there is one event and not ten.
  it.each([
    ['ends the session once for ten calls', isOver, false, ['refresh_failed'], undefined],
    ['keeps it while its token lasts, as after a mistyped code', lasts, false, [], 'old'],
    ['keeps that of somebody who has just signed in', isOver, true, [], 'of somebody else'],
  ])('%s', async (_name, accessExpiresAt, signsInAnew, ends, token) => {
    const { client, session, events } = openClient(
      strictService(() => {
        // This token has ended by the clock too, so it is not its age that saves it: the calls of
        // the former session have lost their lease.
        if (signsInAnew) session.setSession({ accessToken: 'of somebody else', accessExpiresAt })
        return refusalReply(401, 'refresh_token_required')
      }),
      { channel: 'web' },
    )
    session.setSession({ accessToken: 'old', accessExpiresAt })
    const outcomes = await Promise.allSettled(tenRequests.map((path) => client.request(path, { method: 'POST' })))
    expect(outcomes.map(({ status }) => status)).toEqual(Array(10).fill('rejected'))
    // Setting a session sends events too, but those carry no reason, so only the endings are
    // counted.
    expect(events.flatMap((event) => ('reason' in event ? event.reason : []))).toEqual(ends)
    expect(session.getAccessToken()).toBe(token)
  })
})

describe('an access token that is about to end', () => {
  const openEnding = (
    renewal: () => Answer,
    { secondsLeft = 4, ...options }: Partial<RequestClientOptions> & { secondsLeft?: number | null } = {},
  ) => {
    // Four seconds count as ending and eight don't, as the table further down shows. With null the
    // session knows no end, and then nothing is renewed ahead of time.
    const accessExpiresAt = secondsLeft === null ? undefined : new Date(Date.now() + secondsLeft * 1000).toISOString()
    const session = createSessionHolder('consumer', { accessToken: 'old', refreshToken: 'r1', accessExpiresAt })
    // What is for everybody refuses nobody.
    const answer = ({ path }: SentRequest): Answer => (path === REFRESH ? renewal() : {})
    // Apart from the refresh no path answers 401, so a refresh that is sent here can only come
    // from the look at the token's end.
    const { client, sent, sentTo } = openClient(answer, { ...options, session })
    const readTokens = () => sent.filter(({ path }) => path !== REFRESH).map(({ headers }) => headers.Authorization)
    return { client, sentTo, readTokens }
  }
  // A fetch rejects with a TypeError when the network fails, which is a failure without a status.
  const noAnswer = (): never => {
    throw new TypeError('The connection broke')
  }

  it('is renewed first, once for all that is asked and done', async () => {
    // The new token looks ended as soon as it arrives. That must not set off a renewal before
    // every call: the eleventh request leaves with it, and the refresh has still been sent once.
    const accessExpiresAt = '2020-01-01T00:00:00Z'
    const { client, sentTo, readTokens } = openEnding(() => ({
      body: { data: { accessToken: 'new', accessExpiresAt } },
    }))
    await Promise.all(tenRequests.map((path, place) => client.request(path, { method: place % 2 ? 'POST' : 'GET' })))
    // It looks over here, since the clock is wrong.
    await client.request('/items')
    expect(readTokens()).toEqual(Array(11).fill('Bearer new'))
    expect(sentTo(REFRESH)).toHaveLength(1)
  })

  const withoutLocks: SessionCoordination = {
    ...waitingWindow,
    synchronize: async () => undefined,
    // It rejects without calling perform, so no refresh reaches the server. This failure has no
    // status, yet it must not be taken for a broken connection or for the end of the session.
    refresh: () => Promise.reject(new ApiClientError('refresh_failed', '暂时无法恢复登录，请重新登录当前窗口。')),
  }

  // In these cases the renewal failed but the session may still be good, so the call leaves with
  // the old token instead of failing for a reason that has nothing to do with what it asks.
  it.each<[string, () => Answer, Partial<RequestClientOptions>?]>([
    ['a server in trouble', () => refusalReply(503, 'down')],
    ['a server that asks for patience', () => refusalReply(429, 'rate_limited')],
    ['a browser without its cookie', () => refusalReply(401, 'refresh_token_required'), { channel: 'web' }],
    ['a browser without locks', () => renewed, { channel: 'web', sessionCoordination: withoutLocks }],
  ])('is sent all the same with %s: what is for everybody stays readable', async (_name, renewal, options) => {
    const { client, readTokens } = openEnding(renewal, options)
    await Promise.all([client.request('/works/1'), client.request('/works/2')])
    expect(readTokens()).toEqual(['Bearer old', 'Bearer old'])
  })

  // These two failures are passed on, and the call itself is never sent, so a POST has surely
  // changed nothing.
  it.each([
    ['no answer', noAnswer, 'network_error'],
    ['the end of the session', () => refusalReply(401, 'invalid_refresh_token'), 'refresh_failed'],
  ])('is not sent after %s', async (_name, renewal, code) => {
    const { client, readTokens } = openEnding(renewal)
    await expect(client.request('/works/1', { method: 'POST' })).rejects.toMatchObject({ code })
    expect(readTokens()).toEqual([])
  })

  // An anonymous call never looks at the session, and skipAuthRefresh takes the held token before
  // its end is checked. Both have four seconds left, which would otherwise be renewed.
  it.each<[string, number | null, ApiRequestOptions, string | undefined]>([
    ['lasts a little longer', 8, {}, 'Bearer old'],
    ['has an end that nobody has told', null, {}, 'Bearer old'],
    ['belongs to a call that takes it as it is', 4, { skipAuthRefresh: true }, 'Bearer old'],
    ['is left out', 4, { auth: 'anonymous' }, undefined],
  ])('is not renewed when it %s', async (_name, secondsLeft, options, token) => {
    const { client, sentTo, readTokens } = openEnding(() => renewed, { secondsLeft })
    await client.request('/works/1', options)
    expect([readTokens(), sentTo(REFRESH)]).toEqual([[token], []])
  })
})

describe('a server that asks for patience', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  const refusal = (status: number, retryAfter?: string): Answer => ({
    ...refusalReply(status, 'busy'),
    headers: retryAfter === undefined ? {} : { 'Retry-After': retryAfter },
  })
  // The catch is attached before the clock moves, so that a rejection in between is not reported
  // as unhandled. The error becomes a plain value to compare.
  const outcomeOf = async (call: Promise<unknown>): Promise<unknown> => {
    const outcome = call.catch((error: unknown) => error)
    await vi.advanceTimersByTimeAsync(300)
    return outcome
  }

  // The first two refusals cost no pause; from the third on, at second 2, each does. Ten seconds
  // give tries at 2, 12, 22, 32, 42 and 52, hence 2 + 6. Thirty give 2 and 32. 120 is cut to 60,
  // so only 2 is left. The named time gives 2 and 30, and then, being over, 40 and 50.
  it.each([
    ['ten seconds', undefined, 2 + 6],
    ['as long as it says', '30', 2 + 2],
    ['a minute at most', '120', 2 + 1],
    ['until the time that it names, and for ten seconds when that is over', 'Thu, 24 Dec 2026 12:00:30 GMT', 2 + 4],
  ])(
    'is asked for new tokens again after %s, though a film tells its progress each second',
    async (_name, retryAfter, renewals) => {
      // The named time has to lie exactly thirty seconds ahead, so the clock is set before the
      // first refusal.
      vi.setSystemTime('2026-12-24T12:00:00Z')
      const { client, sentTo } = openClient(strictService(() => refusal(503, retryAfter)))
      // Each round takes 300 ms in outcomeOf and 700 ms below, so the rounds begin at the seconds
      // 0 to 57.
      for (let second = 0; second < 58; second += 1) {
        const calls = [client.request('/progress', { method: 'POST' }), client.refreshSession()]
        // During a pause, too, callers get the server's own refusal, though no refresh was sent
        // for them.
        expect(await outcomeOf(Promise.all(calls))).toMatchObject({ status: 503, serverCode: 'busy' })
        await vi.advanceTimersByTimeAsync(700)
      }
      expect(sentTo(REFRESH)).toHaveLength(renewals)
    },
  )

  it('renews the token when it works again, and forgets the refusals', async () => {
    let isBusy = true
    const { client, sentTo } = openClient(strictService(() => (isBusy ? refusal(429) : renewed)))
    for (let time = 0; time < 5; time += 1) await outcomeOf(client.request('/items'))
    isBusy = false
    await vi.advanceTimersByTimeAsync(10_000)
    expect(await outcomeOf(client.request('/items'))).toMatchObject({ data: 'fine' })
    isBusy = true
    for (let time = 0; time < 2; time += 1) await outcomeOf(client.refreshSession())
    // Of the first five calls three reach the server and two fall into the pause. One renewal
    // succeeds after it. The last two both get through, which they would not if the three earlier
    // refusals still counted.
    expect(sentTo(REFRESH)).toHaveLength(3 + 1 + 2)
  })

  it("doesn't take the refusals of a guest for those of who signs in after them", async () => {
    const { client, session, sentTo } = openClient(
      strictService(() => (session.getAccessToken() ? refusal(503) : refusalReply(401, 'refresh_token_required'))),
      { channel: 'web' },
    )
    session.clearSession()
    for (let time = 0; time < 4; time += 1) await outcomeOf(client.request('/items'))
    session.setSession({ accessToken: 'old' })
    // The guest's own refreshes are taken off, so that only those after the sign-in are counted:
    // three before the pause, as for a session without a past.
    const before = sentTo(REFRESH).length
    for (let time = 0; time < 4; time += 1) await outcomeOf(client.request('/items'))
    expect(sentTo(REFRESH).length - before).toBe(3)
  })
})

// No event tells of this ending, so the lease is all that keeps the late answer from the caller.
it('drops the answer to a request whose session ended quietly', async () => {
  const { client, session, events } = openClient(() => {
    session.clearSession({ notify: false })
    return { body: { data: 'late' } }
  })
  await expect(client.request('/items')).rejects.toMatchObject({ code: 'aborted', message: 'Request session replaced' })
  expect(events).toEqual([])
})

const picture = new Uint8Array([0xff, 0xd8, 0xff])
/**
 * The parameter after the type checks that a picture is still known as one when its header says
 * more than the bare type.
 */
const jpeg = { 'Content-Type': 'image/jpeg; q=1' }
const webPage = { 'Content-Type': 'text/html' }

// By default only the envelope's data is handed out; "raw" and "image" give the body as it was
// read. What can't be read as JSON becomes undefined, and a wrong content type doesn't matter as
// long as the body is JSON or empty.
it.each<[string, ApiRequestOptions, Answer, unknown]>([
  ['the envelope', {}, { body: { data: [1], other: 2 } }, [1]],
  ['an empty reply', {}, { status: 204 }, undefined],
  ['a reply that is no JSON', {}, { body: 'fine' }, undefined],
  ['an empty reply that is called a web page', {}, { body: '', headers: webPage }, undefined],
  ['JSON that is called a web page', {}, { body: { data: [1] }, headers: webPage }, [1]],
  ['the whole reply', { responseMode: 'raw' }, { body: { items: [1] } }, { items: [1] }],
  ['a picture', { responseMode: 'image' }, { body: picture, headers: jpeg }, picture],
  ['JSON instead of a picture', { responseMode: 'image' }, { body: { state: 'drawing' } }, { state: 'drawing' }],
])('reads %s', async (_name, options, answer, data) => {
  const { client } = openClient(() => answer)
  expect((await client.request('/items', options)).data).toEqual(data)
})

it.each<[number, object]>([
  [200, { code: 'network_error', status: undefined }],
  [503, { code: 'unknown_error', status: 503 }],
])('takes a web page with status %i for no yes', async (status, failure) => {
  // No content type is given and blanks come before the doctype, so the page has to be known by
  // its text. With 200 it would otherwise pass for a submission that worked.
  const { client } = openClient(() => ({ status, body: '\n <!DOCTYPE html>' }))
  await expect(client.request('/works/1:submit', { method: 'POST' })).rejects.toMatchObject(failure)
})

it('tells a refused picture by its JSON error', async () => {
  // These headers replace those of the refusal: the body is JSON though it is called a picture,
  // and its error code must still come through.
  const { client } = openClient(() => ({ ...refusalReply(404, 'not_found'), headers: jpeg }))
  await expect(client.request('/picture', { responseMode: 'image' })).rejects.toMatchObject({ serverCode: 'not_found' })
})

// A form gets no content type from the client, because fetch has to write it together with the
// boundary between the parts.
it.each<[string, ApiRequestOptions, object]>([
  ['a session request', {}, { method: 'GET', credentials: 'same-origin', headers: { Authorization: 'Bearer old' } }],
  ['JSON', { method: 'POST', body: '{}' }, { headers: { 'content-type': 'application/json' } }],
  [
    'an own content type',
    { body: 'x', headers: { 'Content-Type': 'text/plain' } },
    { headers: { 'Content-Type': 'text/plain' } },
  ],
  ['a form', { body: new FormData() }, { headers: {} }],
  ['a guest', { auth: 'anonymous' }, { credentials: 'omit', headers: {} }],
])('sends %s', async (_name, options, expected) => {
  const { client, sent } = openClient(() => ({}))
  // The path has no leading slash while the base address ends with one; they must meet in exactly
  // one.
  await client.request('items?x=1', { ...options, requestId: 'id' })
  const authorization = options.auth ? {} : { Authorization: 'Bearer old' }
  const headers = { 'X-Request-ID': 'id', ...authorization, ...(expected as { headers: object }).headers }
  expect(sent[0]).toMatchObject({ ...expected, path: '/items?x=1' })
  // Compared as a whole, so that a header too many fails as well, such as a token sent for a
  // guest.
  expect(sent[0]?.headers).toEqual(headers)
})

it.each([
  ['timeout', { timeoutMs: 5 }],
  ['aborted', { signal: AbortSignal.timeout(5) }],
])('ends with "%s" when no answer comes', async (code, options) => {
  // The service never answers, so only the time limit or the caller's signal can end the call.
  const { client } = openClient(() => new Promise<never>(() => undefined))
  await expect(client.request('/items', options)).rejects.toMatchObject({ code })
})

/**
 * 100 ms is half of the 200 ms that the suites below set as waiting time, which leaves room on
 * both sides. When the pause wins, the read isn't cancelled and is still sent later.
 */
const isReadAtOnce = (client: RequestClient): Promise<boolean> =>
  Promise.race([client.request('/api/v1/feed').then(() => true), pause(100).then(() => false)])

describe('a read right after a change', () => {
  beforeEach(() => void (copies.lagMs = 200))
  afterEach(() => void (copies.lagMs = 0))

  // The second value tells whether the read may leave at once. The start of a path doesn't decide
  // it: under premieres a seat holds reads back and live events don't. A query after the path
  // makes no difference.
  it.each([
    ['/api/v1/comments', false],
    ['/api/v1/premieres/1/ticket/seat', false],
    ['/api/v1/danmaku/preferences', false],
    ['/api/v1/likes-of-others', false],
    // Whoever keeps a work often looks at their list of these next.
    ['/api/v1/favorites', false],
    // So do those who have liked one.
    ['/api/v1/likes', false],
    // Told every five seconds.
    ['/api/v1/points/rewards/watch', true],
    ['/api/v2/promo-creations/1/asset-workbench/candidates/query', true],
    ['/api/v1/points/model-quote', true],
    ['/api/v1/releases/1/episodes/2/danmaku', true],
    ['/api/v1/premieres/1/live-events', true],
    ['/api/v2/watch-parties/1/commands?x=1', true],
  ])('comes at once after a change of %s where copies lag behind: %s', async (changed, isAtOnce) => {
    const { client, sent } = openClient(() => ({}))
    await client.request(changed, { method: 'POST' })
    expect(await isReadAtOnce(client)).toBe(isAtOnce)
    // The change and the held read make two. Once both are sent the lag is over, so the next read
    // has nothing left to wait for.
    await expect.poll(() => sent).toHaveLength(2)
    expect(await isReadAtOnce(client)).toBe(true)
  })

  // The change is noted after a failure as well as after a success, so a refusal doesn't spare the
  // next read its wait.
  it.each([400, 404, 409])(
    'waits also when the change was refused with %s: its first try may have been taken',
    async (status) => {
      const { client } = openClient(({ method }) => (method === 'GET' ? {} : refusalReply(status, 'taken')))
      await expect(client.request('/api/v1/boxes', { method: 'DELETE' })).rejects.toMatchObject({ status })
      expect(await isReadAtOnce(client)).toBe(false)
    },
  )

  it('never waits where servers know at once of every change', async () => {
    copies.lagMs = 0
    const { client } = openClient(() => ({}))
    await client.request('/api/v1/comments', { method: 'POST' })
    expect(await isReadAtOnce(client)).toBe(true)
  })
})

describe('a read after a write that has failed', () => {
  // -Infinity stands for no loss so far. The time of a loss outlives its test, so without this the
  // next one could begin with a wait that it didn't cause.
  beforeEach(() => void Object.assign(losses, { atWorkMs: 200, lastLossMs: -Infinity }))
  afterEach(() => void Object.assign(losses, { atWorkMs: 0, lastLossMs: -Infinity }))

  const brokenOff = AbortSignal.timeout(0)
  const noAnswer = (): never => {
    throw new TypeError('The connection broke')
  }
  // Reads are answered at once, so any delay that is measured comes from the client.
  const openServer = (answer: () => Answer | Promise<Answer>) =>
    openClient(({ method }) => (method === 'GET' ? {} : answer()))

  // What counts is whether the server may still be working on the write. The status alone doesn't
  // tell: 409 holds the read back when the first try is still in use, but not for "taken"; 502 and
  // 504 come from a gateway and do, 500 and the closed wallet's 503 are the server's own word and
  // don't.
  it.each<[string, boolean, () => Answer | Promise<Answer>, ApiRequestOptions?]>([
    ['no answer', false, noAnswer],
    ['none in time', false, () => new Promise(() => undefined), { timeoutMs: 5 }],
    ['408', false, () => refusalReply(408, 'timeout')],
    ['a gateway that found no server', false, () => refusalReply(502, 'bad_gateway')],
    ['a gateway that gave up', false, () => refusalReply(504, 'gateway_timeout')],
    ['"I still have your first try"', false, () => refusalReply(409, 'idempotency_key_in_use')],
    ['nothing: it is done', true, () => ({})],
    ['a no', true, () => refusalReply(409, 'taken')],
    ['trouble on the server', true, () => refusalReply(500, 'internal_error')],
    ['a wallet that is closed', true, () => refusalReply(503, 'wallet_closed')],
    ['being broken off by the app', true, () => new Promise(() => undefined), { signal: brokenOff }],
  ])(
    'waits while the server may still be at work: after %s it comes at once: %s',
    async (_, isAtOnce, answer, more) => {
      const { client, sent } = openServer(answer)
      await client.request('/api/v1/comments', { method: 'POST', ...more }).catch(() => undefined)
      expect(await isReadAtOnce(client)).toBe(isAtOnce)
      // The held read has to be sent before the next one is timed, or that one would share its
      // wait.
      await expect.poll(() => sent.at(-1)?.method).toBe('GET')
      expect(await isReadAtOnce(client)).toBe(true)
    },
  )

  it('waits for nothing that is told in the background', async () => {
    const { client } = openServer(noAnswer)
    await expect(client.request('/api/v1/events', { method: 'POST' })).rejects.toMatchObject({ code: 'network_error' })
    expect(await isReadAtOnce(client)).toBe(true)
  })

  it('waits for nothing that the clock has yet to reach, as after a test has set it back', async () => {
    // The loss lies 100 ms ahead of the clock. Counting from it would hold the read for about 300
    // ms, so such a time is left out of account.
    Object.assign(losses, { lastLossMs: performance.now() + 100 })
    expect(await isReadAtOnce(openServer(noAnswer).client)).toBe(true)
  })

  it('waits for the server and then for its copies', async () => {
    copies.lagMs = 200
    const { client } = openServer(noAnswer)
    const beganMs = performance.now()
    await client.request('/api/v1/comments', { method: 'POST' }).catch(() => undefined)
    await client.request('/api/v1/feed')
    // The two waits follow each other, 200 ms for the server and 200 for the copies, and don't
    // overlap. The 5 ms below 400 allow for timers that fire a little early.
    expect(performance.now() - beganMs).toBeGreaterThanOrEqual(395)
    // The hooks of this suite reset only the losses, so the lag has to be put back here.
    copies.lagMs = 0
  })

  // The lease is taken before the wait begins. When the session changes meanwhile, the read fails
  // without being sent, and the one request on record is the write.
  it('belongs to the session in which it was asked for', async () => {
    const { client, session, sent } = openServer(noAnswer)
    await client.request('/api/v1/comments', { method: 'POST' }).catch(() => undefined)
    const read = client.request('/api/v1/feed')
    session.setSession({ accessToken: 'of somebody else' })
    await expect(read).rejects.toMatchObject({ code: 'aborted' })
    expect(sent).toHaveLength(1)
  })
})

const noon = { serverNow: '2026-12-24T12:00:00.000Z' }
// The time may stand inside the data, beside it, or inside it as milliseconds.
it.each([{ data: noon }, { data: [], ...noon }, { data: { serverTimeMs: Date.parse(noon.serverNow) } }])(
  'learns from %j what time it is',
  async (body) => {
    // The learned time is shared by the module. It is dropped before, so that the reply alone can
    // set it, and again afterwards, so that later tests don't run on that noon.
    forgetServerTime()
    const { client } = openClient(() => ({ body }))
    await client.request('/premieres')
    expect(Math.abs(serverNowMs() - Date.parse(noon.serverNow))).toBeLessThan(1000)
    forgetServerTime()
  },
)
