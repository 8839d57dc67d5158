import { getStartupGate } from '@/features/consume/home/startup-gate'
import { storage } from '@/platform/storage'
import { neighbours } from './neighbours'

/** How the keys of recordings begin whose sound still has to reach the server. */
const ARCHIVES = 'lumo.voice-archives.'

let isWanted = false

/** What was told by voice is sent on in the background. The code for it is loaded only while something waits. */
export function connectVoiceOutbox(): void {
  const start = (): void => {
    isWanted = true
    void startWorker()
  }
  // A worker that runs hears by itself that the app is left.
  neighbours.voiceOutbox = { start, runArchiveWorker: start, stop: () => void (isWanted = false) }
}

async function startWorker(): Promise<void> {
  try {
    if (!storage.keys().some((key) => key.startsWith(ARCHIVES))) return
    await getStartupGate().whenFirstPageReady()
    const { startVoiceOutboxWorker } = await import('@/features/create/chat/voice/archive/voice-outbox-worker')
    if (isWanted) startVoiceOutboxWorker()
  } catch {
    // Offline, or the storage can't be read. The next time that the app comes to the front is early enough.
  }
}
