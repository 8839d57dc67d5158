import { phoneE164Of } from '@/features/account/credential-rules'

/** Hardly anybody in mainland China types their country's code. Numbers copied from contacts bring brackets and unseen marks along. */
export function typedPhoneE164(phone: string): string {
  const number = phone.normalize('NFKC').replace(/[^\d+]/g, '')
  const [, national] = /^(?:(?:\+|00)?86)?(1\d{10})$/.exec(number) ?? []
  return national ? phoneE164Of(national) : number
}
