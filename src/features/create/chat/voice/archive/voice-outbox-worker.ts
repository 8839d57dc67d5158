import { isAiConsentReady } from '@/features/account/ai-consent/ai-consent-gate'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'

type Timer = ReturnType<typeof setTimeout>

/** What the archive worker and its switch share. */
export interface VoiceOutboxWorker {
  enabled: boolean
  /** Starts the next pass a while after the last one. */
  timer?: Timer
  /** Starts a pass that was just asked for. */
  idleTimer?: Timer
  /** The transfer that runs for an owner. */
  runs: Map<string, AbortController>
  /** The pass that runs for an owner. */
  locks: Map<string, Promise<void>>
  /** Asks for a pass over the recordings that wait. Missing until the archive worker is there. */
  runArchives?(): void
}

export const voiceOutboxWorker: VoiceOutboxWorker = { enabled: true, runs: new Map(), locks: new Map() }

let followsAccount = false

/** Call it whenever the app comes to the foreground, and after the user has agreed to the use of AI services. */
export function startVoiceOutboxWorker(): void {
  if (!isAiConsentReady()) return stopVoiceOutboxWorker()
  voiceOutboxWorker.enabled = true
  if (!followsAccount) getAccountState().subscribe(changeOwner)
  followsAccount = true
  voiceOutboxWorker.runArchives?.()
}

export function stopVoiceOutboxWorker(): void {
  const { timer, idleTimer, runs } = voiceOutboxWorker
  voiceOutboxWorker.enabled = false
  clearTimeout(timer)
  clearTimeout(idleTimer)
  voiceOutboxWorker.timer = undefined
  voiceOutboxWorker.idleTimer = undefined
  for (const run of runs.values()) run.abort()
}

/** Recordings of others wait until they sign in again. */
function changeOwner(): void {
  const userId = getConsumerLoginIdentity()?.userId
  for (const [owner, run] of voiceOutboxWorker.runs) if (owner !== userId) run.abort()
  voiceOutboxWorker.runArchives?.()
}
