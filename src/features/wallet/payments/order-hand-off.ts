import { hasPaymentProvider } from '@/platform/wallet-apps'
import type { FundsScope } from './payment-record'
import { readPreparedPayment, WALLETS, type WalletProvider, type WalletWord } from './wallets'

export interface OrderHandOff {
  provider: WalletProvider
  /** What the server has prepared for the wallet. */
  clientAction: unknown
  fundsScope: FundsScope | null
  /** False once the buyer has left, or somebody else is signed in. */
  isActive(): boolean
}

/**
 * Why no wallet was opened. "unprepared", "other-funds": the server has prepared nothing for it, or for other funds than were
 * shown. "missing": this phone lacks it. "busy": another payment is open.
 */
export type HandOffRefusal = 'unprepared' | 'other-funds' | 'left' | 'missing' | 'busy'

/** A wallet's word proves nothing: ask the server what was paid. */
export type HandOffEnd = { word: Exclude<WalletWord, 'busy' | 'unavailable'> } | { refusal: HandOffRefusal }

/** Takes an order to a wallet. */
export async function handOffOrder({
  provider,
  clientAction,
  fundsScope,
  isActive,
}: OrderHandOff): Promise<HandOffEnd> {
  const prepared = readPreparedPayment(provider, clientAction)
  if (!prepared) return { refusal: 'unprepared' }
  if (prepared.fundsScope !== fundsScope) return { refusal: 'other-funds' }
  if (!isActive()) return { refusal: 'left' }
  if (!(await hasPaymentProvider(WALLETS[provider].app))) return { refusal: 'missing' }
  if (!isActive()) return { refusal: 'left' }
  // A wallet that breaks may have been paid in all the same.
  const word = await prepared.open().catch(() => 'maybe-paid' as const)
  if (word === 'busy') return { refusal: 'busy' }
  return word === 'unavailable' ? { refusal: 'missing' } : { word }
}
