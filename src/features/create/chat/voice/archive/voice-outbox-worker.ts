import { isAiConsentReady } from '@/features/account/ai-consent/ai-consent-gate'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { onAppVisibility } from '@/platform/app-visibility'
import { archiveWork } from './archive-work'
import { runVoiceArchiveWorker } from './archive-worker'

let isFollowing = false

/** Call it whenever the app comes to the foreground, and after the user has agreed to the use of AI services. */
export function startVoiceOutboxWorker(): void {
  if (!isAiConsentReady()) return stopVoiceOutboxWorker()
  archiveWork.isEnabled = true
  followAccountAndApp()
  runVoiceArchiveWorker()
}

function followAccountAndApp(): void {
  if (isFollowing) return
  isFollowing = true
  getAccountState().subscribe(changeOwner)
  onAppVisibility((visibility) => {
    if (visibility === 'hidden') stopVoiceOutboxWorker()
  })
}

/** A pass that runs ends at its next step. */
export function stopVoiceOutboxWorker(): void {
  const { nextRun, startingRun, transfers } = archiveWork
  archiveWork.isEnabled = false
  clearTimeout(nextRun)
  clearTimeout(startingRun)
  archiveWork.nextRun = undefined
  archiveWork.startingRun = undefined
  for (const transfer of transfers.values()) transfer.abort()
}

/** Recordings of others wait until they sign in again. */
function changeOwner(): void {
  const userId = getConsumerLoginIdentity()?.userId
  for (const [owner, transfer] of archiveWork.transfers) if (owner !== userId) transfer.abort()
  runVoiceArchiveWorker()
}
