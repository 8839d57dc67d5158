import { goUp, openPage, usePageWays } from '@/platform/page-host'
import { verifyResetCode } from '../password-reset'
import { holdResetToken } from '../reset-token'
import { sendSmsCode } from '../sms-challenge'
import { usePhoneChallenge } from '../sign-in/use-phone-challenge'

const LOGIN = '/pages/auth/login'

/** Asks people who have forgotten their password for their phone number and a code. The server checks it only at the end. */
export function usePasswordRecovery() {
  const ways = usePageWays()
  const { form, countdown, setPhone, sendCode, submit, showFailure, resume } = usePhoneChallenge()
  resume('reset')

  async function goOn(): Promise<void> {
    const result = await verifyResetCode(form.phone, form.code, form.challengeId)
    if (!result.ok) return showFailure(result)
    await ways.open('/pages/auth/forgot-set', { token: holdResetToken(result.data.resetToken) })
  }

  return {
    form,
    countdown,
    setPhone,
    sendCode: () => sendCode(() => sendSmsCode(form.phone, 'reset')),
    submit: () => submit(goOn),
    back: () => goUp(LOGIN),
    signIn: () => openPage(LOGIN),
  }
}
