import { createListeners } from '@/lib/listeners'
import { createDeviceSessionLedger } from './device-session-ledger'

/** "expired" is signed out because the session ended by itself; "guest" is signed out by choice, or never signed in. */
export type AccountMode = 'guest' | 'authenticated' | 'expired'

export type AccountState = ReturnType<typeof createAccountState>

/**
 * Who is signed in, as pages and services see it. The generation grows with every change: note it before a
 * call to the server, and drop the answer when it has grown since.
 */
export function createAccountState() {
  let mode: AccountMode = 'guest'
  let accountId: string | null = null
  let generation = 0
  let redirect: string | null = null
  const listeners = createListeners()
  const devices = createDeviceSessionLedger()

  function change(nextMode: AccountMode, nextAccountId: string | null): void {
    mode = nextMode
    accountId = nextAccountId
    generation += 1
    listeners.tell()
  }

  return {
    getMode: () => mode,
    getAccountId: () => accountId,
    getSessionGeneration: () => generation,
    subscribe: listeners.add,

    login(nextAccountId: string): void {
      devices.addAccount(nextAccountId)
      if (mode !== 'authenticated' || accountId !== nextAccountId) change('authenticated', nextAccountId)
    },
    /** Keeps the redirect: the sign-in page stashes it first and expires the account then. */
    expire: () => change('expired', null),
    logout(): void {
      change('guest', null)
      redirect = null
    },

    /** Remembers the page to open after the next sign-in. */
    stashRedirect(address: string | null | undefined): void {
      if (address?.trim()) redirect = address
    },
    consumeRedirectOnce(): string | null {
      const address = redirect
      redirect = null
      return address
    },

    assertAccountOwnsSession: devices.assertAccountOwnsSession,
    revokeDeviceForAccount: devices.revokeDeviceForAccount,
  }
}

const accountState = createAccountState()

export function getAccountState(): AccountState {
  return accountState
}
