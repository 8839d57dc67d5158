import { beginWait } from './begin-wait'

/** Phone numbers are compared by their digits, however they were typed. */
export function normalizePhone(phone: string): string {
  return phone.replace(/[^0-9]/g, '')
}

export interface SmsCooldowns {
  start(phone: string, seconds: number): void
  /** Whole seconds until the phone may ask for a code again; 0 when it may now. */
  remainingSeconds(phone: string): number
}

export function createSmsCooldowns(): SmsCooldowns {
  const waits = new Map<string, () => number>()
  return {
    start(phone, seconds) {
      const digits = normalizePhone(phone)
      if (digits) waits.set(digits, beginWait(seconds))
    },
    remainingSeconds: (phone) => waits.get(normalizePhone(phone))?.() ?? 0,
  }
}

/** For how long the service sends no further code, as far as this phone has asked for one since its start. */
export const smsWaits = {
  byPhone: createSmsCooldowns(),
}
