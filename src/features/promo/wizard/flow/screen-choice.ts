import type { FlowStage } from './flow-core'

export type FlowScreen =
  | 'intro'
  | 'delivery'
  | 'timed-out'
  | 'generation'
  | 'language'
  | 'form'
  | 'assets'
  /** The production isn't ready, or its assets can't be shown yet. */
  | 'preparing'

export interface ScreenFacts {
  hasProduction: boolean
  isEntering: boolean
  isReady: boolean
  delivery: 'awaiting-content' | 'stored' | undefined
  isTimedOut: boolean
  isRecovering: boolean
  stage: FlowStage
  hasBackedToIntro: boolean
  isPresented: boolean
  isFormOpen: boolean
}

/** The first that fits is shown. */
export function chooseScreen(facts: ScreenFacts): FlowScreen {
  const { delivery, isTimedOut, isRecovering, stage, hasProduction } = facts
  const isFollowingVideo = stage === 'generation' || stage === 'language'
  const hasBegun = !facts.hasBackedToIntro && (hasProduction || facts.isEntering)
  if (!isRecovering && !isTimedOut && !isFollowingVideo && !delivery && !hasBegun) return 'intro'
  if (!isRecovering && delivery && !(isTimedOut && delivery !== 'stored')) return 'delivery'
  if (isTimedOut) return 'timed-out'
  if (stage === 'generation' || stage === 'language') return stage
  if (!hasProduction || !facts.isReady || !facts.isPresented) return 'preparing'
  return facts.isFormOpen ? 'form' : 'assets'
}

export type Overlay = '' | 'create' | 'exit' | 'exit-to-promos'

/** What lies open, and what goes on, when somebody wants to go back. */
export interface BackFacts {
  isConfirmingStart: boolean
  isShortOfPoints: boolean
  isTimedOut: boolean
  hasDelivery: boolean
  isStartingVideo: boolean
  isAskingForPictures: boolean
  stage: FlowStage
  isPersonOpen: boolean
  isCandidateOpen: boolean
  overlay: Overlay
  /** Nothing but the video is left to be asked about. */
  hasNoAssets: boolean
  hasBackedToIntro: boolean
  /** The assets can be tapped on. */
  isInteractive: boolean
  isFormOpen: boolean
  isRecovering: boolean
  isBusy: boolean
  hasProduction: boolean
}

export type BackStep =
  | 'close-start'
  | 'close-shortfall'
  | 'leave'
  | 'stay'
  | 'close-consent'
  | 'close-person'
  | 'close-candidate'
  | 'close-exit'
  | 'to-assets'
  | 'close-form'
  | 'ask-to-exit'
  | 'close-overlay'
  | 'previous-asset'

export function chooseBack(facts: BackFacts): BackStep {
  const { stage, overlay, isRecovering } = facts
  if (facts.isConfirmingStart) return 'close-start'
  if (facts.isShortOfPoints) return 'close-shortfall'
  if (facts.isTimedOut) return 'leave'
  if (facts.isStartingVideo) return 'stay'
  if (facts.isAskingForPictures) return 'close-consent'
  if (stage === 'generation' || facts.hasDelivery) return 'leave'
  if (facts.isPersonOpen) return 'close-person'
  if (facts.isCandidateOpen) return 'close-candidate'
  if (overlay === 'exit' || overlay === 'exit-to-promos') return 'close-exit'
  if (stage === 'language') return facts.hasNoAssets ? 'leave' : 'to-assets'
  if (facts.hasBackedToIntro) return 'leave'
  if (facts.isInteractive && !facts.isBusy) return 'previous-asset'
  if (facts.isFormOpen && !overlay && !isRecovering) return 'close-form'
  if (facts.isBusy) return 'ask-to-exit'
  if (isRecovering) return 'leave'
  if (overlay) return 'close-overlay'
  return facts.hasProduction ? 'ask-to-exit' : 'leave'
}
