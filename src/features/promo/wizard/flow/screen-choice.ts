import { phaseOf, stageBefore, type FlowStage } from './flow-stages'

/** Each stage has a screen of its own. */
export type FlowScreen =
  | Exclude<FlowStage, 'unplaced'>
  | 'intro'
  | 'delivery'
  | 'timed-out'
  | 'form'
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
  const laterStage = stage === 'unplaced' || stage === 'assets' ? null : stage
  const hasBegun = !facts.hasBackedToIntro && (hasProduction || facts.isEntering)
  if (!isRecovering && !isTimedOut && !laterStage && !delivery && !hasBegun) return 'intro'
  if (!isRecovering && delivery && !(isTimedOut && delivery !== 'stored')) return 'delivery'
  if (isTimedOut) return 'timed-out'
  if (laterStage) return laterStage
  if (!hasProduction || !facts.isReady || !facts.isPresented) return 'preparing'
  return facts.isFormOpen ? 'form' : 'assets'
}

export type Overlay = '' | 'create' | 'exit' | 'exit-to-promos'

/** What lies open, and what goes on, when somebody wants to go back. */
export interface BackFacts {
  isTimedOut: boolean
  hasDelivery: boolean
  isStartingVideo: boolean
  stage: FlowStage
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

export type BackStep = 'leave' | 'stay' | 'stage-before' | 'close-form' | 'ask-to-exit' | 'previous-asset'

/** Where the way back leads when nothing lies over the wizard. */
export function chooseBack(facts: BackFacts): BackStep {
  const { stage, isRecovering } = facts
  if (facts.isTimedOut) return 'leave'
  if (facts.isStartingVideo) return 'stay'
  if (facts.hasDelivery) return 'leave'
  if (phaseOf(stage) !== 'assets') {
    const before = stageBefore(stage)
    return before === null || (before === 'assets' && facts.hasNoAssets) ? 'leave' : 'stage-before'
  }
  if (facts.hasBackedToIntro) return 'leave'
  if (facts.isInteractive && !facts.isBusy) return 'previous-asset'
  if (facts.isFormOpen && !isRecovering) return 'close-form'
  if (facts.isBusy) return 'ask-to-exit'
  if (isRecovering) return 'leave'
  return facts.hasProduction ? 'ask-to-exit' : 'leave'
}
