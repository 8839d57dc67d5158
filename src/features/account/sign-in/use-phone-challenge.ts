/*
 * Adds a phone number to the code form and takes over the wait that still applies to that number.
 */
import { reactive, toRefs } from 'vue'
import { getSmsCooldownRemaining, type SentSmsCode, type SmsPurpose } from '../sms-challenge'
import { useSmsChallenge } from './use-sms-challenge'

/** A form that also asks for the phone that the code is sent to. */
export function usePhoneChallenge() {
  const challenge = useSmsChallenge()
  // toRefs links the fields, so both forms read and write the same values.
  const form = reactive({ ...toRefs(challenge.form), phone: '' })

  function setPhone(phone: string): void {
    form.phone = phone
    challenge.clearError()
    const left = getSmsCooldownRemaining(phone)
    if (left > 0) challenge.syncCountdown(left)
  }

  function resume(purpose: SmsPurpose): SentSmsCode | undefined {
    const sent = challenge.resume(purpose)
    // Set directly, as challenge.resume has already taken over the wait.
    if (sent?.phone) form.phone = sent.phone
    return sent
  }
  return { ...challenge, form, setPhone, resume }
}
