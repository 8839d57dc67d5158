import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import type { PointPackage } from './point-packages'

/** What was bought, for its receipt while the server can't be asked. Lasts as long as the app runs. */
export type PlacedOrder = Pick<PointPackage, 'points' | 'amountMinor'>

const placedOrders = new Map<string, PlacedOrder>()
/** Nobody else reads of it. */
const keyOf = (orderId: string): string => JSON.stringify([getConsumerLoginIdentity()?.userId, orderId])

export const notePlacedOrder = (orderId: string, { points, amountMinor }: PlacedOrder): void =>
  void placedOrders.set(keyOf(orderId), { points, amountMinor })
export const findPlacedOrder = (orderId: string): PlacedOrder | null => placedOrders.get(keyOf(orderId)) ?? null
