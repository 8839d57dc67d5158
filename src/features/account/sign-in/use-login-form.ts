import { reactive, toRefs, watch } from 'vue'
import { aiConsentAcceptance } from '../ai-consent/ai-consent-acceptance'
import { validatePhone } from '../credential-rules'
import { readProvedPhone } from '../proved-phone'
import { noteAgreement } from '../sms-challenge'
import { usePhoneChallenge } from './use-phone-challenge'

/** What the user has typed and what is told about it. Nothing here is lost by a failure. */
export function useLoginForm(isIos: boolean) {
  const { form: phoneForm, countdown, setPhone, clearError, showFailure, noteCodeSent, resume } = usePhoneChallenge()
  const form = reactive({
    ...toRefs(phoneForm),
    agreed: false,
    /** On iOS the AI statement is read before the form, and again whenever the box is checked anew. */
    consentStage: isIos ? ('initial' as 'initial' | 'review' | undefined) : undefined,
    consent: undefined as typeof aiConsentAcceptance | undefined,
  })

  const sent = resume('login')
  // An iPhone's app asks anew, since its statement is read before the form.
  if (sent) form.agreed = !isIos && sent.isAgreed
  else if (validatePhone(readProvedPhone())) setPhone(readProvedPhone())
  watch(() => form.agreed, noteAgreement)

  return {
    form,
    countdown,
    clearError,
    showFailure,
    setPhone,
    noteCodeSent,

    acceptConsent(): void {
      Object.assign(form, { consentStage: undefined, consent: aiConsentAcceptance, agreed: true })
      clearError()
    },

    /** True when the user may go on; otherwise says what is missing. */
    checkAgreement(): boolean {
      if (form.agreed && (!isIos || form.consent)) return true
      Object.assign(form, { consent: undefined, agreed: false })
      showFailure({ kind: 'agreement_required' })
      return false
    },
  }
}
