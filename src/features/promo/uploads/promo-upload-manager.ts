import { pause } from '@/lib/pause'
import { createPromoUploadManager, type PromoUploadManager } from './create-promo-upload-manager'
import { createLazyManualPromoControlPlane } from './lazy-control-plane'
import { createLazyNativeMediaUploadPort } from './media-port/find-media-port'
import { runningManager } from './running-manager'
import { createPromoUploadRecordStore } from './upload-record-store'

/** The uploads of this phone. */
export const getPromoUploadManager = (): PromoUploadManager =>
  (runningManager.current ??= createPromoUploadManager({
    native: createLazyNativeMediaUploadPort(),
    controlPlane: createLazyManualPromoControlPlane(),
    recordStore: createPromoUploadRecordStore(),
    sleep: pause,
  }))
