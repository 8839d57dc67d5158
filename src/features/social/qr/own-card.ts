/*
 * Puts together the signed-in person's card in two steps: first the identity from the server, then
 * the code. No code is asked for unless the identity is complete and belongs to the current login.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { fetchConsumerIdentity } from '@/features/account/consumer-profile'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { ensureProfileQr } from './profile-qr-api'
import type { QrCardAnswer } from './use-qr-card'

/** The signed-in person's card, with the code that the server confirms just now. */
export async function readOwnCard(): Promise<QrCardAnswer> {
  const identity = getConsumerLoginIdentity()
  const found = await fetchConsumerIdentity(getConsumerApiClient(), identity ?? undefined)
  if (!found.ok) return { ok: false, message: found.message || '无法读取当前用户资料，未签发二维码' }
  const { userId, publicUserId, defaultNickname: displayName, defaultAvatarInitial, avatarUrl } = found.data
  // Without a login identity the right side is undefined, which no user id equals, so that case
  // ends here too.
  if (!publicUserId || userId !== identity?.userId) {
    return { ok: false, message: '当前用户资料缺少Tavlo号，未签发二维码' }
  }
  const profile = { displayName, publicUserId, avatarInitial: defaultAvatarInitial, avatarUrl, qrReady: false }
  const qr = await ensureProfileQr()
  // The profile goes along even when the code fails, so the card can still show the person beside
  // the message.
  return qr.ok ? { ok: true, code: qr.data.code, profile } : { ok: false, message: qr.message, profile }
}
