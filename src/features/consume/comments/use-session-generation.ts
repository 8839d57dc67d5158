/*
 * Mirrors the account's session generation in a ref, following it by subscription until the
 * surrounding scope ends.
 */
import { onScopeDispose, ref, type Ref } from 'vue'
import { getAccountState } from '@/features/account/account-state'

/** Grows whenever somebody signs in or out. */
export function useSessionGeneration(): Readonly<Ref<number>> {
  const account = getAccountState()
  const generation = ref(account.getSessionGeneration())
  onScopeDispose(account.subscribe(() => (generation.value = account.getSessionGeneration())))
  return generation
}
