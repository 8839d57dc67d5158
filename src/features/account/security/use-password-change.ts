import { reactive, toRefs } from 'vue'
import { showToast } from '@/platform/messages'
import { goUp, onBackRequest } from '@/platform/page-host'
import { resetCurrentPassword, sendCurrentPasswordResetCode } from '../password-reset'
import { hasConsumerSession } from '../session-guard'
import { useSmsChallenge } from '../sign-in/use-sms-challenge'
import { tellFailure } from '../tell-failure'
import { useSignedInPage } from '../use-signed-in-page'
import { usePasswordReceipt } from './use-password-receipt'
import { useSecurityFacts } from './use-security-facts'

/** A new password for signed-in people, who prove with a code that the phone is theirs. */
export function usePasswordChange() {
  const { form: codeForm, countdown, sendCode, resume, submit, showFailure, forget } = useSmsChallenge()
  const form = reactive({ ...toRefs(codeForm), password: '', confirmPassword: '' })
  const { facts, read } = useSecurityFacts(() => {
    forget()
    Object.assign(form, { password: '', confirmPassword: '' })
  })
  const showReceipt = usePasswordReceipt()
  onBackRequest((origin) => origin === 'user' && form.isSubmitting)
  const isAllowed = useSignedInPage(() => {
    resume('own_password')
    void read()
  })

  async function change(): Promise<void> {
    const changing = resetCurrentPassword(form.challengeId, form.code, form.password, form.confirmPassword)
    const result = await tellFailure('修改密码', changing, () => true)
    if (result.ok) return showReceipt(result.data)
    // A new password ends all sessions, this one too. When the answer was lost, that is all there is to see of it.
    if (hasConsumerSession()) showFailure(result)
    else showToast({ text: '新密码可能已生效，请重新登录后确认' })
  }

  return {
    form,
    countdown,
    facts,
    isAllowed,
    retry: () => read({ isForced: true }),
    sendCode: () => sendCode(sendCurrentPasswordResetCode),
    submit: () => submit(change),
    back: () => form.isSubmitting || goUp('/pages/me/account-security'),
  }
}
