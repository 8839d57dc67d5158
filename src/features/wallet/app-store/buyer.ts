import { assertConsumerScope, captureConsumerScope, type ConsumerServiceScope } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { captureSessionCurrency } from '@/features/account/session-currency'

/** Who buys, and from which service. Nothing is paid, settled or shown for anybody else. */
export interface AppleBuyer {
  scope: ConsumerServiceScope
  accountId: string
  /** Fails once somebody else is signed in, or the app talks to another service. Ask it after each wait. */
  assert(): void
}

export function captureBuyer(): AppleBuyer {
  const scope = captureConsumerScope()
  const accountId = getConsumerLoginIdentity()?.userId
  const isSame = captureSessionCurrency()
  const assert = (): void => {
    assertConsumerScope(scope)
    if (!accountId || !isSame()) throw new Error('账号已切换，请重新进入积分购买')
  }
  assert()
  return { scope, accountId: accountId ?? '', assert }
}
