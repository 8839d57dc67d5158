import { reactive, watch } from 'vue'
import { whileSame } from '@/lib/while-same'
import { readSessionOwner } from '../session-currency'
import { readSentSmsCode, type CodePurpose, type SentCode, type SentSmsCode } from '../sms-challenge'
import { authErrorToField, scrollToAuthField, type AuthFailure } from './auth-form'
import { useSmsCountdown } from './sms-countdown'

const UNSURE = '发送状态暂未确认；如已收到验证码可继续填写，未收到请在倒计时结束后重试。'

/** How it goes with a form of the account. */
export interface AuthFormState {
  error: string
  /** Whose fault it is; "form" where it concerns no single field. */
  errorField: string
  isSendingCode: boolean
  isSubmitting: boolean
}

interface SendFailure extends AuthFailure {
  retryAfterSeconds?: number
}

/**
 * A form with a code from a text message: the code, whether another can be asked for, and what went wrong in which field.
 * Nothing that was typed is lost by a failure.
 */
export function useSmsChallenge() {
  const form = reactive({
    code: '',
    /** Of the message whose code is typed here. */
    challengeId: undefined as string | undefined,
    error: '',
    errorField: '',
    isSendingCode: false,
    isSubmitting: false,
  })
  const { countdown, startCountdown, syncCountdown } = useSmsCountdown()

  function clearError(): void {
    form.error = ''
    form.errorField = ''
  }

  function showFailure(failure: SendFailure): void {
    const { field, message } = authErrorToField(failure)
    form.error = message
    form.errorField = field
    scrollToAuthField(field)
    if (failure.kind === 'cooldown' && failure.retryAfterSeconds) syncCountdown(failure.retryAfterSeconds)
  }

  function noteCodeSent({ challengeId, cooldownSeconds, deliveryState }: SentCode): void {
    form.challengeId = challengeId
    startCountdown(cooldownSeconds)
    if (deliveryState === 'unknown') showFailure({ message: UNSURE })
  }

  /** For a form that is opened again: phones end the app, or load a browser's page anew, while its user reads the message. */
  function resume(purpose: CodePurpose): SentSmsCode | undefined {
    const sent = readSentSmsCode(purpose)
    if (!sent) return undefined
    form.challengeId = sent.challengeId
    if (sent.waitSeconds > 0) syncCountdown(sent.waitSeconds)
    return sent
  }

  // Other messages may tell what to do about the code that is being typed.
  watch(
    () => form.code,
    () => form.errorField === 'code' && clearError(),
  )

  /** Gives what was sent; nothing when it failed, which the form tells, or when somebody else is signed in by now. */
  async function sendCode<Sent extends SentCode>(
    request: () => Promise<{ ok: true; data: Sent } | ({ ok: false } & SendFailure)>,
  ): Promise<Sent | undefined> {
    if (form.isSendingCode || form.isSubmitting) return undefined
    const isSamePerson = whileSame(readSessionOwner)
    clearError()
    form.isSendingCode = true
    const result = await request()
    form.isSendingCode = false
    if (!isSamePerson()) return undefined
    if (!result.ok) return void showFailure(result)
    noteCodeSent(result.data)
    return result.data
  }

  return {
    form,
    countdown,
    syncCountdown,
    clearError,
    showFailure,
    noteCodeSent,
    resume,
    sendCode,

    /** Runs once, however often the button is tapped. */
    async submit(work: () => Promise<void>): Promise<void> {
      if (form.isSubmitting) return
      clearError()
      form.isSubmitting = true
      try {
        await work()
      } finally {
        form.isSubmitting = false
      }
    },

    /** Somebody else is signed in now. */
    forget(): void {
      clearError()
      form.code = ''
      form.challengeId = undefined
    },
  }
}
