/*
 * Takes a picture as a data URL through the permission prompts and into the phone's album, and
 * answers with a result whose message is ready to show. The input and the platform are checked
 * first, so a save that cannot work asks the user nothing. Then the permission is settled, and
 * only after that is a blob URL made, which `putIntoAlbum` hands over and revokes. `isCurrent` is
 * asked again after each wait, up to the moment the save begins.
 */
import {
  ensurePhotoSavePermission,
  promptPhotoSavePermissionIfBlocked,
} from '@/components/permission/permission-prompts'
import { base64ToBytes } from '@/lib/bytes'
import { isObjectRecord } from '@/lib/object-record'
import { settleWithin } from '@/lib/settle-within'
import { savePicture } from '@/platform/pictures'

export type QrSaveResult =
  | { ok: true; message: string }
  /** Without a message the user has been told already. */
  | { ok: false; reason: 'cancelled' | 'failed' | 'unsupported' | 'permission-denied'; message: string }

const failed = (reason: Exclude<QrSaveResult, { ok: true }>['reason'], message: string): QrSaveResult => ({
  ok: false,
  reason,
  message,
})
export const QR_SAVE_CANCELLED = failed('cancelled', '已取消保存二维码')

const PICTURE = /^data:image\/(?:png|jpeg);base64,[A-Za-z\d+/=]+$/
const ANSWER_MS = 60_000

/**
 * A class of its own, so that running out of time can be told from an error of the album.
 */
class Unanswered extends Error {}

/** Puts a drawn code into the album. `isCurrent`: whether somebody still waits for it. */
export async function saveQrImageToAlbum(dataUrl: string, isCurrent = () => true): Promise<QrSaveResult> {
  if (!isCurrent()) return QR_SAVE_CANCELLED
  if (!PICTURE.test(dataUrl)) return failed('failed', '二维码图片无效，无法保存')
  if (!__PHONE__) return failed('unsupported', '当前应用环境不支持保存二维码')
  try {
    if (await promptPhotoSavePermissionIfBlocked(isCurrent)) return failed('permission-denied', '')
    // False has two meanings here, nobody waiting or a refusal, so the next line has to sort out
    // the first.
    const answer = isCurrent() && (await ensurePhotoSavePermission('image-save', isCurrent))
    if (!isCurrent()) return QR_SAVE_CANCELLED
    // An answer that is neither true nor false means the user has already been told, hence the
    // empty message.
    if (answer !== true) return failed('permission-denied', answer ? '' : '已取消保存二维码')
  } catch {
    return isCurrent() ? failed('failed', '二维码准备失败，无法保存') : QR_SAVE_CANCELLED
  }
  return putIntoAlbum(fileOf(dataUrl))
}

function fileOf(dataUrl: string): string {
  const [head = '', content = ''] = dataUrl.split(',')
  const [, type] = /^data:(.*);base64$/.exec(head) ?? []
  return URL.createObjectURL(new Blob([base64ToBytes(content)], { type }))
}

async function putIntoAlbum(path: string): Promise<QrSaveResult> {
  try {
    // The time limit ends the wait, not the save itself, so the picture may still arrive. That is
    // why the message sends the user to look in the album.
    await settleWithin(savePicture(path, 'Tavlo-二维码.png'), ANSWER_MS, () => new Unanswered())
    return { ok: true, message: '二维码已保存到相册' }
  } catch (error) {
    if (error instanceof Unanswered) return failed('failed', '保存结果未返回，请先检查系统相册')
    const { errMsg, message } = isObjectRecord(error) ? error : {}
    // Refusals are known only by their wording: "saveImage:fail auth deny" matches. An error
    // without either field becomes "undefined", which doesn't match, and counts as a plain
    // failure.
    const isRefused = /auth|permission|deny/i.test(String(errMsg ?? message))
    return isRefused ? failed('permission-denied', '请允许访问相册后重试') : failed('failed', '二维码保存失败，请重试')
  } finally {
    URL.revokeObjectURL(path)
  }
}
