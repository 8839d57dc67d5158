import { shallowReactive } from 'vue'

/**
 * Somebody is signed in on this phone, but it can't renew their session without a connection. What is shown to guests would
 * ask them to sign in. `runtime/` fills it.
 */
export const awaitedAccount = shallowReactive({
  isAwaited: false,
  isTrying: false,
  retry: (): void => undefined,
})

/** Where the phone keeps what it can say of its owner without asking anybody. It goes with their session. */
export const KNOWN_ACCOUNT_KEY = 'lumo.account.known'
