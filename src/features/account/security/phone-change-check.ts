import { readUntil } from '@/lib/read-until'
import type { AccountResult } from '../account-result'
import { fetchConsumerProfile } from '../fetch-consumer-profile'
import { normalizePhone } from '../sms-cooldowns'
import { accountSecuritySnapshot, securityFactsOf } from './account-security-snapshot'

type PhoneChangeResult = AccountResult<{ maskedPhone: string; userId: string }>

/**
 * A refusal may only mean that it is done: the proof has served, and the number is theirs. That is so after a lost answer, and at
 * the first try too, since web views repeat a call by themselves when its connection breaks.
 */
const MAYBE_DONE = ['network', 'missing_token', 'phone_taken']

/** Asks the account whether the number has changed, where the answer to that leaves it open. Make it before the first try. */
export function createPhoneChangeCheck(): (phone: string, result: PhoneChangeResult) => Promise<PhoneChangeResult> {
  const before = accountSecuritySnapshot.read()?.facts.maskedPhone
  let wasLost = false

  return async (phone, result) => {
    const isOpen = !result.ok && MAYBE_DONE.includes(result.kind)
    if (isOpen) accountSecuritySnapshot.clear()
    if (result.ok) noteNewPhone(result.data)
    wasLost ||= !result.ok && result.kind === 'network'
    if (!isOpen || !before) return result
    const isChanged = (masked: string): boolean => masked !== before && isMaskOf(masked, normalizePhone(phone))
    const account = await readUntil(
      fetchConsumerProfile,
      (read) => !wasLost || !read.ok || isChanged(read.data.maskedPhone),
    )
    if (!account.ok || !isChanged(account.data.maskedPhone)) return result
    accountSecuritySnapshot.write(securityFactsOf(account.data))
    return account
  }
}

/** The page that tells of it shows it at once. */
function noteNewPhone({ maskedPhone }: { maskedPhone: string }): void {
  const known = accountSecuritySnapshot.read()
  if (known) accountSecuritySnapshot.write({ ...known.facts, maskedPhone })
}

const isMaskOf = (masked: string, phone: string): boolean =>
  masked.slice(0, 3) === phone.slice(0, 3) && masked.slice(-4) === phone.slice(-4)
