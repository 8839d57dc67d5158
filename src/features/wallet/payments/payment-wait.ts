import { paymentForeground } from './payment-foreground'

interface PaymentWait {
  settle(): void
  /** Answers whoever began it. The payment stays open. */
  giveUp(): void
  /** The caller has gone on without an answer. */
  isGivenUp: boolean
  /** The user has been in the other app. */
  hasLeft: boolean
  returnTimer?: ReturnType<typeof setTimeout>
  /** Other phones always answer once the user is back, Android doesn't. */
  endsOnReturn: boolean
}

const RETURN_MS = 1200
/** An iPhone's wallet speaks as soon as its user is back. One that doesn't may have been paid in all the same. */
const SILENCE_MS = 3000
const LONGEST_MS = 90_000

/** The one payment that is being made in another app. */
let active: PaymentWait | undefined

export const isPaymentOpen = (): boolean => active !== undefined
/** The caller still waits for the wallet, and will ask the server what became of the payment. */
export const isPaymentAwaited = (): boolean => active?.isGivenUp === false
/** A wallet has owed its answer for too long. No other one is opened before the server was asked. */
export const isPaymentOverdue = (): boolean => active?.isGivenUp === true

/**
 * To be called when the server has said how an order stands. A wallet that has owed its answer for too long then holds up no
 * payment any more: the same one can be opened again.
 */
export function dropUnansweredPayment(): void {
  if (active?.isGivenUp) active = undefined
}

/** To be called whenever the app comes to the front or leaves it. */
export function notifyPaymentForeground(isForeground: boolean): void {
  const wait = active
  if (!wait) return
  clearTimeout(wait.returnTimer)
  if (!isForeground) wait.hasLeft = true
  // A wallet that answers right after the return is heard.
  else if (wait.hasLeft) {
    wait.returnTimer = wait.endsOnReturn ? setTimeout(wait.settle, RETURN_MS) : setTimeout(wait.giveUp, SILENCE_MS)
  }
}

paymentForeground.changed = notifyPaymentForeground

/**
 * Opens the other app and gives what it says; `fallback` when it says nothing. The caller is answered after 90 s at most, but the
 * payment stays open until the other app answers, the server has told how the order stands, or the user is back on Android.
 */
export function awaitPaymentCallback<Answer>(
  fallback: Answer,
  endsOnReturn: boolean,
  start: (settle: (answer: Answer) => void) => void,
): Promise<Answer> {
  return new Promise((resolve) => {
    const wait: PaymentWait = {
      endsOnReturn,
      hasLeft: false,
      isGivenUp: false,
      settle: () => settle(fallback),
      giveUp() {
        wait.isGivenUp = true
        resolve(fallback)
      },
    }
    const cap = setTimeout(wait.giveUp, LONGEST_MS)
    const settle = (answer: Answer): void => {
      // Which of two visits to the wallet it speaks of, nobody knows: the one who waits now asks the server.
      if (wait.isGivenUp && active !== wait) active?.settle()
      if (active !== wait) return
      active = undefined
      clearTimeout(cap)
      clearTimeout(wait.returnTimer)
      resolve(answer)
    }
    active = wait
    try {
      start(settle)
    } catch {
      settle(fallback)
    }
  })
}
