import { shallowReactive } from 'vue'

/**
 * Somebody is signed in on this phone, but their session isn't renewed yet, or can't be. What is shown to guests would ask them to
 * sign in. `runtime/` fills it.
 */
export const awaitedAccount = shallowReactive({
  isAwaited: false,
  isTrying: false,
  /** It takes long, though there is a network: they may as well sign in anew. */
  isLate: false,
  retry: (): void => undefined,
})

/** To wait is all that they can do. */
export const isOnlyAwaited = (): boolean => awaitedAccount.isAwaited && !awaitedAccount.isLate

export function describeAwaited(): string {
  if (awaitedAccount.isLate) return '暂时无法恢复登录'
  return awaitedAccount.isTrying ? '正在恢复登录…' : '网络异常，恢复后自动登录'
}

/** Where the phone keeps what it can say of its owner without asking anybody. It goes with their session. */
export const KNOWN_ACCOUNT_KEY = 'lumo.account.known'
