import { createPromoUploadManager, type PromoUploadManager } from './create-promo-upload-manager'
import { createManualPromoControlPlane } from './manual-promo-control-plane'
import { createLazyNativeMediaUploadPort } from './media-port/find-media-port'
import { createPromoUploadRecordStore } from './upload-record-store'

let manager: PromoUploadManager | undefined

/** The uploads of this phone. */
export const getPromoUploadManager = (): PromoUploadManager =>
  (manager ??= createPromoUploadManager({
    native: createLazyNativeMediaUploadPort(),
    controlPlane: createManualPromoControlPlane(),
    recordStore: createPromoUploadRecordStore(),
    sleep: (ms) => new Promise((resolve) => setTimeout(resolve, ms)),
    now: () => new Date(),
  }))
