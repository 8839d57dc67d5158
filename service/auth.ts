/*
 * Signs people in by a code sent to their phone, renews and ends their sessions, and sets
 * passwords. A challenge is asked for first, and its id and code come back with the sign-in or the
 * reset. Web clients get their refresh token in a cookie, others in the body, and handOver is
 * where the two part. An unknown phone number becomes a new account at sign-in.
 */
import { recordAiConsent } from './ai-consent'
import { randomInt, randomUUID } from 'node:crypto'
import { isCreator } from './creators'
import { describeChallenge, sendCode, useCode } from './challenges'
import type { authReplySchema, passwordResetReceiptSchema } from '@/features/account/sign-in-decode'
import { Refusal, success, type Reply } from './replies'
import { signedIn, type Call, type Routes } from './router'
import {
  endSessionsOf,
  findRefreshable,
  hasLeft,
  findSession,
  openSession,
  refreshSession,
  REFRESH_TOKEN_MS,
  settledClosure,
  type Tokens,
} from './sessions'
import type { Person } from './people'
import type { World } from './world'

/**
 * Setting, reading and removing the cookie must all use this one name.
 */
const REFRESH_COOKIE = 'refresh_token'

export const authRoutes: Routes = {
  'POST /api/v1/auth/challenges': ({ world, body }) =>
    success(
      describeChallenge(sendCode(world, readPhone(body), readText(body, 'purpose'), readText(body, 'clientRequestId'))),
    ),

  'POST /api/v1/auth/login/code': ({ world, body }) => {
    const phone = readPhone(body)
    // Comes before the account is looked up, so without a valid code the reply doesn't tell
    // whether the number has one.
    checkCode(world, body, phone, 'login')
    const known = findByPhone(world, phone)
    // Whoever is leaving can call that off with a phone's refresh token. A browser has none to give.
    if (body.clientChannel === 'web' && known && hasLeft(world, known.userId)) {
      throw new Refusal(403, 'account_unavailable', '账号正在注销')
    }
    // Somebody whose closure is completed isn't found either, so their number starts a fresh
    // account here.
    const account = known ?? createAccount(world, phone)
    const subject = {
      userId: account.userId,
      isCreator: isCreator(world, account),
      defaultNickname: account.name,
      defaultAvatarUrl: account.avatarUrl ?? null,
    }
    // Stands before the session is opened: an acceptance that doesn't match throws, and nobody is
    // signed in.
    if (body.aiConsent) recordAiConsent(world, account.userId, body.aiConsent)
    const { session, headers } = handOver(body, openSession(world, account.userId, deviceOf(body)))
    return success<Reply<typeof authReplySchema>>(
      { session, subject, registrationWelcomePending: world.welcomeRewards.get(account.userId) === 0 },
      headers,
    )
  },

  'POST /api/v1/auth/refresh': ({ world, body, request }) => {
    const isWeb = body.clientChannel === 'web'
    // On the web a token in the body is ignored; elsewhere the cookie is.
    const refreshToken = isWeb ? readRefreshCookie(request) : body.refreshToken
    if (typeof refreshToken !== 'string' || !refreshToken) throw new Refusal(401, 'refresh_token_required')
    const { session, headers } = handOver(body, refreshSession(world, refreshToken))
    return success(session, headers)
  },

  // Works with an expired access token too: after signing out there must be no cookie that signs in again.
  'DELETE /api/v1/auth/session': ({ world, request }) => {
    const session = findSession(world, request) ?? findRefreshable(world, readRefreshCookie(request))
    if (session) world.sessions.delete(session.id)
    // A browser removes a cookie only if the path is the one it was set with, so this must stay
    // equal to the path in handOver. It's sent even when no session was found.
    return success({}, { 'Set-Cookie': `${REFRESH_COOKIE}=; Path=/api/v1/auth; Max-Age=0` })
  },

  'POST /api/v1/auth/password/reset': ({ world, body }) =>
    resetPassword(world, body, 'password_reset', findByPhone(world, readPhone(body))),

  'POST /api/v1/auth/password/reset/current-challenge': signedIn(({ world, account }) =>
    success(describeChallenge(sendCode(world, account.phone, 'password_change', randomUUID()))),
  ),

  'POST /api/v1/auth/password/reset/current': signedIn(({ world, body, account }) =>
    resetPassword(world, body, 'password_change', account),
  ),
}

/**
 * Anything but a string becomes null, so odd input doesn't stop a sign-in.
 */
const deviceOf = ({ deviceLabel, platform }: Call['body']) => ({
  label: typeof deviceLabel === 'string' ? deviceLabel : null,
  platform: typeof platform === 'string' ? platform : null,
})

/** On the web the refresh token travels in a cookie that no script can read. */
function handOver(
  body: Call['body'],
  tokens: Tokens,
): { session: Omit<Tokens, 'refreshToken'>; headers: Record<string, string> } {
  if (body.clientChannel !== 'web') return { session: tokens, headers: {} }
  // Taken out of the session, or the reply would show scripts the token that the cookie keeps from
  // them.
  const { refreshToken, ...session } = tokens
  // Without an age it would go when the browser is closed.
  const lifetime = `Max-Age=${REFRESH_TOKEN_MS / 1000}`
  // The path limits the cookie to the auth calls. Max-Age counts seconds, while the constant is in
  // milliseconds.
  const cookie = `${REFRESH_COOKIE}=${refreshToken}; Path=/api/v1/auth; ${lifetime}; HttpOnly; SameSite=Lax`
  return { session, headers: { 'Set-Cookie': cookie } }
}

/**
 * The name must stand at the start or after a separator, so a cookie whose name merely ends in the
 * same words isn't taken. An empty value gives undefined.
 */
const readRefreshCookie = (request: Request): string | undefined =>
  new RegExp(`(?:^|; )${REFRESH_COOKIE}=([^;]+)`).exec(request.headers.get('cookie') ?? '')?.[1]

/**
 * Blank text is refused like missing text, but what is returned isn't trimmed.
 */
export function readText(body: Call['body'], name: string): string {
  const value = body[name]
  if (typeof value !== 'string' || !value.trim()) throw new Refusal(400, 'invalid_request', `${name} is missing`)
  return value
}

export function readPhone(body: Call['body']): string {
  // The country code is cut off, as accounts keep the number without it: +8612345678901 gives
  // 12345678901.
  const phone = /^\+86(1\d{10})$/.exec(readText(body, 'phoneE164'))?.[1]
  if (!phone) throw new Refusal(400, 'invalid_phone')
  return phone
}

/**
 * The result of useCode isn't looked at, so only an error thrown there stops the caller. The
 * purpose has to be the one that the challenge was sent for.
 */
function checkCode(world: World, body: Call['body'], phone: string, purpose: string): void {
  const deviceId = typeof body.deviceId === 'string' ? body.deviceId : undefined
  useCode(world, { id: readText(body, 'challengeId'), code: readText(body, 'code'), phone, purpose, deviceId })
}

/** The number of somebody who has left for good is free again. */
export const findByPhone = (world: World, phone: string): Person | undefined =>
  [...world.accounts.values()].find(
    (account) => account.phone === phone && settledClosure(world, account.userId)?.state !== 'completed',
  )

function createAccount(world: World, phone: string): Person {
  // The upper bound of randomInt is excluded, so the public id has exactly nine digits. The name
  // shows the last four digits of the phone.
  const account: Person = {
    userId: randomUUID(),
    publicUserId: String(randomInt(100_000_000, 1_000_000_000)),
    name: `用户${phone.slice(-4)}`,
    phone,
    isCreator: false,
    hasPassword: false,
    bio: '',
    gender: 'unspecified',
    birthday: '',
    region: '',
    regionCodes: [],
    education: [],
    tags: [],
    stats: { followingCount: 0, followerCount: 0, likeCount: 0, releaseCount: 0 },
  }
  world.accounts.set(account.userId, account)
  // The 0 is what sign-in reads as a welcome still pending. Somebody without an entry isn't
  // pending.
  world.welcomeRewards.set(account.userId, 0)
  return account
}

/** No call signs in by password, so there is no need to keep it: only that there is one. */
function resetPassword(world: World, body: Call['body'], purpose: string, account: Person | undefined): Response {
  if (!account) throw new Refusal(400, 'phone_not_registered')
  const password = readText(body, 'password')
  // Eight to twenty characters with at least one letter and one digit, in upper or lower case:
  // abcdefg1 passes, 12345678 doesn't.
  if (!/^(?=.*[a-z])(?=.*\d).{8,20}$/i.test(password)) throw new Refusal(400, 'invalid_password')
  if (password !== body.passwordConfirm) throw new Refusal(400, 'password_mismatch')
  // Comes after the checks on the password, so one that is refused doesn't get as far as using the
  // code.
  checkCode(world, body, account.phone, purpose)
  account.hasPassword = true
  // Works on the whole account and spares no session by name, not even for somebody who was signed
  // in when asking.
  const sessionsRevoked = endSessionsOf(world, account.userId)
  return success<Reply<typeof passwordResetReceiptSchema>>({ reset: true, userId: account.userId, sessionsRevoked })
}
