/*
 * Runs both ways of setting a new password against an app whose replies are given by path, and
 * then checks the result, the session and what was sent. For a forgotten password, `proveCode`
 * packs the code into a token that `resetPassword` unpacks. A signed-in person asks for a code and
 * sends it with the new password. Each test must open its own `app`, since the shared one is
 * closed after each.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { enterAccountClosureRecovery, getConsumerSession, hasPendingAccountClosure } from '@/api/consumer-auth'
import { resetCurrentPassword, resetPassword, sendCurrentPasswordResetCode, verifyResetCode } from './password-reset'
import { findResetToken, holdResetToken } from './reset-token'
import { openAccountApp, signInAs, type AccountApp } from '../../../tests/support/account-app'

const PATH = '/api/v1/auth/password/reset'
const PASSWORD = 'abc12345'
const receipt = { reset: true, userId: 'ana', sessionsRevoked: 2 }

let app: AccountApp
afterEach(() => app.close())

/**
 * Sends nothing: the token only carries phone, challenge and code. The blanks around the code are
 * trimmed here, which is why the request below holds `123456`. A failure throws, so a test can't
 * go on without a token.
 */
async function proveCode(): Promise<string> {
  const result = await verifyResetCode('13800138000', ' 123456 ', 'c1')
  if (!result.ok) throw new Error(result.message)
  return result.data.resetToken
}

describe('a forgotten password', () => {
  it('is set with the code from the page before, and ends the session here', async () => {
    app = openAccountApp({ [PATH]: () => ({ data: receipt }) })
    signInAs('ana')
    // Set by hand, so that finding it undefined at the end shows a removal.
    app.phone.token = 'refresh-ana'
    const key = holdResetToken(await proveCode())
    expect(key).toMatch(/^[0-9a-f]{32}$/)
    expect(await resetPassword(findResetToken(key), PASSWORD, PASSWORD)).toEqual({ ok: true, data: receipt })
    expect(app.bodyOf(PATH)).toMatchObject({ phoneE164: '+8613800138000', challengeId: 'c1', code: '123456' })
    expect(getConsumerSession().getAccessToken()).toBeUndefined()
    expect(app.phone.token).toBeUndefined()
    // A success also drops the held token, so its key leads nowhere when the page is opened again.
    expect(findResetToken(key)).toBe('')
  })

  it.each([
    ['at the next try', 1],
    ['at once, since the web view has sent it again by itself', 0],
  ])('has taken effect although its answer was lost, which shows %s', async (_name, lostAnswers) => {
    let calls = 0
    // With 1 lost answer, the first call gives 1 <= 1 and a 504, the second 2 <= 1 is false and
    // the code counts as spent. With 0, the first call already finds it spent.
    const answer = () => (++calls <= lostAnswers ? { status: 504 } : { status: 400, error: 'challenge_consumed' })
    app = openAccountApp({ [PATH]: answer })
    signInAs('ana')
    const token = await proveCode()
    // This result doesn't matter. The same token is used again, because a lost answer leaves open
    // whether the password was set.
    if (lostAnswers) await resetPassword(token, PASSWORD, PASSWORD)
    expect(await resetPassword(token, PASSWORD, PASSWORD)).toMatchObject({
      kind: 'form_failure',
      message: '上次提交的新密码已经生效，请用它登录',
    })
    expect(getConsumerSession().getAccessToken()).toBeUndefined()
  })

  it('leaves nobody on the page of a closing account, whose token is gone now', async () => {
    app = openAccountApp({ [PATH]: () => ({ data: receipt }) })
    // Nobody signs in here: ending the session has to leave the recovery too, even though the
    // reset itself was anonymous.
    await enterAccountClosureRecovery()
    expect(await resetPassword(await proveCode(), PASSWORD, PASSWORD)).toMatchObject({ ok: true })
    expect(hasPendingAccountClosure()).toBe(false)
  })

  // `PASSWORD` passes the check on the device, so `weak_password` can only come from the reply.
  // The last row is a success without a user id: it fails the receipt schema, and the session is
  // ended only after a valid receipt.
  it.each([
    ['a refused code', { status: 400, error: 'invalid_code' }, 'missing_token', '验证已失效，请重新找回密码'],
    [
      'a refused password',
      { status: 400, error: 'invalid_password' },
      'weak_password',
      '密码需 8-20 位且包含字母和数字',
    ],
    ['too many tries', { status: 429, error: 'rate_limited' }, 'network', '网络异常，请稍后重试'],
    ['a server in trouble', { status: 500, error: 'down' }, 'network', '网络异常，请稍后重试'],
    ['a reply that proves nothing', { data: { reset: true } }, 'network', '密码已重设，但未获得可核验回执'],
  ])('tells of %s and leaves the session alone', async (_name, reply, kind, message) => {
    app = openAccountApp({ [PATH]: () => reply })
    signInAs('ana')
    expect(await resetPassword(await proveCode(), PASSWORD, PASSWORD)).toMatchObject({ kind, message })
    expect(getConsumerSession().getAccessToken()).toBeDefined()
  })

  // Nothing at all, broken percent-encoding, an encoded `{}` without any field of a proof, and
  // another prefix. Each must fail before a request goes out.
  it.each(['', 'local-reset:%E0%A4%A', 'local-reset:%7B%7D', 'elsewhere:%7B%7D'])(
    'is not set with the token "%s"',
    async (token) => {
      app = openAccountApp()
      expect(await resetPassword(token, PASSWORD, PASSWORD)).toMatchObject({ kind: 'missing_token' })
      expect(app.sent).toEqual([])
    },
  )
})

it('changes the password of whoever is signed in', async () => {
  const expiresAt = '2030-01-01T00:00:00Z'
  app = openAccountApp({
    [`${PATH}/current-challenge`]: () => ({ data: { challengeId: 'c2', retryAfterSeconds: 30, expiresAt } }),
    [`${PATH}/current`]: ({ body }) =>
      body.code === '111111' ? { data: receipt } : { status: 400, error: 'invalid_code' },
  })
  signInAs('ana')
  expect(await sendCurrentPasswordResetCode()).toMatchObject({ data: { challengeId: 'c2', cooldownSeconds: 30 } })
  // The first challenge was noted with its 30 seconds, so the cooldown check answers without
  // asking the service.
  expect(await sendCurrentPasswordResetCode()).toMatchObject({ kind: 'cooldown', retryAfterSeconds: 30 })
  expect(await resetCurrentPassword('c2', '2', PASSWORD, PASSWORD)).toMatchObject({ kind: 'invalid_credentials' })
  // Works only because the refused code before it left the session in place.
  expect(await resetCurrentPassword('c2', '111111', PASSWORD, PASSWORD)).toEqual({ ok: true, data: receipt })
  expect(getConsumerSession().getAccessToken()).toBeUndefined()
})
