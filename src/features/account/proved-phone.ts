import { monotonicNowMs } from '@/platform/clock'

/** Whoever opens the same window later may be somebody else. */
const KEPT_MS = 20 * 60_000

let proved: { phone: string; atMs: number } | null = null

/**
 * The number that a guest has just proved with a code, as people in mainland China type it. The next form that asks for it has it
 * filled in. It is kept in memory only.
 */
export const readProvedPhone = (): string => (proved && monotonicNowMs() - proved.atMs < KEPT_MS ? proved.phone : '')

export function noteProvedPhone(phoneE164: string): void {
  proved = { phone: phoneE164.replace(/^\+86/, ''), atMs: monotonicNowMs() }
}

export function forgetProvedPhone(): void {
  proved = null
}
