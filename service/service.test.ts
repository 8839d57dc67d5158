// @vitest-environment node
import { expect, it } from 'vitest'
import { accountReplySchema, profileReplySchema } from '@/features/account/profile-decode'
import { authReplySchema, smsChallengeSchema } from '@/features/account/sign-in-decode'
import { decodeProfilePage } from '@/features/consume/content/profile-page'
import { decodeProfileSearchPage } from '@/features/consume/content/profile-search'
import { minorModeReplySchema } from '@/features/minor-mode/minor-mode-decode'
import { decode } from '@/lib/decode'
import type { FaultOrder } from './fault-orders'
import { openBackEnd } from '../tests/support/back-end'
import { answer } from './index'
import { samplePeople, signInPeople } from './people'

it('gives every sample person complete replies and a portrait', async () => {
  const { ask, signInAs, send } = openBackEnd()
  for (const { signInName, userId } of samplePeople) {
    const { accessToken } = await signInAs(signInName)
    const read = (path: string) => ask('GET', path, undefined, { Authorization: `Bearer ${accessToken}` })

    // The app forgives a profile much: what it had to forgive is missing in the decoded one. Other pages read the works.
    const profile = await read(`/api/v1/profiles/${userId}`)
    const decoded = decode(profileReplySchema, profile)
    const more = { releases: expect.any(Array), viewerRelationship: expect.objectContaining({ self: true }) }
    // `more` stands in for the two fields that are checked elsewhere. Any other field that
    // decoding dropped or changed makes the two sides differ.
    expect({ ...more, ...decoded }).toEqual(profile)
    decodeProfilePage(profile, userId)
    // Everybody has to be found by their own display name, within the first 20 results.
    const found = decodeProfileSearchPage(await read(`/api/v1/profiles/search?q=${decoded.displayName}&limit=20`))
    expect(found.items.map((person) => person.userId)).toContain(userId)
    const me = await read('/api/v1/auth/me')
    // Here decoding must leave the reply exactly as it was.
    expect(decode(accountReplySchema, me)).toEqual(me)
    decode(minorModeReplySchema, await read('/api/v1/minor-mode'))

    // Just the path of the portrait's address is used, so the picture is asked of this back end,
    // whatever host the address names.
    const portrait = await send('GET', `/media${new URL(decoded.avatarUrl ?? '').pathname}`)
    expect(await portrait.text()).toMatch(/^<svg/)
  }
})

it('opens every interview for whom it is listed', async () => {
  const { ask, signInAs } = openBackEnd()
  for (const { signInName } of signInPeople) {
    const { accessToken } = await signInAs(signInName)
    const read = (path: string) =>
      ask('GET', `/api/v1/interviews${path}`, undefined, { Authorization: `Bearer ${accessToken}` })
    const { items } = (await read('')) as { items: { interviewId: string }[] }
    // Without this count an empty list would pass, as the loop below would have nothing to open.
    expect(items).toHaveLength(3)
    // Each interview is opened with the token of the person it was listed for. The name is the
    // message of a failure, as the loop covers several people.
    for (const { interviewId } of items)
      expect(await read(`/${interviewId}`), signInName).toMatchObject({ interviewId })
  }
})

/**
 * The service is asked with the country code, but its list of sent codes shows the number without
 * it, so both forms are needed.
 */
const phone = '13900000000'
const phoneE164 = `+86${phone}`

/**
 * Asks for a code and then reads it from the development list, in place of a phone. The result has
 * the fields that signing in needs, so tests can spread it into a body. The default request id
 * makes a second call a repetition of the first.
 */
async function requestCode({ ask }: ReturnType<typeof openBackEnd>, clientRequestId = 'first') {
  const body = { realm: 'consumer', purpose: 'login', phoneE164, clientRequestId }
  const { challengeId } = decode(smsChallengeSchema, await ask('POST', '/api/v1/auth/challenges', body))
  const codes = (await ask('GET', '/dev/sms-codes')) as { phone: string; code: string }[]
  return { phoneE164, challengeId, code: codes.find((one) => one.phone === phone)?.code ?? '' }
}

it('signs a new number in with the code that was sent to it, on one phone', async () => {
  const service = openBackEnd()
  const right = await requestCode(service)
  // A test overrides one field of a correct request at a time, so a refusal can be traced to that
  // field.
  const signIn = (changes: object) => service.ask('POST', '/api/v1/auth/login/code', { ...right, ...changes })

  // Picks a code that is certainly wrong: 000000, or 000001 if 000000 happens to be the right one.
  expect(await signIn({ code: right.code === '000000' ? '000001' : '000000' })).toBe('invalid_code')
  expect(await signIn({ phoneE164: '+8613900000001' })).toBe('phone_mismatch')
  // The two refused attempts above have not used the challenge up: the same one still signs in.
  const { session, subject } = decode(authReplySchema, await signIn({ deviceId: 'own' }))
  // The token has two parts, the claims and a signature. Anything after a second dot would land in
  // `others`, which has to be empty.
  const [claims = '', signature, ...others] = session.accessToken.split('.')
  expect(JSON.parse(Buffer.from(claims, 'base64url').toString())).toMatchObject({
    sub: subject?.userId,
    realm: 'consumer',
  })
  expect([signature, others]).toEqual([expect.stringMatching(/^[\w-]+$/), []])
  // The answer may have been lost on the way.
  expect(decode(authReplySchema, await signIn({ deviceId: 'own' })).subject).toEqual(subject)
  // Repeating is allowed to the same device alone. Another device is refused, and so is a request
  // that names none.
  for (const deviceId of ['other', undefined]) expect(await signIn({ deviceId })).toBe('challenge_consumed')
})

it('sends one code for a repeated request and makes the next one wait', async () => {
  const service = openBackEnd()
  const first = await requestCode(service)
  // Equal challenge and code show that the repetition was answered from the first request.
  expect(await requestCode(service)).toEqual(first)
  // A new request id makes this a new request, and that one has to wait.
  const body = { purpose: 'login', phoneE164, clientRequestId: 'second' }
  const refusal = await service.send('POST', '/api/v1/auth/challenges', body)
  // A precision of -1 allows a difference of less than 5, so 56 to 64 seconds pass. The exact
  // number depends on how much time the calls before it took.
  expect([refusal.status, Number(refusal.headers.get('Retry-After'))]).toEqual([429, expect.closeTo(60, -1)])
})

// Follows a chain of two tokens: `first` is exchanged for `second`, and may be presented again for
// as long as `second` has not been used.
it('forgives a lost refresh reply, and refuses a token whose successor was used', async () => {
  const { refresh, signInAs } = openBackEnd()
  const { refreshToken: first } = await signInAs('linwan')
  const { refreshToken: second } = await refresh(first)
  // Another start may have used the first answer already.
  expect(await refresh(first)).toMatchObject({ refreshToken: second })
  // Using `second` shows that it arrived, which ends the allowance for `first`.
  await refresh(second)
  expect(await refresh(first)).toBe('invalid_refresh_token')
})

it('keeps the refresh token of a browser in a cookie, until it signs out', async () => {
  const service = openBackEnd()
  const body = { ...(await requestCode(service)), clientChannel: 'web' }
  const reply = await service.send('POST', '/api/v1/auth/login/code', body)
  // Keeps the name and value of the cookie and leaves out its attributes, as a browser does when
  // it sends a cookie back.
  const [cookie = ''] = reply.headers.get('Set-Cookie')?.split(';') ?? []
  // The value of the cookie must not appear in the body, where scripts of the page could read it.
  expect(await reply.text()).not.toContain(cookie.split('=')[1])

  // The body holds no token, so the cookie is all that can identify the session.
  const refresh = () => service.ask('POST', '/api/v1/auth/refresh', { clientChannel: 'web' }, { cookie })
  expect(await refresh()).toHaveProperty('accessToken')
  await service.send('DELETE', '/api/v1/auth/session', undefined, { cookie })
  // The same cookie worked before the sign-out, so the refusal comes from the ended session.
  expect(await refresh()).toBe('invalid_refresh_token')
})

/**
 * The star covers all paths below; the method and the number of times are added in the test.
 */
const unavailable: FaultOrder = { path: '/api/v1/auth/*', does: 'refuse', status: 503, code: 'busy' }

it('fails the calls that a fault names, as often as it says', async () => {
  const { ask, refresh } = openBackEnd()
  await ask('POST', '/dev/faults', { ...unavailable, method: 'POST', times: 1 })
  // A GET on a matching path is left alone, as the fault names POST, and it does not use up the
  // one time.
  expect(await ask('GET', '/api/v1/auth/me')).toBe('unauthorized')
  // The fault comes before the token is looked at: the same unknown token is refused as `busy`
  // first, and for its own sake once the fault is spent.
  expect(await refresh('unknown')).toBe('busy')
  expect(await refresh('unknown')).toBe('invalid_refresh_token')
})

it('refuses the same thing again, and nothing else, after a final refusal', async () => {
  const { ask } = openBackEnd()
  // The requests differ in their id alone, so that is what tells the same request from a new one.
  const askForCode = (clientRequestId: string) =>
    ask('POST', '/api/v1/auth/challenges', { realm: 'consumer', purpose: 'login', phoneE164, clientRequestId })
  const order: FaultOrder = {
    path: '/api/v1/*',
    does: 'refuse',
    status: 409,
    code: 'not_today',
    isFinal: true,
    times: 1,
  }
  await ask('POST', '/dev/faults', order)
  expect(await askForCode('first')).toBe('not_today')
  // With the order gone, the last refusal can come only from what was remembered about the first
  // request.
  await ask('DELETE', '/dev/faults')
  expect(await askForCode('second')).toMatchObject({ challengeId: expect.any(String) })
  expect(await askForCode('first')).toBe('not_today')
})

// Both cases look alike to the client. What differs is whether the work was done, which the list
// of sent codes shows.
it.each([
  { does: 'drop-request', isSent: false },
  { does: 'drop-answer', isSent: true },
] as const)('cuts the connection: $does', async ({ does, isSent }) => {
  const { ask, send } = openBackEnd()
  await ask('POST', '/dev/faults', { path: '/api/v1/auth/challenges', does })
  const response = await send('POST', '/api/v1/auth/challenges', { purpose: 'login', phoneE164, clientRequestId: 'a' })
  // A response of type `error` stands for a failed connection; it has no reply from the service in
  // it.
  expect(response.type).toBe('error')
  expect(await ask('GET', '/dev/sms-codes')).toHaveLength(isSent ? 1 : 0)
})

it('goes on with its work after it has cut the connection', async () => {
  const { ask, send } = openBackEnd()
  await ask('POST', '/dev/faults', { path: '/api/v1/auth/challenges', does: 'drop-early' })
  const response = await send('POST', '/api/v1/auth/challenges', { purpose: 'login', phoneE164, clientRequestId: 'a' })
  // The list is read right after the cut and is still empty, so the client is told of the failure
  // before the code is sent.
  expect([response.type, await ask('GET', '/dev/sms-codes')]).toEqual(['error', []])
  // The work ends at no fixed moment, so the list is asked for again until the code is there.
  await expect.poll(() => ask('GET', '/dev/sms-codes')).toHaveLength(1)
})

it('keeps its switches from other computers', async () => {
  // Calls `answer` directly, to say that the request is not local. The reply is 404, as for a path
  // that does not exist.
  const response = await answer(new Request('http://localhost/dev/sms-codes'), { isLocal: false })
  expect(response.status).toBe(404)
})

it('answers late and loses calls in real life, the same for the same seed', async () => {
  // Gives one run as text, with a mark for each of the 120 calls in the order they were sent, so
  // that two runs can be compared as strings.
  const live = async (seed: number): Promise<string> => {
    const { ask, send, signInAs } = openBackEnd()
    const { accessToken } = await signInAs('linwan')
    const headers = { Authorization: `Bearer ${accessToken}` }
    // Switched on after the sign-in, so that the sign-in itself cannot be lost.
    await ask('PUT', '/dev/faults', { mood: 'real-life', seed })
    // All calls are started without waiting for one another, so late answers overlap;
    // `Promise.all` still keeps their order.
    const calls = Array.from({ length: 120 }, () => send('GET', '/api/v1/minor-mode', undefined, headers))
    return (await Promise.all(calls)).map(({ status }) => (status === 200 ? '.' : 'x')).join('')
  }
  const [first, again, other] = await Promise.all([live(7), live(7), live(8)])
  // Without at least one lost call, equal strings would prove nothing about the seed.
  expect(first).toMatch(/x/)
  expect(again).toBe(first)
  expect(other).not.toBe(first)
})
