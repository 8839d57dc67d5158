import { shallowReactive } from 'vue'
import { isRefusal, isStillAtIt } from '@/api/api-client-error'
import { paymentNews } from './payment-wait'

let newsCount = 0
paymentNews.add(() => void (newsCount += 1))

/** The orders for which a wallet was opened, with the news there had been when the server last knew of no end. */
const openedOrders = new Map<string, { knownNews: number }>()
const UNASKED = -1

export const noteWalletOpened = (orderId: string): void => void openedOrders.set(orderId, { knownNews: UNASKED })
export const noteOrderEnded = (orderId: string): void => void openedOrders.delete(orderId)
export const hasOpenedWallet = (orderId: string): boolean => openedOrders.has(orderId)
/** It may have been paid since the server last answered, so no wallet is opened for it before the server has answered again. */
export const isInDoubt = (orderId: string): boolean => (openedOrders.get(orderId)?.knownNews ?? newsCount) !== newsCount

/** Orders whose last check has failed. They only change words and which button is red: nobody is kept from paying or cancelling. */
const failedChecks = shallowReactive(new Set<string>())

/** Whether an order that waits for its payment may have been paid all the same. */
export const mayBePaid = (orderId: string): boolean => failedChecks.has(orderId)

/** Each check of an order goes through here. Its answer says nothing of a wallet that was opened after it was sent. */
export async function noteCheck<Answer>(orderId: string, check: () => Promise<Answer>): Promise<Answer> {
  const opened = openedOrders.get(orderId)
  const knownNews = newsCount
  try {
    const answer = await check()
    if (opened) opened.knownNews = knownNews
    if ((openedOrders.get(orderId) ?? opened) === opened) failedChecks.delete(orderId)
    return answer
  } catch (error) {
    // The same check may still be at work: nobody knows then what it will find.
    if (!isRefusal(error) || isStillAtIt(error)) failedChecks.add(orderId)
    throw error
  }
}
