/*
 * Runs the page where the new phone number is entered. It needs the proof stored by the step
 * before, sends it along with the number and its code, and ends on the receipt page. Without a
 * usable proof it leads back to the first step. The proof is read afresh when needed rather than
 * kept here, and it is cleared on success, on the way back and when the page unloads.
 */
import { shallowRef } from 'vue'
import {
  goBack,
  goUp,
  onBackRequest,
  onUnload,
  pageStack,
  redirectPage,
  usePage,
  usePageWays,
} from '@/platform/page-host'
import { accountFailure } from '../account-result'
import { getConsumerLoginIdentity } from '../login-identity'
import { usePhoneChallenge } from '../sign-in/use-phone-challenge'
import { tellFailure } from '../tell-failure'
import { useSignedInPage } from '../use-signed-in-page'
import { clearCurrentPhoneProof, readCurrentPhoneProof } from './current-phone-proof'
import { changePhoneNumber, sendNewPhoneCode } from './phone-change'
import { createPhoneChangeCheck } from './phone-change-check'
import { phoneChangeReceipts } from './receipts'

const VERIFY = '/pages/me/change-phone-verify'
const EXPIRED = '当前手机号验证已失效，请重新验证。'

/** The second step to a new number: the number itself, and a code that was sent to it. */
export function usePhoneChange() {
  const { form, countdown, setPhone, sendCode, submit, showFailure } = usePhoneChallenge()
  // Never falls back to false, so it also tells a proof that has run out, which gets a message,
  // from an arrival that never had one, which is led back silently.
  const isReady = shallowRef(false)
  const check = createPhoneChangeCheck()
  const page = usePage()
  const ways = usePageWays()

  useSignedInPage(() => {
    // While a change is under way its answer decides where to go, so a missing proof must not lead
    // away from here.
    if (form.isSubmitting) return
    if (readCurrentPhoneProof()) isReady.value = true
    else void verifyAgain(isReady.value ? EXPIRED : '')
  })
  onUnload(clearCurrentPhoneProof)
  // There is no way back until the server has said whether the number was changed.
  onBackRequest((origin) => origin === 'user' && form.isSubmitting)

  async function verifyAgain(message = ''): Promise<void> {
    clearCurrentPhoneProof()
    if (message) ways.toast({ text: message })
    // Goes back when the first step lies directly below, which avoids a second copy of it. With
    // this page alone in the stack, `at(-2)` is undefined, nothing matches, and the first step
    // replaces this page.
    await ways.close(() => (`/${pageStack().at(-2)?.route}` === VERIFY ? goBack() : redirectPage(page, VERIFY)))
  }

  async function change(): Promise<void> {
    // The proof may have run out while the number and code were being typed.
    const currentPhoneProof = readCurrentPhoneProof()
    if (!currentPhoneProof) return verifyAgain(EXPIRED)
    const { phone, code, challengeId } = form
    const changing = changePhoneNumber({ phone, code, currentPhoneProof, newPhoneChallengeId: challengeId })
    const checking = changing.then((answer) => {
      // No code has been asked for yet, and the proof is as good as before.
      const isUnasked = !answer.ok && answer.kind === 'missing_token' && !challengeId
      // Changing the kind keeps this case out of the `missing_token` branch below, which would
      // throw the proof away and lead back. With a challenge id, the answer goes through `check`
      // instead.
      return isUnasked ? accountFailure('invalid_credentials', '') : check(phone, answer)
    })
    const result = await tellFailure('更换手机号', checking, () => true)
    if (result.ok) return finish(result.data)
    if (result.kind !== 'missing_token') return showFailure(result)
    await verifyAgain(result.message)
  }

  // The number has already been changed when this runs, so the proof is dropped first. A reply for
  // another user, or a receipt without a key, stays on this page with a message instead of opening
  // the success page.
  async function finish({ maskedPhone, userId }: { maskedPhone: string; userId: string }): Promise<void> {
    clearCurrentPhoneProof()
    if (userId !== getConsumerLoginIdentity()?.userId) {
      return showFailure({ message: '手机号已更换，但服务端账号回执不匹配，请重新登录后确认。' })
    }
    const receiptKey = phoneChangeReceipts.issue({ maskedPhone })
    if (!receiptKey) return showFailure({ message: '手机号已更换，但未获得可核验回执，请重新登录后确认。' })
    await ways.replace('/pages/me/change-phone-success', { receiptKey })
  }

  return {
    form,
    countdown,
    isReady,
    setPhone,
    sendCode: () => sendCode(() => sendNewPhoneCode(form.phone)),
    submit: () => submit(change),
    back: () => form.isSubmitting || goUp(VERIFY),
  }
}
