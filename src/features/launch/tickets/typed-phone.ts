import { phoneE164Of } from '@/features/account/credential-rules'

/** Hardly anybody in mainland China types their country's code. */
export function typedPhoneE164(phone: string): string {
  const number = phone.replace(/[\s-]/g, '')
  return /^1\d{10}$/.test(number) ? phoneE164Of(number) : number
}
