/*
 * Runs sign-in and registration through the real service functions against a fake app that answers
 * per path and records what was sent. The tests follow an attempt from the typed input to the
 * request body, and from the reply to the session, the stored refresh token and the known
 * identity. They also cover refusals, a sign-out in mid-flight, invitations and the welcome
 * reward. Each test opens its own app, which is closed after it.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { referralReceipts } from '@/features/referral/referral-receipts'
import { accountConnections, type WelcomeRewardOffer } from './account-connections'
import { getConsumerLoginIdentity } from './login-identity'
import { loginWithCode, loginWithPassword, registerAccount } from './sign-in-service'
import { logoutConsumer } from './sign-out'
import { accessTokenOf, openAccountApp, signInAs, type AccountApp } from '../../../tests/support/account-app'

const CODE_SIGN_IN = '/api/v1/auth/login/code'
const PHONE = '138 0013-8000'

/**
 * `details` is spread last, so a test can add fields to the reply or replace whole parts of it.
 */
const replyFor = (userId: string, details: object = {}) => ({
  session: { accessToken: accessTokenOf(userId), refreshToken: `refresh-${userId}` },
  subject: { userId, defaultNickname: '林小满' },
  ...details,
})

/**
 * Shared so that `afterEach` can close it; a test has to assign it before anything else can fail.
 */
let app: AccountApp
afterEach(() => app.close())

describe('signing in with a code', () => {
  it('holds the session, stores the refresh token and knows who it is', async () => {
    app = openAccountApp({ [CODE_SIGN_IN]: () => ({ data: replyFor('ana') }) })
    const result = await loginWithCode({ phone: PHONE, code: ' 123456 ' })
    expect(result).toMatchObject({ ok: true })
    // The phone was typed with a space and a hyphen and the code with blanks around it; both are
    // sent cleaned. No challenge id was given, so one is built from the digits of the phone
    // number.
    expect(app.bodyOf(CODE_SIGN_IN)).toMatchObject({
      phoneE164: '+8613800138000',
      challengeId: 'live-13800138000',
      code: '123456',
      clientChannel: 'native',
    })
    expect(getConsumerLoginIdentity()).toMatchObject({ userId: 'ana', defaultNickname: '林小满' })
    expect(app.phone.token).toContain('refresh-ana')
  })

  it('forgets the nickname of the user before when the next reply names nobody', async () => {
    // The second reply has no subject, so "ben" can be learnt only from its session. `shift` hands
    // the replies out in order, one for each request.
    const replies = [replyFor('ana'), { ...replyFor('ben'), subject: undefined }]
    app = openAccountApp({ [CODE_SIGN_IN]: () => ({ data: replies.shift() }) })
    await loginWithCode({ phone: PHONE, code: '1' })
    await loginWithCode({ phone: PHONE, code: '2' })
    // `toEqual` is needed here: `toMatchObject` would let a nickname left over from "ana" pass.
    expect(getConsumerLoginIdentity()).toEqual({ userId: 'ben' })
  })

  it('is not signed in when the phone cannot keep the session', async () => {
    app = openAccountApp({ [CODE_SIGN_IN]: () => ({ data: replyFor('ana') }) })
    app.phone.canStore = false
    vi.spyOn(console, 'error').mockImplementation(() => undefined)
    const result = await loginWithCode({ phone: PHONE, code: '1' })
    // The server said yes, but no lease came of it, and `settle` reports that as a missing token.
    expect(result).toMatchObject({ kind: 'missing_token', message: '登录成功但未返回会话，请重试' })
    expect(getConsumerSession().getAccessToken()).toBeUndefined()
  })

  it('changes nothing when the user has signed out meanwhile', async () => {
    let answer = (): void => undefined
    // The executor runs at once, so `answer` is already the real resolve function when the test
    // calls it. Until then the reply is held back.
    const isAnswered = new Promise<void>((resolve) => (answer = resolve))
    app = openAccountApp({
      [CODE_SIGN_IN]: async () => {
        await isAnswered
        return { data: replyFor('ana') }
      },
    })
    const signIn = loginWithCode({ phone: PHONE, code: '1' })
    // Waits until the request is on its way. Otherwise the sign-out might come before it, and the
    // test would no longer show what a late reply does.
    await vi.waitFor(() => expect(app.sent).toHaveLength(1))
    await logoutConsumer()
    answer()
    expect(await signIn).toMatchObject({ ok: false })
    expect(getConsumerSession().getAccessToken()).toBeUndefined()
    expect(app.phone.token).toBeUndefined()
  })

  // Each row gives a name, the server's reply, and the kind and words expected. The last three
  // codes aren't in the failure table, so the status decides: 400 gives the unfinished text and
  // 503 the one for a service in trouble. `constructor` shows that an inherited name isn't taken
  // for an entry.
  it.each([
    [
      'a code that has expired',
      { status: 400, error: 'challenge_expired' },
      'code_failure',
      '验证码已过期，请重新获取',
    ],
    ['a wrong code', { status: 400, error: 'invalid_credentials' }, 'invalid_credentials', '验证码不正确'],
    ['an unknown refusal', { status: 400, error: 'new_rule' }, 'form_failure', '登录暂未完成，请稍后重试'],
    ['a code named like a method', { status: 400, error: 'constructor' }, 'form_failure', '登录暂未完成，请稍后重试'],
    ['a server in trouble', { status: 503, error: 'down' }, 'form_failure', '服务暂时不可用，请稍后重试'],
  ])('tells of %s', async (_name, reply, kind, message) => {
    app = openAccountApp({ [CODE_SIGN_IN]: () => reply })
    expect(await loginWithCode({ phone: PHONE, code: '1' })).toMatchObject({ ok: false, kind, message })
  })
})

describe('an invitation', () => {
  // Writes down each call, so that a test can check the order of the steps and not just that they
  // happened.
  const invite = (steps: string[]) => ({
    waitForHandoffs: async () => void steps.push('wait'),
    acceptInstallReferrer: async () => void steps.push('referrer'),
    finish: async () => void steps.push('finish'),
  })

  it('counts for the sign-in once every link has been handled', async () => {
    const steps: string[] = []
    app = openAccountApp({ [CODE_SIGN_IN]: () => ({ data: replyFor('ana') }) })
    accountConnections.referrals = invite(steps)
    const token = '11111111-0000-4000-8000-000000000000'
    referralReceipts.accept('production', { token, expiresAt: '2100-01-01T00:00:00Z' }, () => true)
    await loginWithCode({ phone: PHONE, code: '1' })
    referralReceipts.finish('production')
    expect(app.bodyOf(CODE_SIGN_IN)?.referralToken).toBe(token)
    // Handoffs are awaited both before and after the install referrer. `finish` comes last because
    // `settle` calls it only once there is a session.
    expect(steps).toEqual(['wait', 'referrer', 'wait', 'finish'])
  })

  it('does not count for somebody who is signed in already', async () => {
    app = openAccountApp({ [CODE_SIGN_IN]: () => ({ data: replyFor('ben') }) })
    accountConnections.referrals = invite([])
    signInAs('ana')
    await loginWithCode({ phone: PHONE, code: '1' })
    // The body is JSON, which leaves out keys whose value is undefined, so the key itself must be
    // absent.
    expect(app.bodyOf(CODE_SIGN_IN)).not.toHaveProperty('referralToken')
  })

  it('keeps the user from signing in while it cannot be confirmed', async () => {
    app = openAccountApp()
    // A plain Error carries no API code, so `mapAuthFailure` recognises it by its message. It is
    // thrown before the request, which is why nothing is sent below.
    const fail = () => Promise.reject(new Error('referral_handoff_timeout'))
    accountConnections.referrals = { ...invite([]), waitForHandoffs: fail }
    const message = '暂时无法确认邀请，请重试或重新打开好友的邀请链接'
    expect(await loginWithCode({ phone: PHONE, code: '1' })).toMatchObject({ kind: 'form_failure', message })
    expect(app.sent).toEqual([])
  })
})

it('offers the welcome reward to a new account, for as long as it is signed in', async () => {
  const offers: WelcomeRewardOffer[] = []
  app = openAccountApp({
    [CODE_SIGN_IN]: () => ({ data: replyFor('ana', { registrationWelcomePending: true }) }),
    '/api/v1/points/rewards/registration-welcome': () => ({ data: { state: 'pending' } }),
  })
  // The offer is kept and used only after the sign-in, as it holds functions that look at the
  // session at the time they are called.
  accountConnections.welcomeReward = { arm: (offer) => void offers.push(offer) }
  await loginWithCode({ phone: PHONE, code: '1' })
  expect(await offers[0]?.read()).toEqual({ state: 'pending' })
  expect(offers[0]?.isCurrent()).toBe(true)
  // Another account signs in, and the offer made to "ana" must no longer count as current.
  signInAs('ben')
  expect(offers[0]?.isCurrent()).toBe(false)
})

it('registers and signs in with a password', async () => {
  app = openAccountApp({
    '/api/v1/auth/register': () => ({ data: replyFor('ana') }),
    '/api/v1/auth/login/password': ({ body }) =>
      body.password === 'abc12345' ? { data: replyFor('ben') } : { status: 401, error: 'invalid_credentials' },
  })
  const password = 'abc12345'
  const registration = { phone: PHONE, code: '1', challengeId: 'c1', password, passwordAgain: password }
  expect(await registerAccount(registration)).toMatchObject({ ok: true })
  expect(app.bodyOf('/api/v1/auth/register')).toMatchObject({ challengeId: 'c1', password, passwordConfirm: password })
  // Three letters would be too weak for a new password, but signing in checks only that the
  // password isn't blank, so this one reaches the server and is refused there.
  const refused = await loginWithPassword({ phone: PHONE, password: 'abc' })
  expect(refused).toMatchObject({ kind: 'invalid_credentials', message: '手机号或密码不正确' })
  // The refused attempt must leave the account that was signed in before as it was.
  expect(getConsumerLoginIdentity()?.userId).toBe('ana')
  expect(await loginWithPassword({ phone: PHONE, password })).toMatchObject({ ok: true })
  expect(getConsumerLoginIdentity()?.userId).toBe('ben')
})

it('checks what was typed before it asks the service', async () => {
  app = openAccountApp()
  const typed = { phone: PHONE, code: '1', password: 'abc12345', passwordAgain: 'abc12345' }
  // Starts from input that passes every check and changes one field, so the kind that comes back
  // belongs to that field.
  const kindOf = async (changes: Partial<typeof typed>) => {
    const result = await registerAccount({ ...typed, ...changes })
    return result.ok ? 'ok' : result.kind
  }
  expect(await kindOf({ phone: ' ' })).toBe('empty_phone')
  // Eleven digits, but they begin with 2; the next number begins rightly and is one digit short.
  expect(await kindOf({ phone: '23800138000' })).toBe('invalid_phone')
  expect(await kindOf({ phone: '1380013800' })).toBe('invalid_phone')
  expect(await kindOf({ phone: '+1 347 555 0132' })).toBe('invalid_phone')
  expect(await kindOf({ code: '' })).toBe('empty_code')
  expect(await kindOf({ password: 'abcdefgh' })).toBe('weak_password')
  // Letters and digits are both there, but 22 characters are more than the 20 allowed.
  expect(await kindOf({ password: 'a1'.repeat(11) })).toBe('weak_password')
  expect(await kindOf({ passwordAgain: 'abc12346' })).toBe('password_mismatch')
  expect(await loginWithPassword({ phone: PHONE, password: '' })).toMatchObject({ kind: 'empty_password' })
  expect(app.sent).toEqual([])
})
