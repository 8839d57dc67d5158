import * as v from 'valibot'
import { serverNowMs } from '@/platform/clock'
import { createUuid } from '@/platform/random'
import { LEAST_TOKEN_MS } from '../session-holder'
import { readAccessTokenClaims } from './access-token-claims'

const markerSchema = v.object({
  /** One sign-in; its refreshes keep it. */
  epoch: v.string(),
  /** New with every write. */
  revision: v.string(),
  ownerId: v.string(),
  sessionId: v.string(),
  state: v.picklist(['active', 'cleared']),
})

/** Tells every tab which sign-in is live. It holds no secret. */
export type CookieSessionMarker = v.InferOutput<typeof markerSchema>

/** Throws when somebody else has written there. */
export function parseMarker(text: string | null): CookieSessionMarker | undefined {
  return text === null ? undefined : v.parse(markerSchema, JSON.parse(text))
}

export function activeMarker(token: string, epoch: string = createUuid()): CookieSessionMarker | undefined {
  const claims = readAccessTokenClaims(token)
  return claims && { epoch, revision: createUuid(), ownerId: claims.sub, sessionId: claims.sid, state: 'active' }
}

export function clearedMarker(ownerId: string): CookieSessionMarker {
  return { epoch: createUuid(), revision: createUuid(), ownerId, sessionId: '', state: 'cleared' }
}

export function isTokenOf(marker: CookieSessionMarker, token: string | undefined): boolean {
  const claims = readAccessTokenClaims(token)
  if (!claims || marker.state !== 'active') return false
  return claims.sub === marker.ownerId && claims.sid === marker.sessionId
}

/** Asked only by a tab that holds a token: one that has just been opened doesn't know the server's time yet, and uses what it is given. */
export const isTokenOver = (token: string | undefined): boolean =>
  (readAccessTokenClaims(token)?.exp ?? 0) * 1000 - serverNowMs() <= LEAST_TOKEN_MS
