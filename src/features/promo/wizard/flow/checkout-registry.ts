import { pageStack, topPage, type PageRecord } from '@/platform/page-host'
import { createUuid } from '@/platform/random'

/** A purchase of points that leads back to the wizard. */
export interface PromoCheckout {
  readonly page: PageRecord
  /** The same person is signed in, at the same service. */
  isCurrent(): boolean
  /** Set by the page that sells points. */
  orderId: string
  /** Set once the points are there. */
  isReturning: boolean
}

export interface PromoCheckoutHandle {
  readonly id: string
  dispose(): void
  /** Ends it. True when it has led to points. */
  finish(): boolean
}

const WIZARD = 'pages/trailer/promo-creation'
const checkouts = new Map<string, PromoCheckout>()

/** Null when the wizard isn't on top: nothing could lead back to it. */
export function registerPromoCheckout(isCurrent: () => boolean): PromoCheckoutHandle | null {
  const page = topPage()
  if (page?.route !== WIZARD) return null
  const id = `promo-points-${createUuid()}`
  const checkout: PromoCheckout = { page, isCurrent, orderId: '', isReturning: false }
  checkouts.set(id, checkout)
  return {
    id,
    dispose: () => void checkouts.delete(id),
    finish: () => checkouts.delete(id) && checkout.isReturning && isCurrent(),
  }
}

/** The wizard lies below the page on top: `delta` pages lead back to it. */
function locate(id: string) {
  const checkout = checkouts.get(id)
  if (!checkout?.isCurrent()) return null
  const stack = pageStack()
  const delta = stack.length - 1 - stack.findIndex((page) => page.id === checkout.page.id)
  const isBelow = delta > 0 && delta < stack.length
  return isBelow ? { checkout, delta, route: stack.at(-1)?.route } : null
}

/** For the page that sells points, which notes its order. */
export function findPointsBuyCheckout(id: string): PromoCheckout | null {
  const found = locate(id)
  return found?.route === 'pages/me/points-buy' ? found.checkout : null
}

/** For the page that tells how a purchase went, which leads back. */
export function findPointsSuccessCheckout(id: string, orderId: string) {
  const found = locate(id)
  const isOwn = found?.route === 'pages/me/points-success' && orderId !== '' && found.checkout.orderId === orderId
  return isOwn ? { checkout: found.checkout, delta: found.delta } : null
}
