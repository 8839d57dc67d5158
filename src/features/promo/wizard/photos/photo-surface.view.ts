/*
 * Decodes photos and writes drawn surfaces to files, both on a page and in a worker. Which browser
 * means are used depends on what exists there: an image element and a canvas, or a bitmap and an
 * offscreen canvas. Decoding and encoding each have a time limit, and their failures become errors
 * with a message for the creator.
 */
import { settleWithin } from '@/lib/settle-within'
import { PromoPhotoError } from './photo-rules'

const LIMIT_MS = 20_000

/**
 * Whoever receives it must call release when done, and must not draw from the source afterwards.
 */
export interface DecodedPhoto {
  width: number
  height: number
  source: CanvasImageSource
  release(): void
}

async function decodeBitmap(photo: Blob): Promise<DecodedPhoto> {
  const source = await createImageBitmap(photo)
  // The sides are copied now, because a closed bitmap reports 0 for both.
  return { source, width: source.width, height: source.height, release: () => source.close() }
}

async function decodeElement(photo: Blob): Promise<DecodedPhoto> {
  const address = URL.createObjectURL(photo)
  const source = new Image()
  source.src = address
  try {
    await source.decode()
  } finally {
    // The address is needed only until decoding has settled. Without this the browser would hold
    // on to the blob, after a failure as well.
    URL.revokeObjectURL(address)
  }
  return { source, width: source.naturalWidth, height: source.naturalHeight, release: () => (source.src = '') }
}

/** Upright, also if the camera was held sideways. A worker has no image element. */
export const decodePromoPhoto = (photo: Blob): Promise<DecodedPhoto> =>
  settleWithin(
    (typeof Image === 'undefined' ? decodeBitmap : decodeElement)(photo).catch((cause: unknown) => {
      // The browser's own error is kept as the cause, since the message alone doesn't tell what
      // went wrong.
      throw new PromoPhotoError('无法解码照片，请重新选择 JPG、PNG 或 WebP 照片', { cause })
    }),
    LIMIT_MS,
    () => new PromoPhotoError('读取照片超时，请重新选择'),
  )

export type PhotoSurface = OffscreenCanvas | HTMLCanvasElement

export function createPhotoSurface(width: number, height: number): PhotoSurface {
  if (typeof document === 'undefined') return new OffscreenCanvas(width, height)
  return Object.assign(document.createElement('canvas'), { width, height })
}

/**
 * An offscreen canvas rejects on failure while a canvas element gives null. Both end as null here,
 * so the caller has one case to handle.
 */
const encode = (surface: PhotoSurface, type: string, quality?: number): Promise<Blob | null> =>
  'convertToBlob' in surface
    ? surface.convertToBlob({ type, quality }).catch(() => null)
    : new Promise((resolve) => surface.toBlob(resolve, type, quality))

export async function encodePromoPhotoSurface(surface: PhotoSurface, type: string, quality?: number): Promise<Blob> {
  const photo = await settleWithin(encode(surface, type, quality), LIMIT_MS, () => {
    return new PromoPhotoError('照片处理超时，请重新选择照片')
  })
  // A browser that can't write the asked type gives a PNG instead, so asking for a JPEG isn't
  // proof of getting one. An empty file is refused too.
  if (!photo?.size || photo.type !== type) throw new PromoPhotoError('无法处理照片，请重新选择照片')
  return photo
}
