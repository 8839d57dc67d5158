/*
 * Turns a lane and a refresh token into the text that is stored and back, checking one strict
 * schema both ways, so that whatever is encoded can be decoded again.
 */
import * as v from 'valibot'
import { parseJson } from '@/lib/parse-json'
import { ReviewLaneError, type ServiceLane } from './service-lanes'

/** The only thing about a session that the phone keeps. */
export interface StoredSession {
  lane: ServiceLane
  refreshToken: string
}

/**
 * Allows no braces or quotes, so a JSON record never passes for a bare token; decoding relies on
 * that when it tries this pattern first.
 */
const tokenSchema = v.pipe(v.string(), v.regex(/^[\w-]{1,4096}$/))
const storedSchema = v.strictObject({
  version: v.literal(1),
  lane: v.picklist(['production', 'review']),
  refreshToken: tokenSchema,
})

export function encodeStoredSession({ lane, refreshToken }: StoredSession): string {
  const stored = { version: 1, lane, refreshToken }
  if (!v.is(storedSchema, stored)) throw new ReviewLaneError('invalid_session_envelope')
  return JSON.stringify(stored)
}

/** Also reads what earlier versions stored: the bare token. */
export function decodeStoredSession(text: string): StoredSession {
  if (v.is(tokenSchema, text)) return { lane: 'production', refreshToken: text }
  const stored = parseJson(text)
  if (!v.is(storedSchema, stored)) throw new ReviewLaneError('invalid_session_envelope')
  return { lane: stored.lane, refreshToken: stored.refreshToken }
}
