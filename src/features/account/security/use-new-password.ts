import { reactive, toRefs } from 'vue'
import { goUp, onBackRequest, onLoad, redirectPage, usePage } from '@/platform/page-host'
import { resetPassword } from '../password-reset'
import { findResetToken } from '../reset-token'
import { useSmsChallenge } from '../sign-in/use-sms-challenge'
import { tellFailure } from '../tell-failure'
import { usePasswordReceipt } from './use-password-receipt'

const FORGOT = '/pages/auth/forgot'

/** Sets the password of somebody who had forgotten it. The code that was typed on the page before goes with it. */
export function useNewPassword() {
  const page = usePage()
  const token = findResetToken(page.options.token)
  const showReceipt = usePasswordReceipt()
  const { form: codeForm, submit, showFailure } = useSmsChallenge()
  const form = reactive({ ...toRefs(codeForm), password: '', confirmPassword: '' })
  // The code that was typed is in memory only. After a reload, the page before asks for it again.
  onLoad(() => token || redirectPage(page, FORGOT))
  onBackRequest((origin) => origin === 'user' && form.isSubmitting)

  async function reset(): Promise<void> {
    const resetting = resetPassword(token, form.password, form.confirmPassword)
    const result = await tellFailure('重设密码', resetting, () => true)
    if (result.ok) await showReceipt(result.data)
    else showFailure(result)
  }

  return {
    form,
    submit: () => submit(reset),
    back: () => form.isSubmitting || goUp(FORGOT),
    signIn: () => redirectPage(page, '/pages/auth/login'),
  }
}
