import { randomBytes, randomUUID } from 'node:crypto'
import type { Closure } from './own-account/account-settings'
import { Refusal } from './replies'
import type { Session, World } from './world'

export interface Tokens {
  accessToken: string
  refreshToken: string
  accessExpiresAt: string
  refreshExpiresAt: string
}

export const REFRESH_TOKEN_MS = 30 * 24 * 3_600_000

export function openSession(
  world: World,
  userId: string,
  device?: Session['device'],
  lastSeenAtMs = Date.now(),
): Tokens {
  const tokens = { refreshToken: newRefreshToken(), accessTokens: new Map<string, number>() }
  const session: Session = { id: randomUUID(), userId, ...tokens, device, lastSeenAtMs }
  world.sessions.set(session.id, session)
  world.signedInOnce.add(userId)
  return grantTokens(world, session)
}

/**
 * A replaced refresh token counts until its successor has been used, and is answered with that same successor: the answer may have
 * been lost, or the phone has died before it could store it.
 */
export function refreshSession(world: World, refreshToken: string): Tokens {
  const session = findRefreshable(world, refreshToken)
  if (!session) throw new Refusal(401, 'invalid_refresh_token', '登录已失效')
  // An account that is being closed gets no access any more.
  if (hasLeft(world, session.userId)) throw new Refusal(401, 'invalid_refresh_token', '账号正在注销')
  if (refreshToken === session.refreshToken) {
    session.previousRefreshToken = refreshToken
    session.refreshToken = newRefreshToken()
  }
  return grantTokens(world, session)
}

export function findSession(world: World, request: Request): Session | undefined {
  const token = request.headers.get('authorization')?.replace(/^Bearer /, '')
  if (!token) return undefined
  const found = [...world.sessions.values()].find((session) => (session.accessTokens.get(token) ?? 0) > Date.now())
  if (found) found.lastSeenAtMs = Date.now()
  return found
}

export const findRefreshable = (world: World, refreshToken: string | undefined): Session | undefined =>
  [...world.sessions.values()].find(
    (one) => refreshToken && [one.refreshToken, one.previousRefreshToken].includes(refreshToken),
  )

/** Gives how many sessions there were. */
export function endSessionsOf(world: World, userId: string): number {
  const sessions = [...world.sessions.values()].filter((session) => session.userId === userId)
  for (const { id } of sessions) world.sessions.delete(id)
  return sessions.length
}

/** How far somebody's leaving has come by now. */
export function settledClosure({ settings, accounts }: World, userId: string): Closure | undefined {
  const closure = settings.get(userId)?.closure
  if (closure?.state === 'cooling_off' && Date.parse(closure.coolingOffEndsAt) <= Date.now()) {
    closure.state = 'completed'
  }
  // A sign-in with the number makes a new account.
  const account = accounts.get(userId)
  if (closure?.state === 'completed' && account) account.phone = ''
  return closure
}

export function hasLeft(world: World, userId: string): boolean {
  const closure = settledClosure(world, userId)
  return closure !== undefined && closure.state !== 'cancelled'
}

const newRefreshToken = (): string => randomBytes(32).toString('base64url')

function grantTokens(world: World, session: Session): Tokens {
  const accessExpiresAt = Date.now() + world.accessTokenSeconds * 1000
  const claims = { sub: session.userId, sid: session.id, realm: 'consumer', exp: Math.floor(accessExpiresAt / 1000) }
  const accessToken = `${Buffer.from(JSON.stringify(claims)).toString('base64url')}.${newRefreshToken()}`
  // Whoever is leaving may only look after that, which takes the refresh token.
  if (!hasLeft(world, session.userId)) session.accessTokens.set(accessToken, accessExpiresAt)
  return {
    accessToken,
    refreshToken: session.refreshToken,
    accessExpiresAt: new Date(accessExpiresAt).toISOString(),
    refreshExpiresAt: new Date(Date.now() + REFRESH_TOKEN_MS).toISOString(),
  }
}
