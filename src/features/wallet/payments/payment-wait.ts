import { createListeners } from '@/lib/listeners'
import { paymentRuntime } from '@/platform/wallet-apps'
import { paymentForeground } from './payment-foreground'

interface PaymentWait {
  /** The user has been in the other app. */
  hasLeft: boolean
  /** Ends it without an answer. */
  giveUp(): void
  timer: ReturnType<typeof setTimeout>
}

/** An iPhone's wallet speaks as soon as its user is back; Android's may never do. */
const RETURN_MS = 3000
const ANDROID_RETURN_MS = 1200
/** For an app that never came to the front. */
const LONGEST_MS = 90_000

/** The one stay in another app that takes payments. */
let active: PaymentWait | undefined

/** Covered pages haven't been left, and nobody opens a second app. */
export const isPaymentOpen = (): boolean => active !== undefined

/** Somebody may have paid: the app came to the front once more, an answer came late, or an order has ended. */
export const paymentNews = createListeners()

/** To be called whenever the app comes to the front or leaves it. */
export function notifyPaymentForeground(isForeground: boolean): void {
  const wait = active
  if (!wait) {
    if (isForeground) paymentNews.tell()
    return
  }
  if (!isForeground) {
    clearTimeout(wait.timer)
    wait.hasLeft = true
  } else if (wait.hasLeft) {
    // An app that answers right after the return is heard.
    clearTimeout(wait.timer)
    wait.timer = setTimeout(wait.giveUp, paymentRuntime() === 'android' ? ANDROID_RETURN_MS : RETURN_MS)
  }
}

paymentForeground.changed = notifyPaymentForeground

/** Opens the other app and gives what it says; `fallback` when its user is back and it says nothing. */
export function awaitPaymentCallback<Answer>(
  fallback: Answer,
  start: (settle: (answer: Answer) => void) => void,
): Promise<Answer> {
  return new Promise((resolve) => {
    const giveUp = (): void => settle(fallback)
    const wait: PaymentWait = { giveUp, hasLeft: false, timer: setTimeout(giveUp, LONGEST_MS) }
    function settle(answer: Answer): void {
      if (active !== wait) return paymentNews.tell()
      active = undefined
      clearTimeout(wait.timer)
      resolve(answer)
    }
    active = wait
    try {
      start(settle)
    } catch {
      giveUp()
    }
  })
}
