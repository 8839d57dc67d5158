import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { createListeners } from '@/lib/listeners'

/** Whose inbox it is; '' when nobody is signed in. Each session has one of its own. */
export function inboxAccountKey(): string {
  const account = getAccountState()
  const accountId = account.getMode() === 'authenticated' && account.getAccountId()
  return accountId ? JSON.stringify([accountId, account.getSessionGeneration()]) : ''
}

/** The same, but '' unless session, account and identity agree on who is signed in. Pages and badge ask under this one. */
export function notificationAccountKey(): string {
  const accountId = getAccountState().getAccountId()
  const isWhole = getConsumerSession().getAccessToken() && getConsumerLoginIdentity()?.userId === accountId
  return isWhole ? inboxAccountKey() : ''
}

/** What the server has confirmed as read. */
export interface ConfirmedRead {
  /** Of a conversation. */
  conversationId?: string
  throughSequence?: number
  /** Of a notification. */
  notificationId?: string
  readAt?: string
}

/** Tells of confirmed reads, as long as the same person is signed in who has read. */
export function createReadConfirmBus() {
  const listeners = createListeners<[accountKey: string, read: ConfirmedRead]>()
  return {
    subscribe: listeners.add,
    confirm(keyBefore: string, keyAfter: string, read: ConfirmedRead = {}): void {
      if (keyBefore && keyBefore === keyAfter) listeners.tell(keyAfter, read)
    },
  }
}

export const notificationReadBus = createReadConfirmBus()
export const conversationReadBus = createReadConfirmBus()
