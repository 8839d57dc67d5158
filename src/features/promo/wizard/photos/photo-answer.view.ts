import { readBlobAsDataUrl } from '@/platform/blob-data-url'
import { normalizePromoPhoto } from './normalize-photo.view'
import { PromoPhotoError } from './photo-rules'

/** The photo as a data address, or null when it can go as it is. */
export type PhotoAnswer = { encoded: string | null } | { error: string }

export async function answerPhoto(source: string): Promise<PhotoAnswer> {
  try {
    const photo = await (await fetch(source)).blob()
    const normalized = await normalizePromoPhoto(photo)
    return { encoded: normalized === photo ? null : await readBlobAsDataUrl(normalized) }
  } catch (error) {
    return { error: error instanceof PromoPhotoError ? error.message : '无法处理照片，请重新选择' }
  }
}
