/*
 * Makes a chosen photo fit for upload. After the type, the decoded sides are checked, and a photo
 * that already meets the rules is returned as the same object, which callers can compare by
 * identity. Anything else is redrawn, scaled down if its long side is over the limit, and the new
 * file is decoded and checked again. Refusals are thrown as errors whose message the creator can
 * read.
 */
import { MAX_RATIO, MAX_SIDE, MIN_SIDE, PROMO_PHOTO_MAX_BYTES, PromoPhotoError } from './photo-rules'
import {
  createPhotoSurface,
  decodePromoPhoto,
  encodePromoPhotoSurface,
  type DecodedPhoto,
  type PhotoSurface,
} from './photo-surface.view'
import { isUploadReadyPhoto } from './upload-ready'

const INPUT_TYPES = ['image/png', 'image/jpeg', 'image/jpg', 'image/webp']

const sidesOf = ({ width, height }: DecodedPhoto) => ({ short: Math.min(width, height), long: Math.max(width, height) })

function checkSides(picture: DecodedPhoto): void {
  const { short, long } = sidesOf(picture)
  // Comes before the ratio, which would otherwise divide by zero.
  if (short === 0) throw new PromoPhotoError('无法解码照片，请重新选择照片')
  if (short < MIN_SIDE) throw new PromoPhotoError('照片宽高须至少为 64 像素，请重新选择清晰的照片')
  // 64 by 2048 is exactly 32 and passes; 64 by 2049 doesn't. The limit also protects scaling: with
  // the long side brought down to 2048, the short one is still at least 64.
  if (long / short > MAX_RATIO) throw new PromoPhotoError('照片过长或过窄，请重新选择比例合适的照片')
}

function penOf(surface: PhotoSurface): CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D {
  const pen = surface.getContext('2d')
  if (pen && 'drawImage' in pen) return pen
  throw new PromoPhotoError('当前浏览器无法处理照片，请更换浏览器后重试')
}

/** A browser may have written something else than it was asked for. */
export async function verifyNormalizedPhoto(photo: Blob): Promise<Blob> {
  const picture = await decodePromoPhoto(photo)
  const { short, long } = sidesOf(picture)
  // Only the sides are needed, so the decoded picture is let go before the verdict, which may
  // throw.
  picture.release()
  if (short < MIN_SIDE || long > MAX_SIDE || !(await isUploadReadyPhoto(photo))) {
    throw new PromoPhotoError('照片处理后仍不符合上传要求，请重新选择')
  }
  return photo
}

async function redraw({ source, width, height }: DecodedPhoto, scale: number): Promise<Blob> {
  // For 4000 by 3000 the scale is 0.512, which gives 2048 by 1536.
  const surface = createPhotoSurface(Math.round(width * scale), Math.round(height * scale))
  const pen = penOf(surface)
  pen.imageSmoothingQuality = 'high'
  pen.drawImage(source, 0, 0, surface.width, surface.height)
  // PNG is tried first because it loses nothing and keeps transparency.
  const lossless = await encodePromoPhotoSurface(surface, 'image/png')
  if (lossless.size <= PROMO_PHOTO_MAX_BYTES) return lossless

  // A JPEG would show what is transparent in black.
  pen.globalCompositeOperation = 'destination-over'
  // Drawn behind what is already there, so the white shows only through transparent parts.
  pen.fillStyle = '#ffffff'
  pen.fillRect(0, 0, surface.width, surface.height)
  // The better quality goes first, and the first file within the limit is taken.
  for (const quality of [0.9, 0.75]) {
    const photo = await encodePromoPhotoSurface(surface, 'image/jpeg', quality)
    if (photo.size <= PROMO_PHOTO_MAX_BYTES) return photo
  }
  throw new PromoPhotoError('照片处理后仍超过 8MB，请选择较小的照片')
}

/** Gives the very same photo when it can go as it is, else a smaller or an upright one. */
export async function normalizePromoPhoto(photo: Blob): Promise<Blob> {
  if (!INPUT_TYPES.includes(photo.type.toLowerCase())) throw new PromoPhotoError('请选择 JPG、PNG 或 WebP 照片')
  const picture = await decodePromoPhoto(photo)
  try {
    checkSides(picture)
    // Never above 1: a small photo isn't enlarged.
    const scale = Math.min(1, MAX_SIDE / sidesOf(picture).long)
    const isSmallEnough = scale === 1 && photo.size <= PROMO_PHOTO_MAX_BYTES
    if (isSmallEnough && (await isUploadReadyPhoto(photo))) return photo
    return await verifyNormalizedPhoto(await redraw(picture, scale))
  } finally {
    // Runs on every way out, also when a check throws or the photo is returned unchanged.
    picture.release()
  }
}
