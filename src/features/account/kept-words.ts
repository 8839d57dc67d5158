import { getAccountState } from './account-state'

export interface KeptWords<Words> {
  /** What the present user was writing here. */
  read(place?: string): Words | undefined
  keep(words: Words, place?: string): void
  forget(place?: string): void
}

/**
 * A session may end in the middle of a sentence. What its owner was writing waits for them in memory, and goes once they sign out
 * themselves.
 */
export function createKeptWords<Words>(): KeptWords<Words> {
  const account = getAccountState()
  const kept = new Map<string, Words>()
  const keyOf = (place: string): string => JSON.stringify([account.getAccountId(), place])
  account.subscribe(() => void (account.getMode() === 'guest' && kept.clear()))

  return {
    read: (place = '') => kept.get(keyOf(place)),
    keep: (words, place = '') => void (account.getAccountId() && kept.set(keyOf(place), words)),
    forget: (place = '') => void kept.delete(keyOf(place)),
  }
}
