/**
 * Keeps in memory which device session belongs to which account, and decides whether an account
 * may revoke one. Adding an account gives it two sessions, a current one and another. A revocation
 * passes the ownership check first, then refuses the current session, and only then deletes the
 * entry.
 */
interface KnownSession {
  accountId: string
  isCurrent: boolean
}

export type OwnershipCheck = { ok: true } | { ok: false; reasonCode: 'missing' | 'account_mismatch' }
export type RevokeCheck = OwnershipCheck | { ok: false; reasonCode: 'current' }

/** What this process knows about the device sessions of the accounts that signed in during its life. */
export function createDeviceSessionLedger() {
  const knownAccounts = new Set<string>()
  const sessions = new Map<string, KnownSession>()

  function assertAccountOwnsSession(accountId: string, sessionId: string): OwnershipCheck {
    const session = sessions.get(sessionId)
    if (!session) return { ok: false, reasonCode: 'missing' }
    return session.accountId === accountId ? { ok: true } : { ok: false, reasonCode: 'account_mismatch' }
  }

  return {
    addAccount(accountId: string): void {
      // Without this, adding the account again would bring back a session that was revoked.
      if (knownAccounts.has(accountId)) return
      knownAccounts.add(accountId)
      sessions.set(`${accountId}-current`, { accountId, isCurrent: true })
      sessions.set(`${accountId}-other`, { accountId, isCurrent: false })
    },
    assertAccountOwnsSession,
    revokeDeviceForAccount(accountId: string, sessionId: string): RevokeCheck {
      const ownership = assertAccountOwnsSession(accountId, sessionId)
      if (!ownership.ok) return ownership
      if (sessions.get(sessionId)?.isCurrent) return { ok: false, reasonCode: 'current' }
      // From here on the same id is answered with "missing".
      sessions.delete(sessionId)
      return { ok: true }
    },
  }
}
