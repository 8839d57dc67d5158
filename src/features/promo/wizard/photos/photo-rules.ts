export const PROMO_PHOTO_MAX_BYTES = 8_388_608
export const MIN_SIDE = 64
export const MAX_SIDE = 2048
export const MAX_RATIO = 32

/** Its message is what the creator reads. */
export class PromoPhotoError extends Error {
  override name = 'PromoPhotoError'
}
