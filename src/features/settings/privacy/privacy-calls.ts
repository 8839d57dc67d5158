/*
 * Calls the server for privacy preferences, the blacklist, and portrait and interview
 * authorizations. Most calls go through `request`, which decodes the reply and turns whatever is
 * thrown into a failed result, so callers look at `ok` instead of catching. Letting somebody off
 * the blacklist goes its own way: it checks the echo, asks the list itself when the removal seems
 * to have failed, and then invalidates the feeds.
 */
import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { invalidateFeedAfterBlacklistChange } from '@/features/consume/home/feed/feed-invalidation'
import { chineseTextOr } from '@/lib/chinese-text'
import { decode, filledTrimmed, instant, positiveInteger, wholeNumber } from '@/lib/decode'
import type { Failure } from '@/lib/result'
import { privacyPreferencesSchema, type PrivacyPatch, type PrivacyPreferences } from './privacy-preferences'

type PrivacyResult<Data> = { ok: true; data: Data } | (Failure<'failed'> & { isConflict?: boolean })

/**
 * Trimmed first, then 1 to 128 characters: a letter or digit, and up to 127 more that may also be
 * `_`, `.`, `:` or `-`.
 */
const id = v.pipe(v.string(), v.trim(), v.regex(/^[a-z\d][\w.:-]{0,127}$/i))

/**
 * A page can't hold more people than the total tells: 3 items with a total of 2 make the whole
 * reply unreadable.
 */
const blacklistSchema = v.pipe(
  v.object({
    items: v.array(
      v.object({ userId: id, displayName: filledTrimmed, avatarUrl: v.nullable(filledTrimmed), blockedAt: instant }),
    ),
    page: positiveInteger,
    pageSize: positiveInteger,
    total: wholeNumber,
    hasMore: v.boolean(),
  }),
  v.check(({ items, total }) => items.length <= total),
)
export type PrivacyBlacklistPage = Readonly<v.InferOutput<typeof blacklistSchema>>
export type PrivacyBlacklistEntry = PrivacyBlacklistPage['items'][number]

/**
 * An unfamiliar mode or confirmation falls back to the value that claims least, and the entry
 * stays. An unfamiliar `state` has no fallback: it makes the whole list unreadable, because the
 * items are decoded together.
 */
const portraitSchema = v.object({
  authorizationId: id,
  workId: id,
  version: wholeNumber,
  workTitle: v.pipe(
    v.string(),
    v.transform((title) => title.trim() || '未命名作品'),
  ),
  /** Codes with commas between them. */
  scope: v.pipe(v.string(), v.trim()),
  starringMode: v.fallback(v.picklist(['self', 'ai', 'unknown']), 'unknown'),
  hasExplicitConfirmation: v.fallback(v.boolean(), false),
  state: v.pipe(v.string(), v.trim(), v.picklist(['draft', 'active', 'revoked', 'expired'])),
  confirmedAt: v.nullable(instant),
  expiresAt: v.nullable(instant),
})
/** Somebody's face in a work. */
export type PortraitAuthorization = Readonly<v.InferOutput<typeof portraitSchema>>

const interviewSchema = v.object({
  interviewId: id,
  invitationId: id,
  answerId: id,
  interviewTitle: filledTrimmed,
  confirmedAt: instant,
  answerSummary: v.string(),
})
/** What somebody has told, and lets others use. */
export type InterviewAuthorization = Readonly<v.InferOutput<typeof interviewSchema>>

const UNREADABLE = '隐私设置读取失败，请稍后重试'

async function request<Schema extends v.GenericSchema>(
  schema: Schema,
  path: string,
  options?: { method: string; body: string },
): Promise<PrivacyResult<v.InferOutput<Schema>>> {
  try {
    const { data } = await getConsumerApiClient().request(`/api/v1/privacy/${path}`, options)
    return { ok: true, data: decode(schema, data) }
  } catch (error) {
    const { message, status, serverCode } = failureFacts(error)
    // Either sign is enough. `saveChoice` needs to know a conflict from other failures, as it then
    // reads the preferences just once.
    const isConflict = status === 409 || serverCode === 'privacy_preferences_revision_conflict'
    return { ok: false, kind: 'failed', message: chineseTextOr(message, UNREADABLE), status, isConflict }
  }
}

export const fetchPrivacyPreferences = () => request(privacyPreferencesSchema, 'preferences')

/** Based on what its owner has seen: what another phone has changed meanwhile isn't overwritten. */
export function savePrivacyPreferences(known: PrivacyPreferences, patch: PrivacyPatch) {
  // All known choices go back, with the patch laid over them, and the revision returns as
  // `expectedRevision`. With revision 4 and a patch of `dmPermission: 'off'`, the other choices
  // are sent as they were known, and the server can refuse if it is no longer at 4.
  const { revision: expectedRevision, updatedAt: _updatedAt, ...choices } = known
  const body = JSON.stringify({ ...choices, ...patch, expectedRevision })
  return request(privacyPreferencesSchema, 'preferences', { method: 'PUT', body })
}

const BLACKLIST_PAGE_SIZE = 50
/**
 * Broken or low page numbers are mended: 2.7 asks for page 2, and 0 or -3 for page 1.
 */
export const listPrivacyBlacklist = (page = 1) =>
  request(blacklistSchema, `blacklist?page=${Math.max(1, Math.floor(page))}&pageSize=${BLACKLIST_PAGE_SIZE}`)

/** Null when that can't be told now. */
export async function isOnPrivacyBlacklist(userId: string): Promise<boolean | null> {
  // Goes through the pages until the person is found or the list ends. A page that fails gives
  // null, not false, since the person might be on it.
  for (let page = 1; ; page += 1) {
    const outcome = await listPrivacyBlacklist(page)
    if (!outcome.ok) return null
    const { items, hasMore } = outcome.data
    if (items.some((one) => one.userId === userId)) return true
    // An empty page ends the search even if `hasMore` is true. Otherwise such replies would keep
    // the loop running.
    if (!hasMore || items.length === 0) return false
  }
}

export const listPortraitAuthorizations = async (): Promise<PrivacyResult<readonly PortraitAuthorization[]>> => {
  const outcome = await request(v.object({ items: v.array(portraitSchema) }), 'authorizations/portraits')
  return outcome.ok ? { ok: true, data: outcome.data.items } : outcome
}
export const listInterviewAuthorizations = async (): Promise<PrivacyResult<readonly InterviewAuthorization[]>> => {
  const outcome = await request(v.object({ items: v.array(interviewSchema) }), 'authorizations/interviews')
  return outcome.ok ? { ok: true, data: outcome.data.items } : outcome
}

/** Gives why it didn't work, or nothing. The feeds load again: each may have works of that person. */
export async function removeFromPrivacyBlacklist(userId: string): Promise<string | null> {
  // The check trims as well, so an id with spaces around it passes. That is why it is trimmed
  // again before each use below.
  if (!v.is(id, userId)) return '黑名单用户标识无效'
  // If this gives a problem, the blacklist decides. Only a clear `false` from there counts as
  // removed; `true`, or null when the list can't be read, keeps the problem.
  const problem = await requestRemoval(userId.trim())
  // The answer may have been lost on its way.
  if (problem && (await isOnPrivacyBlacklist(userId.trim())) !== false) return problem
  // Awaited, so that the feeds are invalidated before the caller hears that it worked.
  await invalidateFeedAfterBlacklistChange()
  return null
}

async function requestRemoval(userId: string): Promise<string | null> {
  try {
    const path = `/api/v1/privacy/blacklist/${encodeURIComponent(userId)}`
    const { data } = await getConsumerApiClient().request(path, { method: 'DELETE' })
    // The echo has to name this very person and say `blocked: false`. Anything else is a problem,
    // even when the request itself went through.
    const isRemoved = v.is(v.object({ userId: v.literal(userId), blocked: v.literal(false) }), data)
    return isRemoved ? null : '解除黑名单结果异常，请稍后重试'
  } catch {
    return '解除黑名单失败，请稍后重试'
  }
}
