import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import type { PromoUploadManager } from '@/features/promo/uploads/create-promo-upload-manager'
import { storage } from '@/platform/storage'
import { neighbours } from './neighbours'

/** Under it and the user's id stands which uploads of theirs go on. */
const INDEX = 'lumo.promoUpload.index.v1:'

let manager: PromoUploadManager | undefined

function hasUploads(): boolean {
  const userId = getConsumerLoginIdentity()?.userId
  const taskIds = userId && storage.get(INDEX + userId)
  return Array.isArray(taskIds) && taskIds.length > 0
}

/** Uploads pause when the app is left. Their code is loaded only while there are some. */
export function connectPromoUploads(): void {
  neighbours.promoUploads = {
    async pauseActive() {
      await manager?.pauseActive()
    },
    async restoreForCurrentOwner() {
      if (!manager && !hasUploads()) return
      const { getPromoUploadManager } = await import('@/features/promo/uploads/promo-upload-manager')
      manager = getPromoUploadManager()
      await manager.restoreForCurrentOwner()
    },
  }
}
