/*
 * Turns a local photo into the base64 content, byte count and SHA-256 of an upload. The path is
 * read as a data URL and offered to `convert`; the outcome is then checked and measured. Failures
 * on this way leave as a `PromoWorkbenchError` of kind 'invalid', which keeps the message of a
 * `PromoPhotoError` and hides other messages behind a general one.
 */
import { longBase64ToBytes } from '@/lib/bytes'
import { sha256HexOfFile } from '@/lib/sha256'
import { settleWithin } from '@/lib/settle-within'
import { readLocalDataUrl } from '@/platform/local-data-url'
import { nativeFileModule } from '@/platform/native-files'
import { PromoWorkbenchError } from '../../workbench/workbench-error'
import { PROMO_PHOTO_MAX_BYTES, PromoPhotoError } from './photo-rules'

const READ_LIMIT_MS = 20_000
const DATA_URL = /^data:image\/(?:png|jpe?g);base64,/i

export interface PromoPhotoPayload {
  sha256: string
  byte_count: number
  content_base64: string
}

async function payloadOf(address: string): Promise<PromoPhotoPayload> {
  // The longer prefix, `data:image/jpeg;base64,`, has 23 characters, so a head of 40 is enough.
  // Without a match the content is empty and refused below.
  const [beginning] = DATA_URL.exec(address.slice(0, 40)) ?? []
  const content = beginning ? address.slice(beginning.length) : ''
  if (!content || /[^A-Za-z0-9+/=]/.test(content)) {
    throw new PromoPhotoError('照片处理后仍不符合上传要求，请重新选择')
  }
  const bytes = await longBase64ToBytes(content)
  if (bytes.length === 0 || bytes.length > PROMO_PHOTO_MAX_BYTES) throw new PromoPhotoError('照片大小须在 8MB 以内')
  return { sha256: await sha256HexOfFile(bytes), byte_count: bytes.length, content_base64: content }
}

/**
 * Reads a photo as it will be uploaded: the very file where that can be, else a smaller or an upright picture. `convert`
 * belongs to the page's `PromoPhotoProcessorHost`.
 */
export async function readPromoPhotoForUpload(
  path: string,
  convert: (source: string) => Promise<string | null>,
): Promise<PromoPhotoPayload> {
  try {
    const isOnDevice = nativeFileModule() !== undefined || /^(?:blob:|data:image\/)/.test(path)
    if (!isOnDevice) throw new PromoPhotoError('请从当前设备重新选择照片')
    const source = await settleWithin(readLocalDataUrl(path), READ_LIMIT_MS, () => {
      return new PromoPhotoError('读取照片超时，请重新选择')
    })
    // A `null` from `convert` means that the source goes up unchanged. The `await` keeps a
    // rejection of `payloadOf` inside this `try`.
    return await payloadOf((await convert(source)) ?? source)
  } catch (error) {
    const message = error instanceof PromoPhotoError ? error.message : '无法读取照片，请重新选择'
    throw new PromoWorkbenchError(message, 'invalid')
  }
}
