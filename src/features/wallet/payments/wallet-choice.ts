import { shallowReactive } from 'vue'
import type { WalletProvider } from './payment-capability'
import { chooseUsableMethod, readPaymentMethod, type PaymentMethodOption } from './payment-methods'

/** Asks a buyer by which wallet they pay, where the page itself shows no choice. `PaymentConfirmation` draws it. */
export function createWalletChoice() {
  const state = shallowReactive({ methods: [] as readonly PaymentMethodOption[], method: 'alipay' as WalletProvider })
  let answer: ((method: WalletProvider | null) => void) | undefined

  /** Null: they want none. */
  function settle(method: WalletProvider | null): void {
    state.methods = []
    answer?.(method)
    answer = undefined
  }

  return {
    /** `methods` is empty while nobody is asked. */
    state: state as Readonly<typeof state>,
    ask(methods: readonly PaymentMethodOption[]): Promise<WalletProvider | null> {
      settle(null)
      Object.assign(state, { methods, method: chooseUsableMethod(methods, readPaymentMethod() ?? 'alipay') })
      return new Promise((resolve) => (answer = resolve))
    },
    select: (method: WalletProvider): void => void (state.method = method),
    confirm: (): void => settle(state.method),
    close: (): void => settle(null),
  }
}
