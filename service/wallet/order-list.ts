import { Refusal, success } from '../replies'

/** One page of orders, the newest first. It begins after the order that the cursor names, also if newer ones have come since. */
export function answerOrders<Order extends { orderId: string; createdAtMs: number }>(
  orders: readonly Order[],
  { searchParams }: URL,
  describe: (order: Order) => object,
): Response {
  const sorted = [...orders].sort((one, other) => other.createdAtMs - one.createdAtMs)
  const cursor = searchParams.get('cursor')
  const start = cursor === null ? 0 : sorted.findIndex(({ orderId }) => orderId === cursor) + 1
  if (cursor !== null && start === 0) throw new Refusal(422, 'invalid_cursor', '列表已更新')
  const items = sorted.slice(start, start + Number(searchParams.get('limit') ?? 20))
  const hasMore = start + items.length < sorted.length
  return success({ items: items.map(describe), nextCursor: hasMore ? items.at(-1)?.orderId : null })
}

export function requireOwnOrder<Order extends { orderId: string; ownerId: string }>(
  orders: readonly Order[],
  ownerId: string,
  orderId = '',
): Order {
  const order = orders.find((one) => one.orderId === decodeURIComponent(orderId) && one.ownerId === ownerId)
  if (!order) throw new Refusal(404, 'order_not_found', '订单不存在')
  return order
}
