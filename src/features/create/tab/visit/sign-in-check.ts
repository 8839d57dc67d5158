import { readonly, shallowRef } from 'vue'
import type { SessionRestoreState } from '@/api/consumer-auth'

export type SignInState = 'checking' | SessionRestoreState['state']

interface SignInCheckOptions {
  hasSession(): boolean
  waitForStartup(): Promise<void>
  restore(): Promise<Pick<SessionRestoreState, 'state'>>
  /** Whether the page is still in the epoch that the check began in. */
  isCurrent(epoch: number): boolean
}

/** Finds out for a page whether anybody is signed in, and restores the session when the phone only has its key. */
export function useSessionAuthState({ hasSession, waitForStartup, restore, isCurrent }: SignInCheckOptions) {
  const state = shallowRef<SignInState>(hasSession() ? 'authenticated' : 'checking')
  let running: { epoch: number; result: Promise<boolean> } | undefined
  let restoring: ReturnType<typeof restore> | undefined
  let latest = 0

  /** All checks share one restore: a key can be exchanged only once. */
  function restoreOnce(): ReturnType<typeof restore> {
    restoring ??= Promise.resolve()
      .then(restore)
      .finally(() => (restoring = undefined))
    return restoring
  }

  async function check(epoch: number, number: number): Promise<boolean> {
    const isWanted = (): boolean => number === latest && isCurrent(epoch)
    state.value = 'checking'
    let found: SignInState = 'authenticated'
    try {
      await waitForStartup()
      if (!isWanted()) return false
      if (!hasSession()) found = (await restoreOnce()).state
    } catch {
      found = 'retryable'
    }
    if (!isWanted()) return false
    state.value = found
    return found === 'authenticated'
  }

  return {
    state: readonly(state),
    /** True when somebody is signed in. */
    ensure(epoch: number): Promise<boolean> {
      if (running?.epoch === epoch) return running.result
      latest += 1
      const own = { epoch, result: check(epoch, latest) }
      running = own
      void own.result.finally(() => {
        if (running === own) running = undefined
      })
      return own.result
    },
    /** The session has ended: a check that is under way no longer counts. */
    invalidate(): void {
      latest += 1
      running = undefined
      state.value = 'anonymous'
    },
  }
}
