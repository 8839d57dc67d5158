import { reactive, toRefs } from 'vue'
import { smsCooldownRemainingFor } from './sms-countdown'
import { useSmsChallenge } from './use-sms-challenge'

/** A form that also asks for the phone that the code is sent to. */
export function usePhoneChallenge() {
  const challenge = useSmsChallenge()
  const form = reactive({ ...toRefs(challenge.form), phone: '' })

  function setPhone(phone: string): void {
    form.phone = phone
    challenge.clearError()
    const left = smsCooldownRemainingFor(phone)
    if (left > 0) challenge.syncCountdown(left)
  }
  return { ...challenge, form, setPhone }
}
