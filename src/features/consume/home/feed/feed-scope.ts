import { captureConsumerScope } from '@/api/service-runtime'
import { getAccountState } from '@/features/account/account-state'
import { hasConsumerSession } from '@/features/account/session-guard'
import { minorModeRevision } from '@/features/minor-mode/minor-mode-state'

let blacklistGeneration = 0

/** Grows whenever the viewer blocks somebody or takes it back. */
export const blacklistFeedGeneration = (): number => blacklistGeneration
export const raiseBlacklistFeedGeneration = (): void => void (blacklistGeneration += 1)

export interface FeedScope {
  readonly isSignedIn: boolean
  isSameSession(): boolean
  /** Whether a page of the feed that was asked for then may still be shown. */
  isCurrent(): boolean
}

export function captureFeedScope(): FeedScope {
  const readFacts = () => [
    getAccountState().getSessionGeneration(),
    captureConsumerScope(),
    hasConsumerSession(),
    minorModeRevision.value,
  ]
  const captured = readFacts()
  const generation = blacklistGeneration
  const isSameSession = (): boolean => readFacts().every((fact, index) => fact === captured[index])
  return {
    isSignedIn: hasConsumerSession(),
    isSameSession,
    isCurrent: () => isSameSession() && generation === blacklistGeneration,
  }
}
