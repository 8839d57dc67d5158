/*
 * Builds and reads the texts that stand in the QR codes, each told apart by its prefix. A profile
 * text is the prefix and a bare code; `buildProfileQrPayload` and `parseProfileQr` share the check
 * `isProfileQrCode`, so what one makes the other accepts. A friend text carries base64url JSON,
 * which has to pass a schema. The parsers report bad text in their result, while the builder
 * throws.
 */
import * as v from 'valibot'
import { decodeOrNull, filled, instant } from '@/lib/decode'
import { decodeBase64UrlUtf8 } from '@/lib/encoding'
import { parseJson } from '@/lib/parse-json'

export const PROFILE_QR_PREFIX = 'lumo:profile-qr:v1:'
export const FRIEND_QR_PREFIX = 'lumo:friend-qr:v1:'

/** What the code on somebody's card says. */
export interface ProfileQrPayload {
  value: string
  intent: 'profile_qr_view'
  /** The person's own code, which the server gives. */
  revision: string
}

export const isProfileQrCode = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w-]{43}$/.test(value)

export function buildProfileQrPayload({ code }: { code: string }): ProfileQrPayload {
  if (!isProfileQrCode(code)) throw new Error('invalid_profile_qr')
  return { value: PROFILE_QR_PREFIX + code, intent: 'profile_qr_view', revision: code }
}

/**
 * Nothing is trimmed: a space after the code makes 44 characters and gives null, as does another
 * prefix.
 */
export function parseProfileQr(text: string): ProfileQrPayload | null {
  const code = text.startsWith(PROFILE_QR_PREFIX) ? text.slice(PROFILE_QR_PREFIX.length) : ''
  return isProfileQrCode(code) ? buildProfileQrPayload({ code }) : null
}

/**
 * The short keys are those inside the card; `parseFriendQr` gives them their longer names. Unknown
 * keys are ignored.
 */
const friendSchema = v.object({
  i: v.literal('friend_qr_scan'),
  r: filled,
  t: filled,
  e: instant,
})

export type FriendQr =
  | { ok: true; intent: 'friend_qr_scan'; revision: string; token: string; expiresAt: string }
  | { ok: false; reasonCode: 'invalid'; message: string }

/** Cards of an older kind. The app makes none any more. The server knows which have ended. */
export function parseFriendQr(text: string): FriendQr {
  const encoded = text.startsWith(FRIEND_QR_PREFIX) ? text.slice(FRIEND_QR_PREFIX.length) : ''
  const card = decodeOrNull(friendSchema, parseJson(decodeBase64UrlUtf8(encoded)))
  if (!card) return { ok: false, reasonCode: 'invalid', message: '二维码格式无效' }
  return { ok: true, intent: card.i, revision: card.r, token: card.t, expiresAt: card.e }
}
