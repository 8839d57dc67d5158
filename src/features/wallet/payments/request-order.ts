import { getConsumerApiClient } from '@/api/consumer-auth'
import { changedAtMs } from '@/api/change-subjects'
import { readAfterChange } from '@/api/read-after-change'
import type { ApiRequestOptions, ApiResponse } from '@/api/request-client'
import { isObjectRecord } from '@/lib/object-record'
import { monotonicNowMs } from '@/platform/clock'
import { orderInAnswer } from './order-payment'

type Wire = Readonly<Record<string, unknown>>

/** How the server has last said that each order stands, when it was changed here. */
const standings = new Map<unknown, string>()
let newestId: unknown
/** When the server has last answered a change. What was asked since may have been lost. */
let answeredAtMs = -Infinity

const standingOf = ({ state, paymentId, paymentState }: Wire): string =>
  JSON.stringify([state, paymentId, paymentState])

/** Everything about orders is asked for here: a read that follows a change knows of it, and comes at once if it can. */
export async function requestOrder(path: string, options: ApiRequestOptions = {}): Promise<ApiResponse> {
  const client = getConsumerApiClient()
  if (!options.method) {
    return readAfterChange(
      path,
      (reading) => client.request(path, { ...options, ...reading }),
      ({ data }) => answeredAtMs >= changedAtMs(path) && isUpToDate(data),
    )
  }
  const reply = await client.request(path, options)
  const order = orderInAnswer(reply.data)
  if (isObjectRecord(order) && order.orderId) {
    standings.set(order.orderId, standingOf(order))
    newestId = order.orderId
    answeredAtMs = monotonicNowMs()
  }
  return reply
}

function isUpToDate(answer: unknown): boolean {
  const reply = orderInAnswer(answer)
  if (!isObjectRecord(reply)) return false
  const orders = (Array.isArray(reply.items) ? reply.items : [reply]).filter(isObjectRecord)
  const hasNewest = !reply.items || orders.some(({ orderId }) => orderId === newestId)
  return hasNewest && orders.every((order) => [undefined, standingOf(order)].includes(standings.get(order.orderId)))
}
