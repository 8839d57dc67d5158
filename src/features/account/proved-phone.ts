import { beginWait } from './begin-wait'

/** Whoever opens the same window later may be somebody else. */
const KEPT_SECONDS = 20 * 60

let proved: { phone: string; readSecondsLeft: () => number } | null = null

/**
 * The number that a guest has just proved with a code, as people in mainland China type it. The next form that asks for it has it
 * filled in. It is kept in memory only.
 */
export const readProvedPhone = (): string => (proved && proved.readSecondsLeft() > 0 ? proved.phone : '')

export function noteProvedPhone(phoneE164: string): void {
  proved = { phone: phoneE164.replace(/^\+86/, ''), readSecondsLeft: beginWait(KEPT_SECONDS) }
}

export function forgetProvedPhone(): void {
  proved = null
}
