import { createOutcomeWays } from '@/features/wallet/points/outcome/outcome-ways'
import { usePointsOutcome } from '@/features/wallet/points/outcome/use-points-outcome'
import { openPointsOutcome, pointsBuyUrl } from '@/features/wallet/points/points-pages'
import { openPage } from '@/platform/page-host'
import type { openBuyerPhone } from './buyer-phone'
import { openPageSetup } from './page-setup'
import { readLine } from './reader'
import type { WalkedPage } from './walked-pages'

/** What somebody wants, and what the pages have told them. */
export interface PointsBuyer {
  /** How often they have wanted points so far. Until they read that those are there, each press is still for the same. */
  wishes: number
  /** The orders of which they have read that the points are there. */
  told: Set<string>
}
export const isContent = ({ wishes, told }: PointsBuyer): boolean => told.size >= wishes
/** They press for points. */
export function wish(buyer: PointsBuyer): void {
  if (isContent(buyer)) buyer.wishes += 1
}
const sellsNothing = (): boolean => false

/** What became of one purchase, with all that it offers. */
export function showReceipt(query: Record<string, string>, { told }: PointsBuyer): WalkedPage {
  const { result, ...page } = openPageSetup(() => {
    const outcome = usePointsOutcome()
    const arrived = () => (outcome.view.value.heading === '积分已到账' ? outcome.orderId : '')
    readLine(arrived, (orderId) => told.add(orderId))
    return outcome
  }, query)
  const { view, actions, isLoaded, order, busyStep } = result
  const { step, back } = createOutcomeWays(result)
  return {
    ...page,
    sells: sellsNothing,
    isPrivate: () => order.value !== null,
    presses() {
      if (actions.isAsking.value) return [actions.cancel, actions.closeQuestion]
      if (!isLoaded.value || busyStep.value) return [back]
      const { primary, secondary, canRefresh } = view.value
      return [
        ...(secondary ? [() => step(secondary.step)] : []),
        ...(canRefresh ? [result.refresh] : []),
        () => step(primary.step),
        back,
      ]
    },
  }
}

/** The points centre, and the list of orders. */
export function showPointsCentre(phone: Awaited<ReturnType<typeof openBuyerPhone>>): WalkedPage {
  async function openNewestOrder(): Promise<void> {
    const newest = (await phone.readBooks()).orders.at(-1)
    if (newest) await openPointsOutcome({ orderId: newest.orderId }, true)
  }
  const nothing = (): void => undefined
  return {
    presses: () => [() => openPage(pointsBuyUrl()), openNewestOrder],
    sells: sellsNothing,
    isPrivate: () => false,
    show: nothing,
    hide: nothing,
    close: nothing,
  }
}
