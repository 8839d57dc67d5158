import type { AppleCatalog, ApplePackage } from '../../app-store/apple-catalog'
import type { fetchPointOrder } from '../../payments/point-order-checkout'
import { compareOffer, judgeRetryOrder, type RetryOrder } from './retry-order'

/** The failed order that somebody buys again in the phone's own store. */
export interface StoreRetry extends RetryOrder {
  /** What was chosen then, if it is still sold. */
  packageId?: string
  notice: string
}

export function readStoreRetry(
  answer: Awaited<ReturnType<typeof fetchPointOrder>>,
  { environment }: AppleCatalog,
  packages: readonly ApplePackage[],
): StoreRetry {
  const retry = judgeRetryOrder(answer, environment === 'Production' ? 'real' : 'sandbox', true)
  const { order, refusal } = retry
  if (!order || refusal) return { ...retry, notice: refusal }
  const pack = packages.find(({ id }) => id === order.appleProductId)
  if (!pack) return { ...retry, notice: '原积分套餐已下架或暂不可购买，请重新选择。' }
  const isChanged = order.originalPoints !== pack.points
  return { ...retry, packageId: pack.id, notice: isChanged ? compareOffer(order, pack) : '' }
}
