import type { PromoUploadManager } from './create-promo-upload-manager'

/** The uploads of this phone, once somebody has asked for them. Whoever only ends or pauses them needn't load them. */
export const runningManager: { current?: PromoUploadManager } = {}
