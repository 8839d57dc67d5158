import { getConsumerApiClient } from '@/api/consumer-auth'
import { createLastAnswer, readAfterChange } from '@/api/read-after-change'
import type { ApiRequestOptions, ApiResponse } from '@/api/request-client'
import { isObjectRecord } from '@/lib/object-record'
import { orderInAnswer } from './order-payment'

type Wire = Readonly<Record<string, unknown>>

/** How the server has last said that each order stands, when it was changed here. */
const standings = new Map<unknown, string>()
const last = createLastAnswer<unknown>('/api/v1/payments')

/** An order that the server has made or changed, by its answer. */
export const noteOrder = (orderId: unknown): void => last.note(orderId)

const standingOf = ({ state, paymentId, paymentState }: Wire): string =>
  JSON.stringify([state, paymentId, paymentState])

/** Everything about orders is asked for here: a read that follows a change knows of it, and comes at once if it can. */
export async function requestOrder(path: string, options: ApiRequestOptions = {}): Promise<ApiResponse> {
  const client = getConsumerApiClient()
  if (!options.method) {
    return readAfterChange(
      path,
      (reading) => client.request(path, { ...options, ...reading }),
      ({ data }) => last.isKnown((orderId) => isShown(orderId, data)),
    )
  }
  const reply = await client.request(path, options)
  const order = orderInAnswer(reply.data)
  if (isObjectRecord(order) && order.orderId) {
    standings.set(order.orderId, standingOf(order))
    noteOrder(order.orderId)
  }
  return reply
}

/** Nothing for another order. A list that lacks the last one is an older one, or of another kind. */
function isShown(changedId: unknown, answer: unknown): boolean | undefined {
  const reply = orderInAnswer(answer)
  if (!isObjectRecord(reply)) return false
  const orders = (Array.isArray(reply.items) ? reply.items : [reply]).filter(isObjectRecord)
  const isAsItStands = orders.every((order) => [undefined, standingOf(order)].includes(standings.get(order.orderId)))
  const hasLast = orders.some(({ orderId }) => orderId === changedId)
  return isAsItStands && (hasLast || (reply.items ? false : undefined))
}
