/*
 * Changes the cover of a drama or novel on the server, by uploading a picture or by confirming or
 * discarding a candidate. Without an access token or the ids they need, these calls end before any
 * request; a lost or unreadable answer comes back as a failure result. Confirming and discarding
 * share one path through decide, while an upload has its own reader. A success also drops the
 * realm's cached lists, which may still hold the old cover.
 */
import { getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope, type ConsumerServiceScope } from '@/api/service-runtime'
import { guardedRequest } from '@/api/uploads/guarded-transfer'
import { sendInSession, uploadInSession } from '@/api/uploads/send-in-session'
import { imageErrorMessage } from '@/features/images/image-purposes'
import { chineseTextOr } from '@/lib/chinese-text'
import { decodeOrNull } from '@/lib/decode'
import { removeCachedCover } from '@/platform/cover-file-cache'
import { invalidateWorksCache } from '../../works/invalidate-works-cache'
import { coverFailure, coverRequestFailure, hasSucceeded, readCoverAnswer, type CoverAnswer } from './cover-answer'
import {
  uploadedCoverSchema,
  workCoverSchema,
  type CoverOperationFailure,
  type CoverOperationResult,
  type CoverRealm,
  type UploadedCover,
} from './cover-records'

export interface WorkCoverOwner {
  realm: CoverRealm
  assetId: string
}

/**
 * The plural is both the path segment and the key by which cached lists are dropped, so a change
 * here reaches both.
 */
const realmSegment = (realm: CoverRealm): 'dramas' | 'novels' => (realm === 'drama' ? 'dramas' : 'novels')

/** Below the service's own address. */
export const workPath = ({ realm, assetId }: WorkCoverOwner): string =>
  `/api/v1/${realmSegment(realm)}/${encodeURIComponent(assetId)}`

/**
 * The path brings its own leading slash, so one at the end of the origin is cut off. Realm drama,
 * asset 'a b' and call 'cover:confirm' end in /api/v1/dramas/a%20b/cover:confirm.
 */
export const coverAddress = (service: ConsumerServiceScope, owner: WorkCoverOwner, call: string): string =>
  `${service.origin.replace(/\/$/, '')}${workPath(owner)}/${call}`

const NOT_SIGNED_IN = coverFailure('请先登录', 'unauthenticated')
const UNREADABLE = coverFailure('AI 封面生成结果无效', 'decode')

/** Replaces the cover with a picture from the phone. */
export async function uploadWorkCover(
  order: WorkCoverOwner & { filePath: string; previousCoverMediaId?: string | null },
): Promise<CoverOperationResult<UploadedCover>> {
  if (!getConsumerSession().getAccessToken()) return NOT_SIGNED_IN
  if (!order.assetId.trim() || !order.filePath.trim()) return coverFailure('未选择有效封面图片')
  try {
    const { status, body } = await uploadInSession({
      path: `${workPath(order)}/cover`,
      filePath: order.filePath,
      name: 'file',
    })
    const result = readUpload(order.realm, readCoverAnswer(status, body || '{}'))
    // Not awaited: the result goes back without waiting for the caches.
    if (result.ok) void forgetCover(order)
    return result
  } catch {
    return coverFailure('封面上传失败，请检查网络', 'network_error')
  }
}

function readUpload(realm: CoverRealm, answer: CoverAnswer | null): CoverOperationResult<UploadedCover> {
  // A null answer is no refusal: it falls through to the decode failure, like data that doesn't
  // fit the schema.
  if (answer && !hasSucceeded(answer)) return refusedUpload(realm, answer)
  const data = answer && decodeOrNull(uploadedCoverSchema, answer.data)
  return data ? { ok: true, data } : coverFailure('封面上传结果无效', 'decode')
}

function refusedUpload(realm: CoverRealm, { status, code, message }: CoverAnswer): CoverOperationFailure {
  // A 503 leaves here with `blocked` set, and the server's own message isn't used.
  if (status === 503) return { ...coverFailure('封面图存储当前不可用（服务端未就绪）'), blocked: true, status }
  const fallback = chineseTextOr(message, `封面上传失败（HTTP ${status}）`)
  const purpose = realm === 'drama' ? 'drama-cover' : 'novel-cover'
  return { ...coverFailure(imageErrorMessage(purpose, code ?? '', fallback), code), status }
}

async function forgetCover({
  realm,
  previousCoverMediaId,
}: {
  realm: CoverRealm
  previousCoverMediaId?: string | null
}) {
  await removeCachedCover(previousCoverMediaId ?? '')
  await invalidateWorksCache([realmSegment(realm)])
}

/** The candidate becomes the cover. */
export async function confirmWorkCover(
  order: WorkCoverOwner & { candidateMediaId: string },
): Promise<CoverOperationResult> {
  if (!getConsumerSession().getAccessToken()) return NOT_SIGNED_IN
  if (!order.assetId || !order.candidateMediaId) return coverFailure('缺少封面候选标识，无法确认封面')
  const answer = await decide(order, 'cover:confirm', '确认封面失败，请检查网络')
  return answer.ok ? readWorkCover(order.realm, answer.data) : answer
}

/** The cover stays as it is. */
export async function discardWorkCover(
  order: WorkCoverOwner & { candidateMediaId?: string | null },
): Promise<{ ok: true } | CoverOperationFailure> {
  if (!getConsumerSession().getAccessToken()) return NOT_SIGNED_IN
  if (!order.assetId) return coverFailure('缺少作品标识，无法放弃封面候选')
  const answer = await decide(order, 'cover:discard', '放弃封面候选失败，请检查网络')
  if (!answer.ok) return answer
  // The answer's data isn't decoded here, so readWorkCover, which drops the lists after a
  // confirmation, is never reached and it has to be done in place.
  void invalidateWorksCache([realmSegment(order.realm)])
  return { ok: true }
}

async function decide(
  order: WorkCoverOwner & { candidateMediaId?: string | null },
  call: string,
  lostMessage: string,
): Promise<CoverOperationResult<unknown>> {
  // An undefined candidate would vanish from the JSON, so null is sent in its place. The catch
  // covers a call that got no answer; an unreadable one arrives as null.
  const answer = await sendCoverCall({
    url: coverAddress(captureConsumerScope(), order, call),
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ candidateMediaId: order.candidateMediaId ?? null }),
  }).catch(() => coverFailure(lostMessage, 'network_error'))
  if (!answer) return UNREADABLE
  // A failure made by the catch has `ok`; a server's answer has none and is judged by
  // hasSucceeded.
  if ('ok' in answer) return answer
  return hasSucceeded(answer) ? { ok: true, data: answer.data } : coverRequestFailure(answer)
}

/** Null when the answer can't be read. Throws when there is none. */
export async function sendCoverCall(request: {
  url: string
  headers: Readonly<Record<string, string>>
  body?: string
  timeoutMs?: number
}): Promise<CoverAnswer | null> {
  // The call's own headers come last and win over the authorization's where the names are the
  // same.
  const { status, bytes } = await sendInSession((authorization) =>
    guardedRequest({ ...request, method: 'POST', headers: { ...authorization, ...request.headers } }),
  )
  return readCoverAnswer(status, new TextDecoder().decode(bytes))
}

/**
 * Reading has a side effect: a reply that fits the schema also drops the realm's cached lists.
 */
export function readWorkCover(realm: CoverRealm, reply: unknown): CoverOperationResult {
  const data = decodeOrNull(workCoverSchema, reply)
  if (!data) return UNREADABLE
  void invalidateWorksCache([realmSegment(realm)])
  return { ok: true, data }
}
