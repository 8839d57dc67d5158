/*
 * Runs the request to close an account: a code is sent to its phone, checked for its form and
 * submitted with the challenge it belongs to. useSmsChallenge holds the form and countdown, while
 * the two inner functions supply the closure's own calls. After an accepted request the recordings
 * are cleaned up, the account is logged out and the closure page takes over. Since the person may
 * change during any wait, the identity is taken before the request and compared after it.
 */
import { computed, reactive } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { useSecurityFacts } from '@/features/account/security/use-security-facts'
import { readSessionOwner } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { useSmsChallenge } from '@/features/account/sign-in/use-sms-challenge'
import { forgetSentSmsCode } from '@/features/account/sms-challenge'
import { tellFailure } from '@/features/account/tell-failure'
import { useSignedInPage } from '@/features/account/use-signed-in-page'
import { chineseTextOr } from '@/lib/chinese-text'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { whileSame } from '@/lib/while-same'
import { relaunchPage, topPage } from '@/platform/page-host'
import type { ClosureFailure } from './closure-failures'
import { cleanupClosureRecordings } from './closure-recordings'
import { CLOSURE_FALLBACKS, requestClosureChallenge, submitAccountClosure } from './closure-service'

/** Asks for the account's closure, with a code that is sent to its phone. */
export function useDeletionRequest() {
  const { form, countdown, sendCode, resume, submit, showFailure, forget } = useSmsChallenge()
  const sent = reactive({ phoneMasked: '' })
  // The callback drops the challenge and the masked number together, so a number can't stay on
  // show for a code that is forgotten.
  const { facts, read } = useSecurityFacts(() => {
    forget()
    sent.phoneMasked = ''
  })
  const isAllowed = useSignedInPage(() => {
    resume('closure')
    void read()
  })

  async function requestCode() {
    const result = await requestClosureChallenge()
    if (!result.ok) return inForm(result, CLOSURE_FALLBACKS.code)
    const { retryAfterSeconds, ...challenge } = result.data
    // The wait is rounded up to whole seconds and is at least one: 59.2 becomes 60, and 0 becomes
    // 1.
    return { ok: true, data: { ...challenge, cooldownSeconds: Math.max(1, Math.ceil(retryAfterSeconds)) } } as const
  }

  async function leave(): Promise<void> {
    // Owner and account id are both taken before the first wait, because the session may have
    // ended or changed hands by the time the answer comes.
    const isSamePerson = whileSame(readSessionOwner)
    const accountId = getConsumerLoginIdentity()?.userId
    const asking = submitAccountClosure(form.challengeId ?? '', form.code).then((answer) =>
      answer.ok ? answer : inForm(answer, CLOSURE_FALLBACKS.submit),
    )
    const result = await tellFailure('注销账号', asking, () => true)
    if (!result.ok) {
      // A failure belongs in the form only of the person who asked. For anybody else the page's
      // right to be open is checked again.
      if (isSamePerson()) showFailure(result)
      else requireConsumerSession(currentRouteForRedirect(topPage()))
      return
    }
    // The next page tries again what fails here.
    await cleanupClosureRecordings(result.data, accountId)
    // Also when the page was left: there is no access any more, and somebody has to say why.
    const nextAccountId = getConsumerLoginIdentity()?.userId
    // Somebody else may have signed in during the waits, and must not be logged out. If A asked
    // and B is signed in now, it ends here; with A or nobody signed in it goes on.
    if (nextAccountId && nextAccountId !== accountId) return
    getAccountState().logout()
    await relaunchPage('/pages/me/account-closure')
  }

  return {
    form,
    countdown,
    isAllowed,
    phoneMasked: computed(() => sent.phoneMasked || facts.maskedPhone),

    async sendCode(): Promise<void> {
      // Tapping again is ignored while a code is being sent, a request is submitted or the
      // countdown runs.
      if (form.isSendingCode || form.isSubmitting || countdown.value > 0) return
      // Takes the id from the form before forget() is called, so the earlier challenge can still
      // be named.
      forgetSentSmsCode(form.challengeId)
      forget()
      const challenge = await sendCode(requestCode)
      // Without a challenge the masked number isn't replaced, and the page falls back on the one
      // from the security facts if none was set.
      if (challenge) sent.phoneMasked = challenge.phoneMasked
    },

    async submit(): Promise<void> {
      // Exactly six digits count: "302918" goes through, while "30291" or a code with a space is
      // ignored without a message.
      if (!form.isSendingCode && form.challengeId && /^\d{6}$/.test(form.code)) await submit(leave)
    },
  }
}

/** All of it is told below the code. */
const inForm = ({ message, retryAfterSeconds }: ClosureFailure, fallback: string) => ({
  ok: false as const,
  kind: retryAfterSeconds ? 'cooldown' : 'code_failure',
  message: chineseTextOr(message, fallback),
  retryAfterSeconds,
})
