import { captureOwnerScope } from '@/features/account/owner-scope'

/** Whose money it is, at one service. */
export interface WithdrawalIdentity {
  readonly ownerId: string
  readonly serviceScope: string
  /** False once somebody has signed in or out, or the app talks to another service. */
  current(): boolean
}

/** Null when nobody is signed in, or the app is on its way to another service. */
export function captureWithdrawalIdentity(): WithdrawalIdentity | null {
  try {
    const { userId: ownerId, serviceScope, current } = captureOwnerScope()
    return ownerId ? { ownerId, serviceScope, current } : null
  } catch {
    return null
  }
}
