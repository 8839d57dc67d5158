/*
 * Signs a user in by SMS code or password, or registers an account, and reports the outcome as a
 * result. Each entry point first checks what was typed, then passes its request to `settle`, which
 * turns errors into failures for the user. `requestSession` adds the device's details, posts the
 * credentials and commits the session from the reply. The two ways that use an SMS code go through
 * the referral flow, which supplies the handle and any referral token; the password way captures
 * its handle itself.
 */
import { consumerLaneClients, type SessionLease, type SignInHandle } from '@/api/consumer-auth'
import { readDeviceIdentity } from '@/platform/device-identity'
import { accountConnections } from './account-connections'
import { accountFailure, type AccountResult } from './account-result'
import { checkCode, checkNewPassword, checkPhone, phoneE164Of } from './credential-rules'
import { runReferralAwareSignIn } from './referral-sign-in'
import { captureSignInService } from './sign-in-attempt'
import { commitAuthSession } from './sign-in-commit'
import { mapAuthFailure, type SignInContext } from './sign-in-failures'
import { forgetProvedPhone } from './proved-phone'
import { forgetSentSmsCode } from './sms-challenge'
import { normalizePhone } from './sms-cooldowns'

export const CONSUMER_PROTOCOL_VERSION = 'm1.consumer.v1'

/** The AI data-use statement that the user accepted on the sign-in page; only iOS asks for it. */
export interface AiConsentAcceptance {
  version: string
  sha256: string
}

interface CodeSignIn {
  phone: string
  code: string
  challengeId?: string
  aiConsent?: AiConsentAcceptance
}

/** Signs in; a new phone number gets its account with it. The caller tells the account state. */
export async function loginWithCode(signIn: CodeSignIn): Promise<AccountResult<{ session: SessionLease }>> {
  // The first check to fail decides the message, and nothing is sent. A check that passes gives
  // undefined, so `??` moves on to the next.
  const failure = checkPhone(signIn.phone) ?? checkCode(signIn.code)
  if (failure) return failure
  const result = await settle('code', () =>
    runReferralAwareSignIn(signIn.phone, (handle, referralToken) =>
      requestSession(handle, '/api/v1/auth/login/code', true, {
        phoneE164: phoneE164Of(signIn.phone),
        challengeId: challengeIdOf(signIn),
        code: signIn.code.trim(),
        protocolVersion: CONSUMER_PROTOCOL_VERSION,
        referralToken,
        aiConsent: signIn.aiConsent,
      }),
    ),
  )
  // Only a success clears these; after a refusal the record of the sent code stays for another
  // try.
  if (result.ok) {
    forgetSentSmsCode(signIn.challengeId)
    forgetProvedPhone()
  }
  return result
}

export async function loginWithPassword(signIn: {
  phone: string
  password: string
  aiConsent?: AiConsentAcceptance
}): Promise<AccountResult> {
  const { phone, password, aiConsent } = signIn
  // Trimming serves only to find a blank password. The one that is sent keeps its spaces, as they
  // may be part of it.
  const hasPassword = Boolean(password.trim())
  const failure = checkPhone(phone) ?? (hasPassword ? undefined : accountFailure('empty_password', '请输入登录密码'))
  if (failure) return failure
  const result = await settle('password', () =>
    consumerLaneClients.withCookieSessionChange(async () => {
      const body = { phoneE164: phoneE164Of(phone), password, aiConsent }
      // The handle is captured inside the cookie session change, before the request goes out.
      // `false` says that this path can't have created an account.
      return requestSession(await captureSignInService(phone), '/api/v1/auth/login/password', false, body)
    }),
  )
  // The session stays inside; callers of this function learn only that it worked.
  return result.ok ? { ok: true, data: undefined } : result
}

export async function registerAccount(
  registration: CodeSignIn & { password: string; passwordAgain: string },
): Promise<AccountResult> {
  const { phone, code, password, passwordAgain, aiConsent } = registration
  const failure = checkPhone(phone) ?? checkCode(code) ?? checkNewPassword(password, passwordAgain, '请设置登录密码')
  if (failure) return failure
  const result = await settle('register', () =>
    runReferralAwareSignIn(phone, (handle, referralToken) =>
      requestSession(handle, '/api/v1/auth/register', true, {
        phoneE164: phoneE164Of(phone),
        challengeId: challengeIdOf(registration),
        code: code.trim(),
        password,
        passwordConfirm: passwordAgain,
        protocolVersion: CONSUMER_PROTOCOL_VERSION,
        referralToken,
        aiConsent,
      }),
    ),
  )
  if (!result.ok) return result
  forgetSentSmsCode(registration.challengeId)
  return { ok: true, data: undefined }
}

function challengeIdOf({ phone, challengeId }: CodeSignIn): string {
  // `||` also catches an id that is blank after trimming. The phone "138 0013-8000" then gives
  // `live-13800138000`.
  return challengeId?.trim() || `live-${normalizePhone(phone)}`
}

/**
 * `lease` is undefined when the reply led to no session being held. `origin` travels along so that
 * the referral is finished for the same service that answered.
 */
interface NewSession {
  lease: SessionLease | undefined
  origin: string
}

async function requestSession(
  handle: SignInHandle,
  path: string,
  mayHaveRegistered: boolean,
  credentials: Record<string, unknown>,
): Promise<NewSession> {
  // These fields are spread into the body after the credentials, so they win over credentials of
  // the same name.
  const { deviceId, deviceLabel, platform } = readDeviceIdentity()
  const clientChannel = __PHONE__ ? 'native' : 'web'
  const { data } = await handle.request(path, {
    method: 'POST',
    auth: 'anonymous',
    // A browser keeps the refresh cookie of the reply only when cookies are allowed.
    credentials: __PHONE__ ? 'omit' : 'include',
    body: JSON.stringify({ ...credentials, clientChannel, deviceId, deviceLabel, platform }),
  })
  // The credentials go along with the reply to the commit, and `mayHaveRegistered` tells it
  // whether this path could have made a new account.
  return { lease: await commitAuthSession(data, handle, credentials, { mayHaveRegistered }), origin: handle.origin }
}

async function settle(
  context: SignInContext,
  signIn: () => Promise<NewSession>,
): Promise<AccountResult<{ session: SessionLease }>> {
  try {
    const { lease, origin } = await signIn()
    // An accepted request without a lease still counts as a failure, so no caller goes on as if
    // signed in.
    if (!lease) {
      const what = context === 'register' ? '注册' : '登录'
      return accountFailure('missing_token', `${what}成功但未返回会话，请重试`)
    }
    // Reached only with a lease in hand, so an attempt that failed doesn't finish the referral.
    await accountConnections.referrals?.finish(origin)
    return { ok: true, data: { session: lease } }
  } catch (error) {
    return mapAuthFailure(error, context)
  }
}
