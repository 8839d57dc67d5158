import { captureSessionCurrency } from '@/features/account/session-currency'
import { ageMs } from '@/platform/clock'
import { hasOpenedWallet, isInDoubt, noteCheck, noteOrderEnded, noteWalletOpened } from './order-checks'
import { isPaymentOpen, paymentNews } from './payment-wait'
import { createPollWindow } from './poll-window'

/** How an order stands. As long as it hasn't ended, it may still be paid. */
export interface OrderStanding<Outcome> {
  outcome: Outcome
  hasEnded: boolean
}

export interface AppPayment<Outcome> {
  orderId: string
  /** Asks the server. Fails while it can't be asked. */
  ask(): Promise<OrderStanding<Outcome>>
  /** Prepares and opens the wallet. Null once it was open, also if it reports a failure; else why it wasn't. */
  open(): Promise<OrderStanding<Outcome> | null>
  /** Hears the end, once, if the first answer didn't know it. Null: the order's own page tells it. */
  ended: ((outcome: Outcome) => void) | null
}

/** How long its page hears of an order that somebody may still be paying. */
const FOLLOW_MS = 15 * 60_000

/** Orders whose page was answered before the server knew an end, with what stops that. */
const followed = new Map<string, () => void>()

async function askServer<Outcome>({ orderId, ask }: AppPayment<Outcome>): Promise<OrderStanding<Outcome>> {
  const standing = await noteCheck(orderId, ask)
  if (standing.hasEnded) noteOrderEnded(orderId)
  return standing
}

/** Asks for a minute, and again at all news. */
function follow<Outcome>(payment: AppPayment<Outcome>, ended: (outcome: Outcome) => void, isSameBuyer: () => boolean) {
  const { orderId } = payment
  const startedAtMs = Date.now()
  const polls = createPollWindow(look)
  const ignoreNews = paymentNews.add(() => {
    const asked = look()
    if (ageMs(startedAtMs) < FOLLOW_MS) polls.start()
    // Who was away for longer is told, too.
    else void asked.then(stop)
  })
  function stop(): void {
    polls.stop()
    ignoreNews()
    if (isFollowed()) followed.delete(orderId)
  }
  const isFollowed = (): boolean => followed.get(orderId) === stop

  /** True while it is worth another look. */
  async function look(): Promise<boolean> {
    if (!isSameBuyer()) stop()
    else if (!isPaymentOpen()) {
      const standing = await askServer(payment).catch(() => null)
      if (!isSameBuyer()) stop()
      if (standing?.hasEnded && isFollowed()) {
        stop()
        ended(standing.outcome)
        // The order may be looked at on a page of its own.
        paymentNews.tell()
      }
    }
    return isFollowed()
  }

  followed.set(orderId, stop)
  polls.start()
}

/**
 * The one way to a wallet. It gives how the order stands soon after its buyer is back, and tells `ended` later if that was no end.
 * An order that may have been paid meanwhile isn't opened again before the server has answered. Null: somebody else is signed in.
 * Fails as `ask` does.
 */
export async function payInApp<Outcome>(payment: AppPayment<Outcome>): Promise<Outcome | null> {
  const { orderId, open, ended } = payment
  const isSameBuyer = captureSessionCurrency()
  // The last page that tried is told.
  followed.get(orderId)?.()
  let hasEnded = false
  try {
    let standing = isInDoubt(orderId) ? await askServer(payment) : null
    if (!standing?.hasEnded && isSameBuyer()) {
      standing = await open()
      if (!standing) {
        noteWalletOpened(orderId)
        if (isSameBuyer()) standing = await askServer(payment)
      }
    }
    hasEnded = standing?.hasEnded === true
    return isSameBuyer() && standing ? standing.outcome : null
  } finally {
    if (!hasEnded && ended && hasOpenedWallet(orderId) && isSameBuyer()) follow(payment, ended, isSameBuyer)
  }
}
