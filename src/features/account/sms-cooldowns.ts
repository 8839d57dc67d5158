import { serverNowMs } from '@/platform/clock'

/** Phone numbers are compared by their digits, however they were typed. */
export function normalizePhone(phone: string): string {
  return phone.replace(/[^0-9]/g, '')
}

/** Whole seconds until a moment of the server's time; 0 once it has come. */
export function secondsUntil(endTimeMs: number): number {
  return Math.max(0, Math.ceil((endTimeMs - serverNowMs()) / 1000))
}

export interface SmsCooldowns {
  start(phone: string, seconds: number): void
  /** Whole seconds until the phone may ask for a code again; 0 when it may now. */
  remainingSeconds(phone: string): number
}

export function createSmsCooldowns(): SmsCooldowns {
  const endTimes = new Map<string, number>()
  return {
    start(phone, seconds) {
      const digits = normalizePhone(phone)
      if (digits) endTimes.set(digits, serverNowMs() + seconds * 1000)
    },
    remainingSeconds: (phone) => secondsUntil(endTimes.get(normalizePhone(phone)) ?? 0),
  }
}

/** Until when the service sends no further code, as far as this phone has asked for one since its start. */
export const smsWaits = {
  byPhone: createSmsCooldowns(),
  /** For a new password of whoever is signed in. */
  passwordEndMs: 0,
}
