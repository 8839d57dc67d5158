import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { runningManager } from '@/features/promo/uploads/running-manager'
import { storage } from '@/platform/storage'
import { neighbours } from './neighbours'

/** Under it and the user's id stands which uploads of theirs go on. */
const INDEX = 'lumo.promoUpload.index.v1:'

function hasUploads(): boolean {
  const userId = getConsumerLoginIdentity()?.userId
  const taskIds = userId && storage.get(INDEX + userId)
  return Array.isArray(taskIds) && taskIds.length > 0
}

/** Uploads pause when the app is left. Their code is loaded only while there are some. */
export function connectPromoUploads(): void {
  neighbours.promoUploads = {
    async pauseActive() {
      await runningManager.current?.pauseActive()
    },
    async restoreForCurrentOwner() {
      if (!runningManager.current && !hasUploads()) return
      const { getPromoUploadManager } = await import('@/features/promo/uploads/promo-upload-manager')
      await getPromoUploadManager().restoreForCurrentOwner()
    },
  }
}
