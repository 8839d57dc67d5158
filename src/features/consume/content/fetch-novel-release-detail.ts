/*
 * Fetches one story's details and reports failure as a value whose `phase` tells a failed request
 * from an unusable answer. Request and decoding have separate `try` blocks for that reason.
 */
import { contentFailure, contentFailureOf, type ContentFailure } from './content-failure'
import { decodeNovelReleaseDetail, type NovelReleaseDetail } from './novel-release-detail'
import { requestRelease } from './request-release'

export type NovelDetailFailure = ContentFailure & {
  /** "decode": the server answered, but not with a story. */
  phase: 'request' | 'decode'
}
export type NovelDetailResult = { ok: true; data: NovelReleaseDetail } | NovelDetailFailure

export async function fetchNovelReleaseDetail(
  releaseId: string,
  shareToken?: string | null,
  { includeOwnerAvatar }: { includeOwnerAvatar?: boolean } = {},
): Promise<NovelDetailResult> {
  const id = releaseId.trim()
  // Nothing has been sent yet, but this counts as the request phase because no answer exists to
  // decode.
  if (!id) return { ...contentFailure('invalid', '缺少合法作品 ID'), phase: 'request' }
  let reply: unknown
  try {
    reply = await requestRelease(id, { t: shareToken?.trim(), include_owner_avatar: includeOwnerAvatar })
  } catch (error) {
    return { ...contentFailureOf(error, 'unknown', '作品不存在或不可访问'), phase: 'request' }
  }
  try {
    const data = decodeNovelReleaseDetail(reply)
    // Thrown inside the `try` on purpose: a well-formed story with another id ends as a decode
    // failure too.
    if (data.releaseId !== id) throw new Error('releaseId does not match request target')
    return { ok: true, data }
  } catch (error) {
    return { ...contentFailureOf(error, 'decode', '故事详情数据无效'), phase: 'decode' }
  }
}
