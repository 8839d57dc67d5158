import { phaseOf, type FlowStage } from './flow-stages'

/** What the page reads again by itself. */
export type PollTask = 'production' | 'video-start' | 'confirmation' | 'assets'
export interface Poll {
  task: PollTask
  afterMs: number
}

export interface PollFacts {
  isActive: boolean
  /** There is a production, and it hasn't ended. */
  isLive: boolean
  isBillingOpen: boolean
  isTimedOut: boolean
  delivery: 'awaiting-content' | 'stored' | undefined
  stage: FlowStage
  isVideoRequested: boolean
  isPreparingAssets: boolean
  /** The server works on no choices any more, and this phone hasn't heard what became of its own. */
  isBatchUnheard: boolean
  status: 'ready' | 'preparing' | 'other'
  hasError: boolean
  /** The server is still at work on something that is shown. */
  isDrawing: boolean
  mayCheckHandoff: boolean
}

const SOON_MS = 5000
const USUAL_MS = 10_000
const SELDOM_MS = 60_000

export function nextPoll(facts: PollFacts): Poll | null {
  const { status, isBillingOpen } = facts
  const phase = phaseOf(facts.stage)
  if (!facts.isActive || !facts.isLive) return null
  if (facts.isTimedOut || facts.delivery || phase === 'video') {
    return facts.delivery !== 'stored' || isBillingOpen ? { task: 'production', afterMs: USUAL_MS } : null
  }
  // A video that was asked for waits for them, and doesn't tell that some were refused.
  const isConfirming = facts.isPreparingAssets && (facts.isBatchUnheard || !facts.isVideoRequested)
  if (phase === 'start' && isConfirming) return { task: 'confirmation', afterMs: SOON_MS }
  if (phase === 'start' && facts.isVideoRequested) return { task: 'video-start', afterMs: SOON_MS }
  const isWaiting = status === 'preparing' || (status === 'ready' && (facts.isDrawing || facts.mayCheckHandoff))
  if (isWaiting && !facts.hasError) return { task: 'assets', afterMs: USUAL_MS }
  return isBillingOpen ? { task: 'production', afterMs: SELDOM_MS } : null
}

/** Whose unsettled step is looked at again. */
export type RecoveryTask = 'asset' | 'preparation' | 'handoff'

export interface RecoveryFacts {
  /** Something else has to end first. */
  isHeldUp: boolean
  isAssetPending: boolean
  isPreparationPending: boolean
  isHandingOver: boolean
}

export function nextRecovery(facts: RecoveryFacts): RecoveryTask | null {
  if (facts.isHeldUp) return null
  if (facts.isAssetPending) return 'asset'
  if (facts.isPreparationPending) return 'preparation'
  return facts.isHandingOver ? 'handoff' : null
}

export const FIRST_RECOVERY_MS = 3000
const LONGEST_RECOVERY_MS = 30_000

/** The longer nothing moves, the less often it is asked about. */
export const nextRecoveryDelay = (delayMs: number, hasMoved: boolean): number =>
  hasMoved ? FIRST_RECOVERY_MS : Math.min(2 * delayMs, LONGEST_RECOVERY_MS)
