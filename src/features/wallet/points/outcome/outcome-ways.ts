import { goUp, redirectPage, topPage } from '@/platform/page-host'
import { goCreateFromPoints } from '../go-create'
import { openPointsOutcome, pointsBuyUrl, returnToPointsCenter } from '../points-pages'
import type { OutcomeStep } from './points-outcome-view'
import type { usePointsOutcome } from './use-points-outcome'

/** Where the buttons of one purchase lead, and its way back. */
export function createOutcomeWays(outcome: ReturnType<typeof usePointsOutcome>) {
  const { order, view, actions, refresh, continuationId } = outcome

  const STEPS: Record<OutcomeStep, () => unknown> = {
    refresh,
    cancel: actions.ask,
    resume: actions.resume,
    center: returnToPointsCenter,
    /** A failed order is bought again in its own place. */
    buy() {
      const failedId = order.value?.state === 'failed' ? order.value.orderId : ''
      return redirectPage(topPage(), pointsBuyUrl(failedId, continuationId))
    },
    create: () => goCreateFromPoints(continuationId),
    replacement() {
      const orderId = order.value?.replacementOrderId
      if (orderId) return openPointsOutcome({ orderId, continuationId, from: 'checkout-observation' }, true)
    },
  }

  return {
    step: (step: OutcomeStep): unknown => STEPS[step](),
    /** Nobody who has their points goes back to the purchase. */
    async back(): Promise<void> {
      if (view.value.isSuccess) await returnToPointsCenter()
      else await goUp('/pages/me/points-center')
    },
  }
}
