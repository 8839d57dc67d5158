/*
 * Takes a drawn picture to the phone's album, or to a browser's download, and turns whatever
 * happens into a status with words for the user. The album is passed in, which keeps the order of
 * steps apart from the platform: ask, look whether the letter is still shown, save within a time
 * limit. Errors from asking or saving end up in the outcome instead of reaching the caller.
 */
import { ensurePhotoSavePermission } from '@/components/permission/permission-prompts'
import { isObjectRecord } from '@/lib/object-record'
import { settleWithin } from '@/lib/settle-within'
import { savePicture } from '@/platform/pictures'
import { NATIVE_ANSWER_MS } from '../../native-answers'

export interface InvitationSaveOutcome {
  status: 'saved' | 'unknown' | 'cancelled' | 'failed'
  /** Empty when the user has been told already. */
  message: string
}

/** What the phone, or a browser, does for it. */
export interface InvitationAlbum {
  platform: 'app' | 'browser'
  confirm(isCurrent: () => boolean): Promise<boolean | 'permission-handled'>
  save(path: string): Promise<void>
}

const CANCELLED: InvitationSaveOutcome = { status: 'cancelled', message: '已取消保存' }
const SAVED = { app: '邀请函已保存到相册', browser: '已发起邀请函下载，请查看浏览器下载记录' }

export const createInvitationAlbumAdapter = (): InvitationAlbum => ({
  platform: __PHONE__ ? 'app' : 'browser',
  // A browser downloads it, and has no album to ask for.
  confirm: async (isCurrent) => !__PHONE__ || ensurePhotoSavePermission('image-save-invitation', isCurrent),
  save: (path) => savePicture(path, '首映礼邀请函.png'),
})

/**
 * A class of its own, so that running out of time can be told from a refusal by the album.
 */
class Unanswered extends Error {}

export async function saveRenderedInvitation(
  path: string,
  album: InvitationAlbum,
  isCurrent: () => boolean,
): Promise<InvitationSaveOutcome> {
  if (!isCurrent()) return CANCELLED
  try {
    const answer = await album.confirm(isCurrent)
    // Has to come before the test for a refusal, since this string is truthy and would pass for
    // consent.
    if (answer === 'permission-handled') return { status: 'cancelled', message: '' }
    // The question may stay open for long, so the letter is checked again before anything is
    // written.
    if (!answer || !isCurrent()) return CANCELLED
    // Only the waiting ends here. The album was given nothing to stop it with, so the picture may
    // still arrive; hence 'unknown' and not 'failed'.
    await settleWithin(album.save(path), NATIVE_ANSWER_MS, () => new Unanswered())
    return { status: 'saved', message: SAVED[album.platform] }
  } catch (error) {
    if (error instanceof Unanswered) {
      return { status: 'unknown', message: '保存结果未确认，请查看相册或下载记录' }
    }
    const { errMsg, message } = isObjectRecord(error) ? error : {}
    // Platforms report a change of mind as an error: 'save:fail Cancel' counts as cancelled.
    // Without either text this tests the word 'undefined', which doesn't match, and the outcome is
    // 'failed'.
    const isCancelled = /cancel|abort/i.test(String(errMsg ?? message))
    return isCancelled ? CANCELLED : { status: 'failed', message: '图片未能保存，请重试' }
  }
}
