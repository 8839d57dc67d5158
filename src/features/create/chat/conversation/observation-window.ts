import { ageMs, monotonicNowMs } from '@/platform/clock'
import { standingOf } from '../ledger/standing'
import type { PendingTurn } from '../records/pending-turns'

const MINUTE_MS = 60_000
/** How long somebody who asks himself is kept waiting at most. */
export const INTERACTIVE_WINDOW_MS = 5 * MINUTE_MS

/** How much longer the page looks for the answer to a turn. */
export function observationRemaining(turn: PendingTurn, deadline?: number): number {
  if (deadline !== undefined) return Math.max(0, deadline - monotonicNowMs())
  return Math.max(0, windowOf(turn) - ageMs(turn.backgroundGenerationStartedAt ?? turn.createdAt))
}

function windowOf(turn: PendingTurn): number {
  if (turn.observationPreset === 'novel-architect') return 15 * MINUTE_MS
  const isAtWork = standingOf(turn) === 'accepted' || turn.backgroundGenerationStartedAt !== undefined
  return (isAtWork ? 10 : 5) * MINUTE_MS
}

/** The page has looked long enough, for now or for good. */
export class ObservationWindowError extends Error {
  constructor(readonly code: 'chat_observation_window_elapsed' | 'chat_observation_budget_elapsed') {
    super('chat observation window expired')
  }
}

export const budgetSpent = (): Error => new ObservationWindowError('chat_observation_budget_elapsed')
