import { getConsumerSession } from '@/api/consumer-auth'
import { randomBase36 } from '@/platform/random'
import { beginWait } from './begin-wait'

const LIFETIME_SECONDS = 120

export interface ReceiptSlot<Receipt> {
  /** Gives the key for the address of the page that shows the receipt; "" when nobody is there to own it. */
  issue(receipt: Receipt): string
  /** Hands the receipt out once. Null for another key, another owner, or after two minutes. */
  take(key: string): Receipt | null
  clear(): void
}

export interface ReceiptSlotOptions {
  /** Begins each key, as in "phone-change-". */
  prefix: string
  /** Whose receipt it is, "" for nobody. It then ends with their session. Without this function, anybody with the key sees it. */
  readOwner?: () => string
}

/**
 * Hands what a flow has achieved to the page that shows it. An address can be opened again, and by others: so it carries only a
 * key, and the receipt itself stays in memory. There is one at a time.
 */
export function createReceiptSlot<Receipt>({ prefix, readOwner }: ReceiptSlotOptions): ReceiptSlot<Receipt> {
  let held: { key: string; receipt: Receipt; owner: string | undefined; secondsLeft: () => number } | undefined
  let isListening = false
  const clear = (): void => void (held = undefined)

  function endWithSession(): void {
    if (isListening) return
    isListening = true
    getConsumerSession().subscribe(({ type }) => void (type === 'session_invalidated' && clear()))
  }

  return {
    clear,
    issue(receipt) {
      const owner = readOwner?.()
      if (owner === '') return ''
      if (readOwner) endWithSession()
      const key = `${prefix}${Date.now().toString(36)}-${randomBase36(10)}`
      held = { key, receipt, owner, secondsLeft: beginWait(LIFETIME_SECONDS) }
      return key
    },
    take(key) {
      if (held?.secondsLeft() === 0) clear()
      if (held?.key !== key || held.owner !== readOwner?.()) return null
      const { receipt } = held
      clear()
      return receipt
    },
  }
}
