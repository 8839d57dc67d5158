/*
 * Gets one photo from the camera or the album and turns what the phone reports into a pick that is
 * selected, cancelled or failed with a message. The choosing runs through chooseImages, with the
 * phone's calls wrapped so that each leaves its finding in a shared record. Afterwards either the
 * failure is explained, or the record is checked for sides, format and size. The picker at the end
 * keeps at most one pick open and settles the older one as cancelled before it starts another.
 */
import { chooseImages } from '@/features/images/choose-images'
import { imageErrorMessage } from '@/features/images/image-purposes'
import type { ImagePickFailure } from '@/features/images/validate-picked-images'
import type { PictureHead } from '@/lib/picture-head'
import { settleWithin } from '@/lib/settle-within'
import { readLocalFileBytes } from '@/platform/local-file-bytes'
import { choosePictures, readPictureFileHead, readPictureInfo, type ChosenPicture } from '@/platform/pictures'
import { readSystemInfo } from '@/platform/system-info'
import type { PhotoSource, RedCarpetPhoto, RedCarpetPhotoPick, RedCarpetPhotoPicker } from './generation-state'
import { MAX_PHOTO_BYTES } from './red-carpet-records'

const SIZE_TIMEOUT_MS = 1500

const PHONE = {
  choose: choosePictures,
  readInfo: readPictureInfo,
  readHead: readPictureFileHead,
  readSize: async (path: string): Promise<number> => (await readLocalFileBytes(path)).length,
}

const TEXTS: Record<PhotoSource, Record<'refused' | 'unsupported' | 'failed', string>> = {
  camera: {
    refused: '未获得相机权限，请在系统设置中允许后重试。',
    unsupported: '当前环境不支持拍照，请从相册选择照片。',
    failed: '拍照失败，请重试或从相册选择照片。',
  },
  album: {
    refused: '未获得照片或相册权限，请在系统设置中允许后重试。',
    unsupported: '当前环境不支持相册选择，请更换设备后重试。',
    failed: '无法读取所选照片，请重新选择。',
  },
}
const WRONG_FORMAT = '照片格式不支持：请选择 JPG、PNG 或 WebP 图片。'

const failed = (message: string): RedCarpetPhotoPick => ({ kind: 'failed', message })

/** What was learned of a photo on its way through the checks. */
interface Seen {
  file?: ChosenPicture
  sides?: { width: number; height: number }
  format?: PictureHead['format']
}

/** Lets a viewer take or choose the photo for the red carpet. Never rejects. */
export async function pickRedCarpetPhoto(
  source: PhotoSource,
  isCurrent: () => boolean = () => true,
  phone: typeof PHONE = PHONE,
): Promise<RedCarpetPhotoPick> {
  if (!readSystemInfo()) return failed('无法读取设备信息，请稍后重试。')
  const seen: Seen = {}
  const choose: typeof PHONE.choose = async (choice) => {
    const files = await phone.choose(choice)
    const [file] = files
    // No file, two files or a blank path all count as a failed choice. The errMsg holds none of
    // the words for a refusal or a cancel that `explain` looks for, so it doesn't hide the
    // userMessage.
    if (files.length !== 1 || !file?.path.trim()) {
      const userMessage = '未获取到单张照片，请重新选择。'
      throw Object.assign(new Error(userMessage), { errMsg: 'chooseImage:fail', userMessage })
    }
    seen.file = file
    return files
  }
  const choosers = {
    choose,
    chooseMedia: choose,
    // The assignment is also the return value: chooseImages gets the same sides that
    // `describePhoto` checks later.
    readInfo: async (path: string) => (seen.sides = await phone.readInfo(path)),
    async readHead(path: string) {
      const head = await phone.readHead(path)
      seen.format = head.format
      return head
    },
  }
  // Null stands for success, anything else is the failure. While neither callback has run this
  // keeps waiting, but the picker below can still settle its own promise through `cancel`.
  const failure = await new Promise<ImagePickFailure | null>((resolve) => {
    const request = {
      purpose: 'red-carpet-photo',
      count: 1,
      success: () => resolve(null),
      fail: resolve,
      isCurrent,
    } as const
    void chooseImages('legacy-image', request, [source], 'legacy-image', choosers)
  })
  // Comes before the failure, so a file whose first bytes show another format gets the format
  // message whatever chooseImages made of it.
  if (seen.format === 'other') return failed(WRONG_FORMAT)
  return failure ? explain(source, failure) : describePhoto(source, seen, phone.readSize)
}

function explain(source: PhotoSource, { code = '', errMsg, userMessage }: ImagePickFailure): RedCarpetPhotoPick {
  // The order of the tests decides. "chooseImage:fail auth deny" is a refusal, "chooseImage:fail
  // cancel" a cancel without a message, and a text with both counts as a refusal. A userMessage
  // wins only over the general texts after it.
  const text = `${code} ${errMsg}`
  if (/permission|auth.*(deny|denied|reject)|denied|eacces|权限/i.test(text)) return failed(TEXTS[source].refused)
  if (/cancel|取消/i.test(text)) return { kind: 'cancelled' }
  if (userMessage) return failed(userMessage)
  const isUnsupported = /not ?support|not ?available|unavailable|不支持/i.test(text)
  return failed(TEXTS[source][isUnsupported ? 'unsupported' : 'failed'])
}

async function describePhoto(
  source: PhotoSource,
  { file, sides, format }: Seen,
  readSize: typeof PHONE.readSize,
): Promise<RedCarpetPhotoPick> {
  // Missing sides, 0, NaN and Infinity all fail here.
  const isMeasured = sides && [sides.width, sides.height].every((side) => Number.isFinite(side) && side > 0)
  if (!file || !isMeasured) return failed('无法确认照片尺寸，请重新选择有效的图片。')
  const filePath = file.path.trim()
  // The first bytes win over the name: a PNG called a.jpg is taken as png.
  const known = format && format !== 'other' ? format : formatByName(filePath)
  if (!known) return failed(WRONG_FORMAT)
  // A size from the chooser is used as it is, even 0; only a missing one makes the phone read the
  // file. A read that fails or isn't done after 1500 ms gives 0, which the next check turns away.
  const sizeBytes =
    file.size ??
    (await settleWithin(readSize(filePath), SIZE_TIMEOUT_MS, () => new Error('No size in time')).catch(() => 0))
  if (!Number.isFinite(sizeBytes) || sizeBytes <= 0) return failed('无法确认照片大小或照片为空，请重新选择。')
  // Exactly 8,388,608 bytes still pass.
  if (sizeBytes > MAX_PHOTO_BYTES) return failed(imageErrorMessage('red-carpet-photo', 'image_too_large', ''))
  return { kind: 'selected', source, filePath, ...sides, sizeBytes, format: known }
}

/** Only for a file whose first bytes the phone doesn't show. */
function formatByName(path: string): RedCarpetPhoto['format'] | undefined {
  // "/tmp/A.JPG?x=1" gives "jpg" and so jpeg; "/tmp/a.gif" gives undefined.
  const extension = /\.([a-z\d]+)(?:[?#].*)?$/i.exec(path)?.[1]?.toLowerCase()
  return extension === 'jpg' ? 'jpeg' : (['jpeg', 'png', 'webp'] as const).find((format) => format === extension)
}

/** One pick at a time: a new one, or leaving, ends the last. A late answer of the phone's own picker is dropped. */
export function createRedCarpetPhotoPicker(pickPhoto = pickRedCarpetPhoto): RedCarpetPhotoPicker & { reset(): void } {
  // Resolves the open pick and also tells it from others: a pick is current only while this is its
  // own `resolve`. It may stay set after the pick has settled, since resolving again does nothing.
  let end: ((pick: RedCarpetPhotoPick) => void) | undefined
  let isDisposed = false

  function cancel(): void {
    end?.({ kind: 'cancelled' })
    end = undefined
  }

  return {
    pick(source) {
      cancel()
      if (isDisposed) return Promise.resolve({ kind: 'cancelled' })
      return new Promise((resolve) => {
        end = resolve
        // A late result still calls `resolve`, without effect once `cancel` has settled the
        // promise. `pickPhoto` must not reject, as a rejection would leave the pick open.
        void pickPhoto(source, () => end === resolve).then(resolve)
      })
    },
    cancel,
    reset: cancel,
    dispose(): void {
      // Never set back, so each later pick is cancelled at once; `reset` leaves the picker usable.
      isDisposed = true
      cancel()
    },
  }
}
