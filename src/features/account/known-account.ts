import { computed } from 'vue'
import { steadyStorage } from '@/platform/steady-storage'
import { awaitedAccount, KNOWN_ACCOUNT_KEY } from './awaited-account'
import type { ConsumerProfile } from './consumer-profile'
import { getConsumerLoginIdentity } from './login-identity'

interface KnownAccount {
  name: string
  avatarUrl: string
}

export function keepKnownAccount({ userId, defaultNickname, avatarUrl }: ConsumerProfile): void {
  if (!__PHONE__ || getConsumerLoginIdentity()?.userId !== userId) return
  steadyStorage.set(KNOWN_ACCOUNT_KEY, { name: defaultNickname, avatarUrl: avatarUrl ?? '' } satisfies KnownAccount)
}

function readKnownAccount(): KnownAccount {
  const { name, avatarUrl } = steadyStorage.get<Partial<Record<keyof KnownAccount, unknown>>>(KNOWN_ACCOUNT_KEY) ?? {}
  const text = (value: unknown): string => (typeof value === 'string' ? value : '')
  return { name: text(name), avatarUrl: text(avatarUrl) }
}

export type AwaitedPerson = KnownAccount & { isTrying: boolean }

/** For the screen that a guest would see otherwise. */
export const useAwaitedPerson = () =>
  computed<AwaitedPerson | undefined>(() =>
    awaitedAccount.isAwaited ? { ...readKnownAccount(), isTrying: awaitedAccount.isTrying } : undefined,
  )
