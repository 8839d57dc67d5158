/*
 * Reads, resets and resolves profile codes and checks each reply before it leaves. Scanned people
 * and viewed cards go through schemas, own codes through a shared check of their form. Errors come
 * back as refusals whose kind separates a code that is no good, a person who may not be seen and
 * an unknown outcome worth another try.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isPublicUserId } from '@/features/consume/content/public-user-id'
import { firstCharacter } from '@/lib/avatar-fallback'
import { decodeOrNull, textOrEmpty } from '@/lib/decode'
import { httpUrlOrNull } from '@/lib/http-url'
import { isObjectRecord } from '@/lib/object-record'
import {
  relationshipFailure as refusal,
  socialErrorCode,
  type RelationshipResult,
} from '../relations/relationship-failure'
import { isProfileQrCode } from './qr-payload'

export type QrAnswer<T> = RelationshipResult<T>

/** Too long a text counts as none: it is never cut. */
const bounded = (limit: number) =>
  v.pipe(
    textOrEmpty,
    v.trim(),
    v.transform((text) => (text.length > limit ? '' : text)),
  )
/**
 * A missing address passes as well as any other value; what is no HTTP address ends as null and
 * does not spoil the card.
 */
const avatar = v.pipe(v.optional(v.unknown()), v.transform(httpUrlOrNull))

const GENDERS = ['female', 'male'] as const
/**
 * An overlong text becomes empty, and the field decides what that means. A name of 41 characters
 * fails nonEmpty and refuses the person, while a region of 81 is merely left blank. Gender is
 * lowered first, so "Female" is known, and other words become unspecified.
 */
const scannedSchema = v.pipe(
  v.object({
    userId: v.pipe(bounded(160), v.nonEmpty()),
    displayName: v.pipe(bounded(40), v.nonEmpty()),
    gender: v.pipe(bounded(20), v.toLowerCase()),
    region: bounded(80),
    avatarUrl: bounded(2048),
  }),
  v.transform(({ userId, displayName: name, gender, region, avatarUrl }) => ({
    userId,
    name,
    region,
    avatarInitial: firstCharacter(name),
    serverConfirmed: true as const,
    gender: GENDERS.find((known) => known === gender) ?? ('unspecified' as const),
    avatarUrl: httpUrlOrNull(avatarUrl),
  })),
)
/** The person whose code was scanned. */
export type QrProfile = Readonly<v.InferOutput<typeof scannedSchema>>

/**
 * userId stays beside the card and not in it, so the caller can compare it with the person asked
 * for.
 */
const cardSchema = v.pipe(
  v.object({
    userId: v.string(),
    publicUserId: v.pipe(
      v.string(),
      v.check((text) => isPublicUserId(text.trim())),
    ),
    displayName: v.string(),
    avatarUrl: avatar,
  }),
  v.transform(({ userId, publicUserId, displayName, avatarUrl }) => {
    // A blank name does not refuse the card: a general word takes its place, and the initial is
    // drawn from that word.
    const name = displayName.trim() || '用户'
    const card = { displayName: name, publicUserId, avatarInitial: firstCharacter(name), avatarUrl, qrReady: false }
    return { userId, card }
  }),
)
/** What a card with a code says of its person. */
export interface QrCardProfile {
  displayName: string
  publicUserId: string
  avatarInitial: string
  avatarUrl?: string | null
  /** The code is drawn. */
  qrReady: boolean
}

const isGone = (error: unknown): boolean => socialErrorCode(error) === 'profile_not_found'

/** One's own code. It stays the same until it is reset. */
export async function ensureProfileQr(): Promise<QrAnswer<{ code: string }>> {
  try {
    const { data } = await getConsumerApiClient().request('/api/v1/profile-qr/me', { method: 'PUT' })
    // A reply without a well-formed code counts as unknown, just like a failed request, and can be
    // tried again.
    return codeOf(data) ?? refusal('unknown', '二维码读取失败，请重试')
  } catch {
    return refusal('unknown', '二维码暂不可用，请重试')
  }
}

/** Ends a code that got into the wrong hands. It takes the present code to reset it. */
export async function resetProfileQr(expectedCode: string): Promise<QrAnswer<{ code: string }>> {
  // Refused before anything is sent, because the server is to compare this code with the present
  // one.
  if (!isProfileQrCode(expectedCode)) return refusal('invalid', '请先读取当前二维码')
  // One answer for two cases: a lost request and a reply without a proper code. In both the reset
  // may have happened, so the user is told to read the code again and not that it failed.
  const doubt = refusal('unknown', '重置结果待确认，请重新读取二维码')
  try {
    const request = { method: 'POST', body: JSON.stringify({ expectedCode }) } as const
    const { data } = await getConsumerApiClient().request('/api/v1/profile-qr/reset', request)
    return codeOf(data) ?? doubt
  } catch {
    return doubt
  }
}

/**
 * Gives null instead of a refusal, so each caller can add the message that suits it.
 */
function codeOf(data: unknown): QrAnswer<{ code: string }> | null {
  return isObjectRecord(data) && isProfileQrCode(data.code) ? { ok: true, data: { code: data.code } } : null
}

/** Who is behind a scanned code. */
export async function resolveProfileQr(code: string): Promise<QrAnswer<QrProfile>> {
  // The code goes into the path unescaped, so its form has to be checked first.
  if (!isProfileQrCode(code)) return refusal('invalid', '二维码格式无效')
  try {
    const { data } = await getConsumerApiClient().request(`/api/v1/profile-qr/${code}`)
    // A reply that is no object is decoded as null and ends in the same refusal as a faulty
    // profile.
    const profile = decodeOrNull(scannedSchema, isObjectRecord(data) ? data.profile : null)
    return profile ? { ok: true, data: profile } : refusal('invalid', '二维码对应的资料暂不可用')
  } catch (error) {
    // A profile that is not found makes the code invalid for good, so another one is asked for.
    // Other errors say nothing of the code and suggest a retry.
    return isGone(error)
      ? refusal('invalid', '二维码已失效或对方资料不可访问，请对方重新展示二维码')
      : refusal('unknown', '读取扫码资料失败，请重试')
  }
}

/** The card of somebody else, to be shown to a third person. */
export async function readViewedProfileQr(userId: string): Promise<QrAnswer<{ code: string; profile: QrCardProfile }>> {
  try {
    const path = `/api/v1/profiles/${encodeURIComponent(userId)}/qr-card`
    const { data } = await getConsumerApiClient().request(path, { method: 'POST' })
    const { code, profile } = isObjectRecord(data) ? data : {}
    const viewed = decodeOrNull(cardSchema, profile)
    // A card that could not be decoded gives undefined here, which differs from the id as well.
    // One comparison thus catches both a broken card and one of somebody else.
    if (viewed?.userId !== userId || !isProfileQrCode(code)) return refusal('unknown', '二维码资料无法核对，请重试')
    return { ok: true, data: { code, profile: viewed.card } }
  } catch (error) {
    // Not found is reported as a matter of privacy, so the message says the code cannot be viewed
    // now, not that the person is missing.
    return isGone(error) ? refusal('privacy', '对方的二维码暂不可查看') : refusal('unknown', '二维码读取失败，请重试')
  }
}
