/*
 * Changes the cover of a promo video on the server, by uploading a picture or by restoring the
 * poster, and gives the outcome as a PromoCoverResult. Both ways end in the same step, which
 * decodes the cover that came back and tells the work lists that promos changed. A refused or
 * broken request becomes a result with a Chinese message, so callers check ok.
 */
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { uploadInSession } from '@/api/uploads/send-in-session'
import { hasSucceeded, readCoverAnswer } from '@/features/create/publishing/covers/cover-answer'
import { notifyWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { imageErrorMessage } from '@/features/images/image-purposes'
import { chineseTextOr } from '@/lib/chinese-text'
import { decodePromoCover, type PromoCover } from '../../creations/promo-video'

export type PromoCoverResult = { ok: true; data: PromoCover } | { ok: false; message: string }

/**
 * Encoding keeps an id that contains a slash inside one path segment; restoring appends ":restore"
 * to this same path.
 */
const coverPath = (assetId: string): string => `/api/v1/promo-videos/${encodeURIComponent(assetId)}/cover`
const failed = (message: string): PromoCoverResult => ({ ok: false, message })

function readCover(data: unknown, unreadable: string): PromoCoverResult {
  const cover = decodePromoCover(data)
  if (!cover.ok) return failed(unreadable)
  // Comes after the decoding, so an unreadable answer leaves the lists alone.
  notifyWorkListsChanged('promos')
  return cover
}

/** Replaces the cover with a picture from the phone. */
export async function uploadPromoCover(assetId: string, filePath: string): Promise<PromoCoverResult> {
  if (!getConsumerSession().getAccessToken()) return failed('请先登录')
  if (!assetId.trim() || !filePath.trim()) return failed('未选择有效封面图片')
  try {
    const { status, body } = await uploadInSession({ path: coverPath(assetId), filePath, name: 'file' })
    const answer = readCoverAnswer(status, body || '{}')
    if (!answer) return failed('封面上传结果无效')
    if (hasSucceeded(answer)) return readCover(answer.data, '封面上传结果无效')
    // A message in Chinese is kept; "storage down" with status 500 gives way to 封面上传失败（HTTP 500）.
    const fallback = chineseTextOr(answer.message, `封面上传失败（HTTP ${status}）`)
    return failed(imageErrorMessage('promo-cover', answer.code ?? '', fallback))
  } catch {
    return failed('封面上传失败，请检查网络')
  }
}

/** The poster that the video was made with becomes its cover again. */
export async function restorePromoCover(assetId: string): Promise<PromoCoverResult> {
  const message = '暂时切不回原封面，请重试'
  try {
    const { data } = await getConsumerApiClient().request(`${coverPath(assetId)}:restore`, { method: 'POST' })
    return readCover(data, message)
  } catch {
    return failed(message)
  }
}
