/*
 * Saves one profile's text and pictures on the server and hands failures of the request back as
 * results with a Chinese message. Both exported functions refuse without a session or a user id,
 * accept only a reply that names a user, notify the work lists and return the decoded profile.
 * Text goes through the API client, which throws on refusal, whereas an upload yields a status and
 * a raw body that are judged here.
 */
import * as v from 'valibot'
import { failureFacts, isRefusal } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { uploadInSession } from '@/api/uploads/send-in-session'
import { accountFailure, type AccountResult } from '@/features/account/account-result'
import { decodeConsumerProfile, type ConsumerProfile } from '@/features/account/consumer-profile'
import { hasConsumerSession } from '@/features/account/session-guard'
import { notifyWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { imageErrorMessage } from '@/features/images/image-purposes'
import { sameCanonical } from '@/lib/canonical'
import { chineseTextOr } from '@/lib/chinese-text'
import { nonEmpty } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'

interface ProfileDetails {
  gender: string
  birthday: string | null
  region: string
  regionCodes: string[]
  education: unknown[]
  tags: string[]
}

export interface ProfileChanges {
  displayName: string
  bio: string
  details: ProfileDetails
  /** The same with only what this version can read, where that may be less. */
  readableDetails?: ProfileDetails
}

const signedOut = () => accountFailure('missing_token', '请先登录')
const failed = (message: string) => accountFailure('network', message)
const isSaved = (value: unknown): boolean => v.is(v.object({ userId: nonEmpty }), value)

/** Three codes of six digits, or none. Some older profiles have others, which not every server takes back. */
const isUsualRegion = (codes: readonly string[]): boolean =>
  codes.length === 0 || (codes.length === 3 && codes.every((code) => /^\d{6}$/.test(code)))

export async function updateConsumerProfile(
  userId: string,
  changes: ProfileChanges,
): Promise<AccountResult<ConsumerProfile>> {
  if (!hasConsumerSession()) return signedOut()
  if (!userId.trim()) return failed('未获取到当前用户')
  const { displayName, bio, details: whole, readableDetails = whole } = changes
  const send = (details: ProfileDetails) =>
    getConsumerApiClient().request(`/api/v1/profiles/${encodeURIComponent(userId)}`, {
      method: 'PUT',
      body: JSON.stringify({ displayName, bio, details }),
    })
  /** Some servers tell what they don't take back, such as a school without a name. Its owner can't see it, or mend it. */
  function sendReadable(error: unknown): ReturnType<typeof send> {
    // Only a 400 or 422 earns a second attempt, and only if the readable details differ from the
    // whole ones. Without `readableDetails` both are the same object, so the error goes on to the
    // outer catch.
    const { status } = failureFacts(error)
    const isUnfit = status === 400 || status === 422
    if (!isUnfit || sameCanonical(whole, readableDetails)) throw error
    return send(readableDetails)
  }
  try {
    // The handler hangs on the first send alone, so a save makes at most two PUTs; a failure of
    // the second one ends in the catch below.
    const { data } = await send(whole).catch(sendReadable)
    if (!isSaved(data)) return failed('资料保存结果无效')
    notifyWorkListsChanged('profile')
    return { ok: true, data: decodeConsumerProfile(data, { defaultNickname: displayName }) }
  } catch (error) {
    // Two codes such as 110000 and 110100 are neither none nor three, so a refusal then asks for
    // the region instead of a retry.
    const isForRegion = isRefusal(error) && !isUsualRegion(readableDetails.regionCodes)
    const usual = isForRegion ? '请重新选择所在地区' : '资料保存失败，请稍后重试'
    return failed(chineseTextOr(failureFacts(error).message, usual))
  }
}

const parse = (text: string): Record<string, unknown> => {
  // An empty body counts as an empty object, so the status still decides what is reported.
  // Malformed JSON throws, which the caller turns into its own message.
  const value: unknown = JSON.parse(text || '{}')
  return isObjectRecord(value) ? value : {}
}

/** Stores the picture at once; nothing else of the profile has to be saved for it. */
export async function uploadConsumerProfileMedia(
  userId: string,
  kind: 'avatar' | 'cover',
  filePath: string,
): Promise<AccountResult<ConsumerProfile>> {
  if (!hasConsumerSession()) return signedOut()
  if (!userId.trim() || !filePath.trim()) return failed('未选择有效图片')
  const path = `/api/v1/profiles/${encodeURIComponent(userId)}/media/${kind}`
  let answer: Awaited<ReturnType<typeof uploadInSession>>
  try {
    answer = await uploadInSession({ path, filePath, name: 'file' })
  } catch {
    return failed('图片上传失败，请检查网络')
  }
  let reply: Record<string, unknown>
  try {
    reply = parse(answer.body)
  } catch {
    return failed('图片上传结果无效')
  }
  // A success status alone isn't enough: a 200 without a user id falls through to the error
  // branch.
  if (answer.status >= 200 && answer.status < 300 && isSaved(reply.data)) {
    notifyWorkListsChanged('profile')
    return { ok: true, data: decodeConsumerProfile(reply.data) }
  }
  const { code = '', message } = isObjectRecord(reply.error) ? reply.error : {}
  const fallback = chineseTextOr(message, '图片上传失败，请稍后重试')
  return failed(imageErrorMessage(`profile-${kind}`, String(code), fallback))
}
