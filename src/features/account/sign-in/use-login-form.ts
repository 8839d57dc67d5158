import { reactive, watch } from 'vue'
import { aiConsentAcceptance } from '../ai-consent/ai-consent-acceptance'
import type { SmsChallengeIssue } from '../sign-in-decode'
import { readSentSmsCode } from '../sms-challenge'
import { authErrorToField, scrollToAuthField, type AuthFailure } from './auth-form'
import { smsCooldownRemainingFor, useSmsCountdown } from './sms-countdown'

const UNSURE = '发送状态暂未确认；如已收到验证码可继续填写，未收到请在倒计时结束后重试。'

/** What the user has typed and what is told about it. Nothing here is lost by a failure. */
export function useLoginForm(isIos: boolean) {
  const form = reactive({
    phone: '',
    code: '',
    /** Of the message whose code is typed here. */
    challengeId: undefined as string | undefined,
    error: '',
    errorField: '',
    agreed: false,
    isSendingCode: false,
    isSubmitting: false,
    /** On iOS the AI statement is read before the form, and again whenever the box is checked anew. */
    consentStage: isIos ? ('initial' as 'initial' | 'review' | undefined) : undefined,
    consent: undefined as typeof aiConsentAcceptance | undefined,
  })
  const { countdown, startCountdown, syncCountdown } = useSmsCountdown()

  function clearError(): void {
    form.error = ''
    form.errorField = ''
  }

  function showFailure(failure: AuthFailure & { retryAfterSeconds?: number }): void {
    const { field, message } = authErrorToField(failure)
    form.error = message
    form.errorField = field
    scrollToAuthField(field)
    if (failure.kind === 'cooldown' && failure.retryAfterSeconds) syncCountdown(failure.retryAfterSeconds)
  }

  function setPhone(phone: string): void {
    form.phone = phone
    clearError()
    const left = smsCooldownRemainingFor(phone)
    if (left > 0) syncCountdown(left)
  }

  // Other messages may tell what to do about the code that is being typed.
  watch(
    () => form.code,
    () => form.errorField === 'code' && clearError(),
  )

  // Whoever has stepped back goes on where they were: the code is in the message that has come meanwhile.
  const sent = readSentSmsCode('login')
  if (sent) {
    form.challengeId = sent.challengeId
    setPhone(sent.phone)
  }

  return {
    form,
    countdown,
    clearError,
    showFailure,
    setPhone,

    noteCodeSent({ challengeId, cooldownSeconds, deliveryState }: SmsChallengeIssue): void {
      form.challengeId = challengeId
      startCountdown(cooldownSeconds)
      if (deliveryState === 'unknown') showFailure({ message: UNSURE })
    },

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
