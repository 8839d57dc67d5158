import { shallowRef } from 'vue'
import { showToast } from '@/platform/messages'
import {
  goBack,
  goBackOr,
  onBackRequest,
  onUnload,
  pageStack,
  redirectPage,
  relaunchPage,
  topPage,
  usePage,
} from '@/platform/page-host'
import type { AccountResult } from '../account-result'
import { fetchConsumerProfile } from '../fetch-consumer-profile'
import { getConsumerLoginIdentity } from '../login-identity'
import { usePhoneChallenge } from '../sign-in/use-phone-challenge'
import { normalizePhone } from '../sms-cooldowns'
import { useSignedInPage } from '../use-signed-in-page'
import { accountSecuritySnapshot } from './account-security-snapshot'
import { clearCurrentPhoneProof, readCurrentPhoneProof } from './current-phone-proof'
import { changePhoneNumber, sendNewPhoneCode } from './phone-change'
import { phoneChangeReceipts } from './receipts'

const VERIFY = '/pages/me/change-phone-verify'
const EXPIRED = '当前手机号验证已失效，请重新验证。'

type Change = AccountResult<{ maskedPhone: string; userId: string }>

/** The second step to a new number: the number itself, and a code that was sent to it. */
export function usePhoneChange() {
  const { form, countdown, setPhone, sendCode, submit, showFailure } = usePhoneChallenge()
  const isReady = shallowRef(false)
  const page = usePage()

  useSignedInPage(() => {
    if (form.isSubmitting) return
    if (readCurrentPhoneProof()) isReady.value = true
    else void verifyAgain(isReady.value ? EXPIRED : '')
  })
  onUnload(clearCurrentPhoneProof)
  // Whoever has asked for a new number waits to hear whether they have it.
  onBackRequest(() => form.isSubmitting)

  async function verifyAgain(message = ''): Promise<void> {
    clearCurrentPhoneProof()
    if (message) showToast({ text: message })
    if (`/${pageStack().at(-2)?.route}` === VERIFY) await goBack()
    else await redirectPage(VERIFY)
  }

  async function change(): Promise<void> {
    const currentPhoneProof = readCurrentPhoneProof()
    if (!currentPhoneProof) return verifyAgain(EXPIRED)
    const { phone, code, challengeId } = form
    const result = await askWhenUnsure(
      phone,
      await changePhoneNumber({ phone, code, currentPhoneProof, newPhoneChallengeId: challengeId }),
    )
    if (result.ok) return finish(result.data)
    if (result.kind !== 'missing_token') return showFailure(result)
    // No code has been asked for yet, and the proof is as good as before.
    if (!challengeId) return showFailure({ kind: 'invalid_credentials' })
    await verifyAgain(result.message)
  }

  async function finish({ maskedPhone, userId }: { maskedPhone: string; userId: string }): Promise<void> {
    clearCurrentPhoneProof()
    if (userId !== getConsumerLoginIdentity()?.userId) {
      return showFailure({ message: '手机号已更换，但服务端账号回执不匹配，请重新登录后确认。' })
    }
    const receiptKey = phoneChangeReceipts.issue({ maskedPhone })
    if (!receiptKey) return showFailure({ message: '手机号已更换，但未获得可核验回执，请重新登录后确认。' })
    if (page === topPage()) await redirectPage('/pages/me/change-phone-success', { receiptKey })
  }

  return {
    form,
    countdown,
    isReady,
    setPhone,
    sendCode: () => sendCode(() => sendNewPhoneCode(form.phone)),
    submit: () => submit(change),
    back: () => form.isSubmitting || goBackOr(() => relaunchPage(VERIFY)),
  }
}

/** The answer may be lost after the number was changed. The account then tells. */
async function askWhenUnsure(phone: string, change: Change): Promise<Change> {
  if (!change.ok && change.kind !== 'network') return change
  const before = accountSecuritySnapshot.read()?.facts.maskedPhone
  accountSecuritySnapshot.clear()
  if (change.ok || !before) return change
  const profile = await fetchConsumerProfile()
  if (!profile.ok) return change
  const { maskedPhone, userId } = profile.data
  const isChanged = maskedPhone !== before && isMaskOf(maskedPhone, normalizePhone(phone))
  return isChanged ? { ok: true, data: { maskedPhone, userId } } : change
}

const isMaskOf = (masked: string, phone: string): boolean =>
  masked.slice(0, 3) === phone.slice(0, 3) && masked.slice(-4) === phone.slice(-4)
