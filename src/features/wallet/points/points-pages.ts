import { findPointsBuyCheckout } from '@/features/promo/wizard/flow/checkout-registry'
import { withQuery } from '@/lib/query'
import { goBack, goUp, openPage, pageStack, redirectPage, topPage, type NavigationOutcome } from '@/platform/page-host'

const BUY = '/pages/me/points-buy'
const OUTCOME = '/pages/me/points-success'
const CENTER = '/pages/me/points-center'

export const pointsBuyUrl = (retryOrderId = '', continuationId = ''): string =>
  withQuery(BUY, { retryOrderId, continuationId })

export const leavePointsBuy = (): Promise<NavigationOutcome> => goUp(CENTER)

/** Whether this page was opened from the points centre. Orders that were looked at on the way don't count. */
export function hasPointsCenterBelow(): boolean {
  const below = pageStack()
    .slice(0, -1)
    .map(({ route }) => `/${route}`)
    .filter((route) => route !== OUTCOME)
    .at(-1)
  return below === CENTER || below === '/pages/me/points-detail'
}

interface OutcomeQuery {
  orderId: string
  /** What the points are for. */
  continuationId?: string
  /** Only looks: the provider isn't asked. */
  from?: 'points-records' | 'checkout-observation'
}

/** Takes the place of the purchase, unless it is opened above it. */
export function openPointsOutcome(query: OutcomeQuery, isAbove = false): Promise<NavigationOutcome> {
  const checkout = findPointsBuyCheckout(query.continuationId ?? '')
  if (checkout) checkout.orderId = query.orderId
  return isAbove ? openPage(OUTCOME, { ...query }) : redirectPage(topPage(), OUTCOME, { ...query })
}

/** Down to the points centre that lies below, or else to a new one. */
export async function returnToPointsCenter(): Promise<void> {
  const page = topPage()
  const below = pageStack()
    .slice(0, -1)
    .map(({ route }) => `/${route}`)
  const place = below.lastIndexOf(CENTER)
  const isBack = place >= 0 && (await goBack(below.length - place)).ok
  if (!isBack) await redirectPage(page, CENTER)
}
