/*
 * Uploads the screenshot for a ticket and returns the outcome as a value that a form can show. It
 * checks for an access token first, then asks the server whether uploads are live, and sends the
 * file after both. Failures of these two checks are marked as blocked; a failed upload is sorted
 * by its error.
 */
import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { uploadLocalMedia } from '@/api/uploads/upload-local-media'
import { imageErrorMessage } from '@/features/images/image-purposes'
import { decodeOrNull } from '@/lib/decode'

/** `blocked`: not possible here and now, so the ticket may go without it. Otherwise this attempt has failed. */
export type ScreenshotUpload = { ok: true; mediaId: string } | { ok: false; message: string; blocked: boolean }

const CAPABILITY = '/api/v1/mobile/operation-capabilities/media.upload.create'
const liveSchema = v.object({ readiness: v.literal('live') })

const blocked = (message: string): ScreenshotUpload => ({ ok: false, message, blocked: true })

export async function uploadTicketScreenshot(filePath: string, filename: string): Promise<ScreenshotUpload> {
  if (!getConsumerSession().getAccessToken()) return blocked('请先登录后上传截图')
  if (!(await canUpload())) return blocked('当前环境暂不支持截图上传，可稍后重试或直接提交')
  // Judged by the name alone: "a.PNG" is a PNG, and a name with any other ending or none goes as
  // JPEG.
  const mimeType = /\.png$/i.test(filename) ? 'image/png' : 'image/jpeg'
  try {
    const { mediaId } = await uploadLocalMedia({ purpose: 'ticket_screenshot', filePath, filename, mimeType })
    return { ok: true, mediaId }
  } catch (error) {
    return explain(error)
  }
}

async function canUpload(): Promise<boolean> {
  try {
    // Any other readiness, an unreadable reply and a failed request all count as not possible, so
    // the upload isn't tried.
    return decodeOrNull(liveSchema, (await getConsumerApiClient().request(CAPABILITY)).data) !== null
  } catch {
    return false
  }
}

function explain(error: unknown): ScreenshotUpload {
  const code = failureFacts(error).serverCode
  if (code === 'payload_too_large') {
    return { ok: false, message: imageErrorMessage('ticket-screenshot', code, ''), blocked: false }
  }
  // These failures are recognised by the text of the error's message, so rewording it where it is
  // thrown would turn them into ordinary failed attempts.
  const isStoreDown = error instanceof Error && /object_store|part_upload/.test(error.message)
  if (isStoreDown) return blocked('截图上传服务暂不可用，请稍后重试')
  return { ok: false, message: '截图上传失败，请重试', blocked: false }
}
