import { readUntil } from '@/lib/read-until'
import type { AccountResult } from '../account-result'
import { fetchConsumerProfile } from '../fetch-consumer-profile'
import { normalizePhone } from '../sms-cooldowns'
import { accountSecuritySnapshot } from './account-security-snapshot'

type PhoneChangeResult = AccountResult<{ maskedPhone: string; userId: string }>

/** After a lost answer, a refusal may only mean that it is done: the proof has served, and the number is theirs. */
const MAYBE_DONE = ['network', 'missing_token', 'phone_taken']

/** Asks the account whether the number has changed, once an answer to that was lost. Make it before the first try. */
export function createPhoneChangeCheck(): (phone: string, result: PhoneChangeResult) => Promise<PhoneChangeResult> {
  const before = accountSecuritySnapshot.read()?.facts.maskedPhone
  let isOpen = false

  return async (phone, result) => {
    if (result.ok || result.kind === 'network') accountSecuritySnapshot.clear()
    isOpen ||= !result.ok && result.kind === 'network'
    if (result.ok || !before || !isOpen || !MAYBE_DONE.includes(result.kind)) return result
    const isChanged = (masked: string): boolean => masked !== before && isMaskOf(masked, normalizePhone(phone))
    const account = await readUntil(fetchConsumerProfile, (read) => !read.ok || isChanged(read.data.maskedPhone))
    return account.ok && isChanged(account.data.maskedPhone) ? account : result
  }
}

const isMaskOf = (masked: string, phone: string): boolean =>
  masked.slice(0, 3) === phone.slice(0, 3) && masked.slice(-4) === phone.slice(-4)
