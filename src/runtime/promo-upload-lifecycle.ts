import { neighbours } from './neighbours'

/** Uploads are paused and restored strictly one after another, whatever comes of each step. */
let lastStep: Promise<void> = Promise.resolve()

function queue(action: () => Promise<void> | undefined, event: string, errorCode: string): Promise<void> {
  lastStep = lastStep.then(async () => {
    try {
      await action()
    } catch {
      neighbours.promoUploads?.recordFailure(event, errorCode)
    }
  })
  return lastStep
}

export function pausePromoUploads(): Promise<void> {
  const errorCode = 'promo_upload_lifecycle_pause_failed'
  return queue(() => neighbours.promoUploads?.pauseActive(), 'lifecycle_pause_failed', errorCode)
}

export function restorePromoUploads(): Promise<void> {
  return queue(() => neighbours.promoUploads?.restoreForCurrentOwner(), 'restore_failed', 'promo_upload_restore_failed')
}
