import { ageMs } from '@/platform/clock'
import type { ConsumerProfile } from '../consumer-profile'
import { readSessionOwner } from '../session-currency'

/** Those who have registered with a code have no password yet. */
export type PasswordState = 'configured' | 'not_configured' | 'unavailable'

export interface SecurityFacts {
  maskedPhone: string
  passwordState: PasswordState
}

const FRESH_MS = 60_000

let held: { owner: string; facts: SecurityFacts; readAtMs: number } | undefined

/** What the pages about phone and password know of each other, so that the next one needn't wait. Never stored. */
export const accountSecuritySnapshot = {
  read(): { facts: SecurityFacts; isFresh: boolean } | null {
    if (!held || held.owner !== readSessionOwner()) return null
    return { facts: held.facts, isFresh: ageMs(held.readAtMs) < FRESH_MS }
  },
  write(facts: SecurityFacts): void {
    const owner = readSessionOwner()
    if (owner) held = { owner, facts, readAtMs: Date.now() }
  },
  clear(): void {
    held = undefined
  },
}

export function securityFactsOf({ maskedPhone, passwordConfigured }: ConsumerProfile): SecurityFacts {
  const known = passwordConfigured ? 'configured' : 'not_configured'
  return { maskedPhone: maskedPhone.trim(), passwordState: passwordConfigured === undefined ? 'unavailable' : known }
}
