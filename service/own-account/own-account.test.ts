// @vitest-environment node
import { expect, it, onTestFinished, vi } from 'vitest'
import { openBackEnd } from '../../tests/support/back-end'
import { findSamplePerson } from '../people'

/**
 * A refusal arrives as its bare code, a string, in spite of this type. That is why refusals are
 * checked with toBe.
 */
type Answer = Record<string, unknown>
/**
 * An unknown name gives an empty string, so a misspelt one shows up as a failing expectation and
 * not as an error here.
 */
const idOf = (name: string): string => findSamplePerson(name)?.userId ?? ''

/**
 * Signs a sample person in and returns helpers bound to that session. Pass the service of an
 * earlier call to get a second person, or a second phone of the same person, in the same world.
 */
async function openOwner(name = 'linwan', service = openBackEnd()) {
  const { accessToken, refreshToken } = await service.signInAs(name)
  const headers = { Authorization: `Bearer ${accessToken}` }
  // Sends the access token of this sign-in each time, even after the back end has dropped it. The
  // tests use that to see who was signed out.
  const ask = (method: string, path: string, body?: object) =>
    service.ask(method, `/api/v1/${path}`, body, headers) as Promise<Answer>
  // Takes the code from the development list of sent messages. The purpose picks the entry, so a
  // test must name the one its challenge was sent for.
  async function readCode(purpose: string): Promise<unknown> {
    const codes = (await service.ask('GET', '/dev/sms-codes')) as Answer[]
    return codes.find((one) => one.purpose === purpose)?.code
  }
  return { service, ask, readCode, refreshToken }
}

// Walks the whole way: a code to the old number gives a proof, a code to the new number is asked
// for, and both are handed in together.
it('changes a number that its owner has proved twice, and signs out all other phones', async () => {
  const { service, ask, readCode } = await openOwner()
  // The same person on a second phone, whose session has to be gone at the end.
  const other = await openOwner('linwan', service)
  const { challengeId } = await ask('POST', 'auth/phone-change/current-challenge')
  const code = await readCode('phone_change_current')
  const proof = await ask('POST', `auth/phone-change/current-challenge/${String(challengeId)}/verify`, { code })
  // The purpose must be the one that the phone change route passes when it uses the code.
  const sent = { purpose: 'phone_change', phoneE164: '+8613900001234', clientRequestId: 'one' }
  const { challengeId: newPhoneChallengeId } = await ask('POST', 'auth/challenges', sent)
  // Each attempt hands in the same proof, which works because a refused attempt doesn't use it up.
  const change = (newCode: unknown, newPhoneE164 = '+8613900001234') =>
    ask('POST', 'auth/phone-change', { ...proof, newPhoneE164, newPhoneChallengeId, newCode })
  expect(await change('000000x')).toBe('invalid_code')
  // This number belongs to chenmo. It is refused before the code is looked at, so the same code
  // still serves in the next attempt.
  expect(await change(await readCode('phone_change'), '+8613800010002')).toBe('phone_taken')
  expect(await change(await readCode('phone_change'))).toMatchObject({ changed: true, newPhoneMasked: '139****1234' })
  expect(await other.ask('GET', 'auth/me')).toBe('unauthorized')
  // The phone that made the change stays signed in and sees the new number.
  expect(await ask('GET', 'auth/me')).toMatchObject({ phoneMasked: '139****1234' })
})

// Follows one closure from the wish to its cancelling, using the refresh token once the access
// token has stopped working.
it('closes an account in a week, and lets only its owner call it off', async () => {
  const { service, ask, readCode, refreshToken } = await openOwner()
  // Without the recovery header, no closure is a refusal and not null.
  expect(await ask('GET', 'account-closure')).toBe('closure_not_found')
  const { challengeId } = await ask('POST', 'account-closure/challenge')
  const wish = { challengeId, code: await readCode('account_closure'), reason: null }
  const { closureId } = await ask('POST', 'account-closure', wish)
  expect(await ask('GET', 'auth/me')).toBe('unauthorized')
  // Sends the refresh token in the recovery header and no access token at all.
  const recover = (method: string, path: string, body?: object) =>
    service.ask(method, `/api/v1/${path}`, body, { 'x-account-closure-recovery': refreshToken ?? '' })
  expect(await recover('GET', 'account-closure')).toMatchObject({ closureId, state: 'cooling_off' })
  // While the closure runs, the token that opens it can't be traded for a new access token.
  expect(await service.ask('POST', '/api/v1/auth/refresh', { refreshToken })).toBe('invalid_refresh_token')
  expect(await recover('POST', 'account-closure/cancel', { recoveryChallenge: 'recovery:x' })).toBe(
    'recovery_challenge_failed',
  )
  const cancelled = await recover('POST', 'account-closure/cancel', {
    recoveryChallenge: `recovery:${String(closureId)}`,
  })
  expect(cancelled).toMatchObject({ state: 'cancelled' })
  // Closing emptied the session without deleting it, so the same refresh token works again after
  // the cancelling.
  expect(await service.ask('POST', '/api/v1/auth/refresh', { refreshToken })).toHaveProperty('accessToken')
})

it('lets whoever is leaving sign in on a phone to call that off, and nothing else', async () => {
  // Only Date is faked. Real timers go on running, so nothing that waits on them gets stuck.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { service, ask, readCode } = await openOwner()
  const { challengeId } = await ask('POST', 'account-closure/challenge')
  await ask('POST', 'account-closure', { challengeId, code: await readCode('account_closure'), reason: null })

  async function signIn(clientChannel: 'native' | 'web') {
    // Moves on by more than a minute before each sign-in, so that codes aren't asked for in quick
    // succession and the request id, taken from the clock, differs each time.
    vi.setSystemTime(Date.now() + 61_000)
    const wish = { phoneE164: '+8613800010001', purpose: 'login', clientRequestId: String(Date.now()) }
    const sent = (await service.ask('POST', '/api/v1/auth/challenges', wish)) as Answer
    const proof = { ...wish, challengeId: sent.challengeId, code: await readCode('login'), clientChannel }
    return (await service.ask('POST', '/api/v1/auth/login/code', proof)) as {
      session: Record<string, string>
      subject: Answer
    }
  }
  // Asks for the account with the new access token. The reply is the account or the code of the
  // refusal.
  const isTaken = ({ session }: Awaited<ReturnType<typeof signIn>>) =>
    service.ask('GET', '/api/v1/auth/me', undefined, { Authorization: `Bearer ${session.accessToken}` })

  // In the browser a leaver gets no session. On a phone they get one whose access token is refused
  // and whose refresh token opens the closure.
  expect(await signIn('web')).toBe('account_unavailable')
  const signedIn = await signIn('native')
  expect(await isTaken(signedIn)).toBe('unauthorized')
  const recovery = { 'x-account-closure-recovery': signedIn.session.refreshToken ?? '' }
  expect(await service.ask('GET', '/api/v1/account-closure', undefined, recovery)).toHaveProperty(
    'state',
    'cooling_off',
  )

  // The clock has already moved on by two sign-ins since the closure began, so seven more days
  // surely pass its end.
  vi.setSystemTime(Date.now() + 7 * 24 * 3_600_000)
  const newcomer = await signIn('web')
  // After the end, the same number opens a new account and doesn't bring back the old one.
  expect(newcomer.subject.userId).not.toBe(idOf('linwan'))
  expect(await isTaken(newcomer)).toMatchObject({ phoneMasked: '138****0001' })
})

it('keeps what people have decided about who sees and reaches them', async () => {
  const { service, ask } = await openOwner()
  const visitor = await openOwner('xiaoman', service)
  // The revision is taken out to go back as expectedRevision. What remains are the choices
  // themselves.
  const { revision, updatedAt: _updatedAt, ...choices } = await ask('GET', 'privacy/preferences')
  const hide = { ...choices, profileVisibility: 'private', dmPermission: 'off', expectedRevision: revision }
  expect(await visitor.ask('GET', `profiles/${idOf('linwan')}`)).not.toHaveProperty('birthday')
  expect(await ask('PUT', 'privacy/preferences', hide)).toMatchObject({ profileVisibility: 'private' })
  // The first save raised the revision by one, so the very same body is now out of date.
  expect(await ask('PUT', 'privacy/preferences', hide)).toBe('privacy_preferences_revision_conflict')
  expect(await visitor.ask('GET', `profiles/${idOf('linwan')}`)).toBe('profile_private')
  // A private person can still be found by name, but without bio and tags.
  const found = await visitor.ask('GET', `profiles/search?q=${encodeURIComponent('林晚')}`)
  expect(found).toMatchObject({ items: [{ displayName: '林晚', bio: '', tags: [] }] })
  expect(await ask('GET', `profiles/${idOf('linwan')}`)).toHaveProperty('birthday')
})

it('tells whoever has asked the support when there is an answer, and when all is done', async () => {
  const { ask } = await openOwner('xiaoman')
  const ticket = { category: 'other', description: '夜里太亮了', contact: '13800010001', idempotencyKey: 'night' }
  const filed = await ask('POST', 'support/tickets', ticket)
  // Leaves out support news from before the ticket, which the sample person may already have. Both
  // times are ISO strings, so comparing them as text compares them as times.
  const titles = async () => {
    const { items } = await ask('GET', 'notifications?limit=50')
    const news = items as { kind: string; createdAt: string; payload: { title: string } }[]
    return news
      .filter((one) => one.kind === 'support' && one.createdAt > String(filed.createdAt))
      .map(({ payload }) => payload.title)
  }
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 21_000 })
  onTestFinished(() => void vi.useRealTimers())
  // Asking twice shows that reading the list doesn't add the answer a second time.
  expect([await titles(), await titles()]).toEqual([['客服回复了你'], ['客服回复了你']])
  // 21 and 40 seconds make 61 since the ticket, by which time it is also settled.
  vi.setSystemTime(Date.now() + 40_000)
  expect(await titles()).toEqual(['客服回复了你', '反馈已处理'])
})

// Blocks three people one after the other and expects the latest first, so the first page of two
// holds tangli and chenmo.
it('lists whom somebody has blocked, page by page', async () => {
  const { ask } = await openOwner()
  for (const name of ['xiaoman', 'chenmo', 'tangli']) await ask('PUT', `privacy/blacklist/${idOf(name)}`)
  const page = await ask('GET', 'privacy/blacklist?page=1&pageSize=2')
  expect(page).toMatchObject({
    total: 3,
    hasMore: true,
    items: [{ userId: idOf('tangli') }, { userId: idOf('chenmo') }],
  })
  await ask('DELETE', `privacy/blacklist/${idOf('tangli')}`)
  // Two remain and fit on one page, so there is no more to fetch.
  expect(await ask('GET', 'privacy/blacklist?page=1&pageSize=2')).toMatchObject({ total: 2, hasMore: false })
})

it('knows the phones that somebody is signed in on', async () => {
  const { service, ask } = await openOwner()
  const other = await openOwner('linwan', service)
  const devices = (await ask('GET', 'auth/sessions')) as unknown as Answer[]
  // Sessions are listed in the order they were opened, so the last one that isn't current is the
  // sign-in made just above.
  const another = devices.filter(({ current }) => !current).at(-1)
  // Two sign-ins from this test and the two older sessions that openSampleSession adds at a
  // person's first one.
  expect(devices).toHaveLength(4)
  await ask('DELETE', `auth/sessions/${String(another?.sessionId)}`)
  expect(await other.ask('GET', 'auth/me')).toBe('unauthorized')
})
