import { computed, shallowReactive } from 'vue'
import { steadyStorage } from '@/platform/steady-storage'
import type { ConsumerProfile } from './consumer-profile'
import { getConsumerLoginIdentity } from './login-identity'

/**
 * Somebody is signed in on this phone, but it can't renew their session without a connection. What is shown to guests would
 * ask them to sign in. `runtime/` fills it.
 */
export const awaitedAccount = shallowReactive({
  isAwaited: false,
  isTrying: false,
  retry: (): void => undefined,
})

const KEY = 'lumo.account.known'

interface KnownAccount {
  name: string
  avatarUrl: string
}

/** What the phone can say of its owner without asking anybody. It goes with their session. */
export function keepKnownAccount({ userId, defaultNickname, avatarUrl }: ConsumerProfile): void {
  if (!__PHONE__ || getConsumerLoginIdentity()?.userId !== userId) return
  steadyStorage.set(KEY, { name: defaultNickname, avatarUrl: avatarUrl ?? '' } satisfies KnownAccount)
}

export const forgetKnownAccount = (): void => steadyStorage.remove(KEY)

function readKnownAccount(): KnownAccount {
  const { name, avatarUrl } = steadyStorage.get<Partial<Record<keyof KnownAccount, unknown>>>(KEY) ?? {}
  const text = (value: unknown): string => (typeof value === 'string' ? value : '')
  return { name: text(name), avatarUrl: text(avatarUrl) }
}

export type AwaitedPerson = KnownAccount & { isTrying: boolean }

/** For the screen that a guest would see otherwise. */
export const useAwaitedPerson = () =>
  computed<AwaitedPerson | undefined>(() =>
    awaitedAccount.isAwaited ? { ...readKnownAccount(), isTrying: awaitedAccount.isTrying } : undefined,
  )
