import { restoreConsumerSessionState } from '@/api/consumer-auth'
import { ensureAiConsent } from '@/features/account/ai-consent/ai-consent'
import { isAiConsentReady } from '@/features/account/ai-consent/ai-consent-gate'
import { hasConsumerSession, restoreLoginIdentity } from '@/features/account/session-guard'
import { getStartupGate } from '@/features/consume/home/startup-gate'
import { CREATE_TAB } from '@/lib/routes/root-tabs'
import { topPage } from '@/platform/page-host'
import { useSessionAuthState } from './sign-in-check'
import { readLoginUserId, type Visit } from './visit'

interface ArrivalOptions {
  /** The page is in front, and nobody knows yet for whom. */
  onArrived(): void
  /** Somebody is signed in. Called once for each visit and session. */
  onSession(): void
  /** Without the consent to AI services nothing may be read. */
  onConsentMissing(): void
}

/** The way from the page's appearance to somebody who may speak: the consent to AI services, then the sign-in. */
export function createArrival(visit: Visit, { onArrived, onSession, onConsentMissing }: ArrivalOptions) {
  const { activity, isSignedIn, userId } = visit
  let startedFor: string | undefined

  const isInEpoch = (epoch: number): boolean => activity.active && activity.epoch === epoch

  const signIn = useSessionAuthState({
    hasSession: hasConsumerSession,
    waitForStartup: () => getStartupGate().whenFinished(),
    restore: restoreConsumerSessionState,
    isCurrent: isInEpoch,
  })

  function startSession(): void {
    if (!activity.active || !restoreLoginIdentity()) return
    const session = JSON.stringify([activity.epoch, visit.sessionKey()])
    if (session === startedFor) return
    startedFor = session
    userId.value = readLoginUserId()
    isSignedIn.value = true
    onSession()
  }

  async function ensureSignedIn(): Promise<void> {
    const { epoch } = activity
    isSignedIn.value = hasConsumerSession()
    if (!isSignedIn.value) {
      const isFound = await signIn.ensure(epoch)
      if (!isInEpoch(epoch)) return
      isSignedIn.value = isFound
    }
    startSession()
  }

  function arrive(): void {
    if (!activity.show()) return
    onArrived()
    void ensureSignedIn()
  }

  return {
    signInState: signIn.state,
    ensureSignedIn,
    startSession,
    async show(): Promise<void> {
      if (hasConsumerSession() && !isAiConsentReady()) {
        const isHere = (): boolean => `/${topPage()?.route}` === CREATE_TAB
        const hasAgreed = await ensureAiConsent({ isWanted: isHere })
        if (!isHere()) return
        if (!hasAgreed) return onConsentMissing()
      }
      arrive()
    },
    /** The next visit begins anew. */
    forgetSession: (): void => void (startedFor = undefined),
    /** Nobody is signed in any more. */
    endSession(): void {
      startedFor = undefined
      userId.value = ''
      isSignedIn.value = false
      signIn.invalidate()
    },
  }
}
