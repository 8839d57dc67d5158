import { neighbours } from './neighbours'

/** Uploads are paused and restored strictly one after another, also after a failed step. */
let lastStep: Promise<void> = Promise.resolve()

function queue(action: () => Promise<void> | undefined, event: string, errorCode: string): Promise<void> {
  lastStep = lastStep.then(async () => {
    try {
      await action()
    } catch {
      await recordFailure(event, errorCode)
    }
  })
  return lastStep
}

async function recordFailure(event: string, errorCode: string): Promise<void> {
  try {
    const { recordPromoUploadDebugEvent } = await import('@/platform/promo-upload-debug')
    recordPromoUploadDebugEvent(event, { errorCode })
  } catch {
    // Only the note for support is lost.
  }
}

export function pausePromoUploads(): Promise<void> {
  const errorCode = 'promo_upload_lifecycle_pause_failed'
  return queue(() => neighbours.promoUploads?.pauseActive(), 'lifecycle_pause_failed', errorCode)
}

export function restorePromoUploads(): Promise<void> {
  return queue(() => neighbours.promoUploads?.restoreForCurrentOwner(), 'restore_failed', 'promo_upload_restore_failed')
}
