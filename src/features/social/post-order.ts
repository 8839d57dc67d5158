/*
 * Posts a flat record of strings as JSON and hands back the answer's data as unknown, so callers
 * must check its shape.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'

export async function postOrder(path: string, order: Record<string, string>): Promise<unknown> {
  const { data } = await getConsumerApiClient().request(path, { method: 'POST', body: JSON.stringify(order) })
  return data
}
