import { pause } from '@/lib/pause'
import type { CoverPendingScope } from './cover-pending'
import { checkCoverPending, coverCheckUnknown, type CoverRecoveryResult } from './cover-recovery'

const CHECK_TIMEOUT_MS = 5000
const PAUSE_MS = 3000

/**
 * Tells what became of a cover that was asked for earlier. As long as it is still being drawn, it is waited for, and `noteWait`
 * hears of that.
 */
export async function awaitPendingCover(
  scope: CoverPendingScope,
  isCurrent: () => boolean,
  noteWait: () => void,
): Promise<CoverRecoveryResult> {
  let isAwaited = false
  for (;;) {
    const recovery = await checkCoverPending(scope, CHECK_TIMEOUT_MS)
    if (!isCurrent()) return coverCheckUnknown()
    // A question that got lost on the way ends nothing.
    isAwaited = recovery.state === 'processing' || (isAwaited && recovery.state === 'unknown')
    if (!isAwaited) return recovery
    noteWait()
    await pause(PAUSE_MS)
    if (!isCurrent()) return coverCheckUnknown()
  }
}
