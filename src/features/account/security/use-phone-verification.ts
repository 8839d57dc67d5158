/*
 * Checks a code sent to the present phone number and trades it for a proof that the next page
 * needs. The proof must be stored before that page opens, since it turns back whoever arrives
 * without one.
 */
import { goUp, onUnload, usePageWays } from '@/platform/page-host'
import { useSmsChallenge } from '../sign-in/use-sms-challenge'
import { useSignedInPage } from '../use-signed-in-page'
import { clearCurrentPhoneProof, storeCurrentPhoneProof } from './current-phone-proof'
import { sendCurrentPhoneCode, verifyCurrentPhoneForChange } from './phone-change'
import { useSecurityFacts } from './use-security-facts'

/** The first step to a new number: a code that was sent to the present one. */
export function usePhoneVerification() {
  const ways = usePageWays()
  const { form, countdown, sendCode, resume, submit, showFailure, forget } = useSmsChallenge()
  // Passing `forget` on makes the typed code go together with the facts when these are reset.
  const { facts, read } = useSecurityFacts(forget)
  const isAllowed = useSignedInPage(() => {
    resume('own_phone')
    void read()
  })
  // The page stays below the next step, so the proof outlives the way forward and goes when this
  // page itself is closed.
  onUnload(clearCurrentPhoneProof)

  async function verify(): Promise<void> {
    const result = await verifyCurrentPhoneForChange(form.code, form.challengeId)
    if (!result.ok) return showFailure(result)
    // Storing can refuse the proof. The next page is then not opened, as it would only lead back
    // here.
    if (!storeCurrentPhoneProof(result.data.currentPhoneProof)) {
      return showFailure({ message: '当前手机号验证已失效，请重新验证。' })
    }
    await ways.open('/pages/me/change-phone-new')
    // The code has served.
    forget()
  }

  return {
    form,
    countdown,
    facts,
    isAllowed,
    retry: () => read({ isForced: true }),
    sendCode: () => sendCode(sendCurrentPhoneCode),
    submit: () => submit(verify),
    back: () => goUp('/pages/me/account-security'),
  }
}
