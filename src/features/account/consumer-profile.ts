/*
 * Puts together the one profile record that describes a user, from the account reply, the profile
 * reply and what the caller knows already. `fetchConsumerIdentity` requests both replies,
 * `composeConsumerProfile` refuses an account without a user, and `decodeConsumerProfile` fills
 * the gaps with defaults. What is known from elsewhere goes before what the profile says, except
 * for the nickname, where the profile's own name comes first. Failures on the way come back as a
 * `Result`, not as an exception.
 */
import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import type { ApiRequestOptions, ApiResponse } from '@/api/request-types'
import { firstCharacter } from '@/lib/avatar-fallback'
import { isObjectRecord } from '@/lib/object-record'
import type { Result } from '@/lib/result'
import type { ConsumerLoginIdentity } from './login-identity'
import { accountReplySchema, profileReplySchema, type AccountReply, type ProfileEducation } from './profile-decode'

/** The number that friends are found by: nine digits, the first not 0. */
export const PUBLIC_USER_ID_PATTERN = /^[1-9]\d{8}$/

export interface ConsumerProfile {
  userId: string
  /**
   * Either matches `PUBLIC_USER_ID_PATTERN` or is empty.
   */
  publicUserId: string
  isCreator: boolean
  defaultNickname: string
  defaultAvatarInitial: string
  avatarUrl?: string
  coverUrl?: string
  coverMediaId?: string
  maskedPhone: string
  phoneE164: string
  /**
   * Comes from the account alone. Undefined means that nobody has told, which is not the same as
   * false.
   */
  passwordConfigured?: boolean
  bio: string
  /** Empty where nothing is said. */
  gender: string
  birthday: string
  region: string
  regionCodes: string[]
  education: ProfileEducation[]
  tags: string[]
  /** The same as the server told it, also what this version can't read. It takes these back only as a whole. */
  receivedDetails?: Readonly<Record<string, unknown>>
  stats: {
    followingCount: number
    followerCount: number
    likeCount: number
    releaseCount: number
    /** Some services don't tell it. */
    favoriteCount?: number
  }
}

/** What is known of the user from elsewhere. */
export type ProfileOverrides = Partial<
  Pick<
    ConsumerProfile,
    'userId' | 'publicUserId' | 'isCreator' | 'defaultNickname' | 'maskedPhone' | 'phoneE164' | 'passwordConfigured'
  >
>

/**
 * Every profile without stats shares this one object, so it must not be changed in place.
 */
const NO_STATS = { followingCount: 0, followerCount: 0, likeCount: 0, releaseCount: 0 }

/**
 * These fields are also copied unread into `receivedDetails`. One that the reply lacks is there as
 * undefined.
 */
const DETAILS = ['gender', 'birthday', 'region', 'regionCodes', 'education', 'tags'] as const

/** Never fails: what the service doesn't know has a default. */
export function decodeConsumerProfile(reply: unknown, known: ProfileOverrides = {}): ConsumerProfile {
  // Anything but a record, null for instance, counts as an empty one. `v.parse` throws when a
  // schema refuses, so `profileReplySchema` has to have a fallback for whatever a record may hold.
  const received = isObjectRecord(reply) ? reply : {}
  const profile = v.parse(profileReplySchema, received)
  // With `??` an empty known id still wins over the profile's. The nickname below uses `||`, so an
  // empty name falls through to the next: '' and then '小满' give '小满'.
  const publicUserId = (known.publicUserId ?? profile.publicUserId ?? '').trim()
  const defaultNickname = profile.displayName || known.defaultNickname || '创作者'
  return {
    userId: known.userId ?? profile.userId ?? '',
    publicUserId: PUBLIC_USER_ID_PATTERN.test(publicUserId) ? publicUserId : '',
    isCreator: known.isCreator ?? profile.isCreator ?? false,
    defaultNickname,
    defaultAvatarInitial: firstCharacter(defaultNickname),
    avatarUrl: profile.avatarUrl,
    coverUrl: profile.coverUrl,
    coverMediaId: profile.coverMediaId,
    maskedPhone: known.maskedPhone ?? '',
    phoneE164: known.phoneE164 ?? '',
    passwordConfigured: known.passwordConfigured,
    bio: profile.bio ?? '',
    gender: profile.gender ?? '',
    birthday: profile.birthday ?? '',
    region: profile.region ?? '',
    regionCodes: profile.regionCodes,
    education: profile.education,
    tags: profile.tags,
    receivedDetails: Object.fromEntries(DETAILS.map((name) => [name, received[name]])),
    stats: profile.stats ?? NO_STATS,
  }
}

export interface ProfileClient {
  request(path: string, options?: ApiRequestOptions): Promise<Pick<ApiResponse, 'data'>>
}

/** The profile as the server keeps it; an empty record for a user who has none. */
export async function fetchProfileRecord(client: ProfileClient, userId: string): Promise<unknown> {
  // Only a 404 means that there is no profile yet. Other failures are passed on, or a server in
  // trouble would look like a user with an empty profile.
  try {
    return (await client.request(`/api/v1/profiles/${encodeURIComponent(userId)}`)).data ?? {}
  } catch (error) {
    if (failureFacts(error).status === 404) return {}
    throw error
  }
}

/** Joins what the account says with the profile. */
export function composeConsumerProfile(
  account: AccountReply,
  profile: unknown,
): Result<ConsumerProfile, 'missing_token'> {
  if (!account.userId) return { ok: false, kind: 'missing_token', message: '未获取到当前用户' }
  // An account that doesn't say whether its user is a creator counts as a no. As a known value it
  // also goes before the profile's `isCreator`.
  const { userId, publicUserId, defaultNickname, passwordConfigured, isCreator = false, phoneMasked } = account
  const known = { userId, publicUserId, defaultNickname, passwordConfigured, isCreator, maskedPhone: phoneMasked }
  return { ok: true, data: decodeConsumerProfile(profile, known) }
}

/** Asks for both at once when the user is known already. */
export async function fetchConsumerIdentity(
  client: ProfileClient,
  known?: ConsumerLoginIdentity,
): Promise<Result<ConsumerProfile, 'missing_token' | 'network'>> {
  // A blank id becomes an empty string and is treated like none.
  const knownId = known?.userId.trim()
  try {
    // Both requests are under way before either is awaited. If one fails, `Promise.all` rejects
    // and the whole becomes `network`.
    const accountReply = fetchAccount(client)
    const profileReply = knownId ? fetchProfileRecord(client, knownId) : undefined
    const [account, earlyProfile] = await Promise.all([accountReply, profileReply])
    const userId = account.userId ?? knownId
    // `fetchProfileRecord` gives a record even when there is no profile, so undefined here means
    // that it hasn't been asked yet. If the account names nobody either, nothing is requested.
    const profile = earlyProfile ?? (userId ? await fetchProfileRecord(client, userId) : undefined)
    // These defaults step in for undefined alone: an account that says false for `isCreator` keeps
    // its false.
    const { defaultNickname = known?.defaultNickname, isCreator = known?.isCreator } = account
    return composeConsumerProfile({ ...account, userId, defaultNickname, isCreator }, profile)
  } catch {
    return { ok: false, kind: 'network', message: '网络异常，请稍后重试' }
  }
}

async function fetchAccount(client: ProfileClient): Promise<AccountReply> {
  const { data } = await client.request('/api/v1/auth/me')
  // A reply that the schema refuses throws here, and `fetchConsumerIdentity` reports it as
  // `network` too.
  return v.parse(accountReplySchema, data ?? {})
}
