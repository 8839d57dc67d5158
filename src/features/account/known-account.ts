import { computed } from 'vue'
import { steadyStorage } from '@/platform/steady-storage'
import { awaitedAccount, describeAwaited, isOnlyAwaited, KNOWN_ACCOUNT_KEY } from './awaited-account'
import type { ConsumerProfile } from './consumer-profile'
import { getConsumerLoginIdentity } from './login-identity'

export interface KnownAccount {
  userId: string
  name: string
  avatarUrl: string
}

export function keepKnownAccount({ userId, defaultNickname, avatarUrl }: ConsumerProfile): void {
  if (!__PHONE__ || getConsumerLoginIdentity()?.userId !== userId) return
  const known: KnownAccount = { userId, name: defaultNickname.trim(), avatarUrl: avatarUrl?.trim() ?? '' }
  steadyStorage.set(KNOWN_ACCOUNT_KEY, known)
}

/** What the phone knows of its owner before the server has told; empty texts when it knows nothing. */
export function readKnownAccount(): KnownAccount {
  const stored = steadyStorage.get<Partial<Record<keyof KnownAccount, unknown>>>(KNOWN_ACCOUNT_KEY) ?? {}
  const text = (value: unknown): string => (typeof value === 'string' ? value : '')
  return { userId: text(stored.userId), name: text(stored.name), avatarUrl: text(stored.avatarUrl) }
}

export interface AwaitedPerson extends Omit<KnownAccount, 'userId'> {
  line: string
  isTrying: boolean
  /** They can only wait; otherwise they may sign in anew. */
  waits: boolean
}

/** For the screen that a guest would see otherwise. */
export const useAwaitedPerson = () =>
  computed<AwaitedPerson | undefined>(() =>
    awaitedAccount.isAwaited
      ? { ...readKnownAccount(), line: describeAwaited(), isTrying: awaitedAccount.isTrying, waits: isOnlyAwaited() }
      : undefined,
  )
