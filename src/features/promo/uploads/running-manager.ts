import type { PromoUploadManager } from './create-promo-upload-manager'

/** The uploads of this phone, once somebody has asked for them. To end or pause them, their code needn't be loaded. */
export const runningManager: { current?: PromoUploadManager } = {}
