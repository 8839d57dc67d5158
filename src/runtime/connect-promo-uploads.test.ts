/*
 * Runs an upload against the simulated phone and pauses it through the hooks that
 * connectPromoUploads puts on neighbours. The manager is shared through runningManager, so both
 * are cleared after each test.
 */
import { afterEach, expect, it } from 'vitest'
import { getPromoUploadManager } from '@/features/promo/uploads/promo-upload-manager'
import { runningManager } from '@/features/promo/uploads/running-manager'
import { eventually, openVoicePhone } from '../../tests/support/voice-phone'
import { connectPromoUploads } from './connect-promo-uploads'
import { neighbours } from './neighbours'
import { pausePromoUploads, restorePromoUploads } from './promo-upload-lifecycle'

afterEach(() => {
  delete runningManager.current
  delete neighbours.promoUploads
})

it('pauses the first upload too when the app is left, and loads nothing for people without any', async () => {
  const phone = await openVoicePhone()
  connectPromoUploads()
  await restorePromoUploads()
  // Without a stored index and a running manager, restoring returns before it imports anything.
  expect(runningManager.current).toBeUndefined()

  phone.files.set('/tmp/cut.mp4', new Uint8Array(1000).fill(1))
  // The hanging PUT keeps the upload under way, so that there is something to pause.
  await phone.call('POST', '/dev/faults', { method: 'PUT', path: '/media/uploads/*', does: 'hang' })
  const upload = getPromoUploadManager().start({
    taskId: 'cut-1',
    novelVersionId: 'story-umbrella-v1',
    sourceUri: '/tmp/cut.mp4',
    parameters: {},
    originalFilename: 'cut.mp4',
    contentSource: 'non_ai',
  })
  // Pausing earlier could come before the transfer has begun.
  await eventually(() => expect(phone.sent.join()).toContain('PUT /media/uploads/'))
  await pausePromoUploads()
  expect(await upload).toMatchObject({ phase: 'paused' })
})
