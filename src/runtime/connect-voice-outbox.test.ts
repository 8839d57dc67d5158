/*
 * Checks when the worker for voice recordings is started: a stored recording, a ready page and an
 * app in front are all needed. The spy on archiveWork.passes stands for a run of the worker.
 */
import { expect, it, vi } from 'vitest'
import { getStartupGate } from '@/features/consume/home/startup-gate'
import { archiveWork } from '@/features/create/chat/voice/archive/archive-work'
import { stopVoiceOutboxWorker } from '@/features/create/chat/voice/archive/voice-outbox-worker'
import { storage } from '@/platform/storage'
import { eventually, openVoicePhone } from '../../tests/support/voice-phone'
import { connectVoiceOutbox } from './connect-voice-outbox'
import { neighbours } from './neighbours'

it('sends recordings on once a page is there, and only while the app is in front', async () => {
  await openVoicePhone()
  // Once it has run in another file, it runs for everybody who signs in.
  stopVoiceOutboxWorker()
  connectVoiceOutbox()
  const run = vi.spyOn(archiveWork.passes, 'set')
  getStartupGate().pageReady('pages/consume/home', {})
  neighbours.voiceOutbox?.start()
  storage.set('lumo.voice-archives.v2:ana:$index', ['v1'])
  neighbours.voiceOutbox?.start()
  // Comes in the same turn as the start before it, so isWanted is false again by the time
  // startWorker has waited for the page and the import.
  neighbours.voiceOutbox?.stop()
  // Gives the pending start time to load the worker, so that the check below doesn't pass merely
  // because it comes too early.
  await import('@/features/create/chat/voice/archive/voice-outbox-worker')
  expect(run).not.toHaveBeenCalled()
  neighbours.voiceOutbox?.start()
  await eventually(() => expect(run).toHaveBeenCalled())
})
