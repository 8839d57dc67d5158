import {
  getConsumerSession,
  hasPendingAccountClosure,
  restoreConsumerSessionState,
  type SessionRestoreState,
} from '@/api/consumer-auth'
import { awaitedAccount } from '@/features/account/awaited-account'
import { pause } from '@/lib/pause'
import { monotonicNowMs } from '@/platform/clock'
import { onNetworkChange, readNetworkType } from '@/platform/network'

/** A refused call says nothing about the next one, so more come by themselves; the last pause is repeated. */
const RETRY_DELAYS_MS = [2000, 10_000, 30_000]
/** Whoever has waited so long may as well sign in anew. */
export const SIGN_IN_AFTER_MS = 4000
/** What has failed a moment ago isn't worth another wait. */
const JUST_NOW_MS = 1500

/**
 * The phone keeps somebody's session, but the start could not exchange it: the connection was lost, or one call was
 * refused. Until they are known again, or turn out to be nobody, it is tried anew whenever there is reason to hope. In a
 * browser a guest may at any time have signed in in another window, so there it is never settled who they are.
 */
function createSessionRecovery(isBrowser = !__PHONE__) {
  let running: Promise<SessionRestoreState> | undefined
  let isOpen = false
  /** The phone can't give the session yet, and no call would change that. */
  let isStoreLocked = false
  let endedAtMs = -Infinity
  let failures = 0
  let triesByItself = 0
  /** The start has gone on before it was known who is there. */
  let isAwaited = false
  let timer: ReturnType<typeof setTimeout> | undefined
  let onRecovered = (): void => undefined

  const hasAsked = (): boolean => endedAtMs > -Infinity
  const isGuest = (): boolean => !getConsumerSession().getAccessToken() && !hasPendingAccountClosure()
  const mayHaveSignedInElsewhere = (): boolean => isBrowser && hasAsked() && isGuest()

  function restore(): Promise<SessionRestoreState> {
    if (running) return running
    const isGuestSoFar = !getConsumerSession().getAccessToken()
    const isNews = hasAsked() && isGuestSoFar
    // A phone that keeps no session says so at once.
    if (!isBrowser && isGuestSoFar && !isStoreLocked) awaitedAccount.isAwaited = true
    awaitedAccount.isTrying = true
    void pause(SIGN_IN_AFTER_MS).then(offerSignIn)
    running = restoreConsumerSessionState()
      .then((outcome) => note(outcome, isNews))
      .finally(() => {
        running = undefined
        awaitedAccount.isTrying = false
      })
    return running
  }

  async function offerSignIn(): Promise<void> {
    awaitedAccount.isLate = awaitedAccount.isAwaited && (await readNetworkType()) !== 'none'
  }

  function note(outcome: SessionRestoreState, isNews: boolean): SessionRestoreState {
    const hasNews = isNews || isAwaited
    isAwaited = false
    isOpen = outcome.state === 'retryable'
    isStoreLocked = outcome.state === 'retryable' && outcome.reason === 'secure_store'
    awaitedAccount.isAwaited = isOpen && !isBrowser && !isStoreLocked
    failures = isOpen ? failures + 1 : 0
    endedAtMs = monotonicNowMs()
    clearTimeout(timer)
    if (isOpen) timer = setTimeout(tryByItself, RETRY_DELAYS_MS[triesByItself] ?? RETRY_DELAYS_MS.at(-1))
    const isKnownAgain = outcome.state === 'authenticated' && !outcome.hasSignedIn
    if (hasNews && (isKnownAgain || outcome.state === 'closure_pending')) onRecovered()
    return outcome
  }

  function tryByItself(): void {
    triesByItself += 1
    void retry()
  }

  async function retry(): Promise<void> {
    // Somebody may have signed in meanwhile.
    if (getConsumerSession().getAccessToken()) isOpen = false
    if (isOpen || mayHaveSignedInElsewhere()) await restore()
  }

  return {
    restore,
    /** For a page that doesn't wait longer. Who it turns out to be afterwards is news. */
    async waitFor(restoring: Promise<SessionRestoreState>, limitMs: number): Promise<SessionRestoreState> {
      const limit = pause(limitMs)
      const outcome = await Promise.race([restoring, limit])
      isAwaited = !outcome
      return outcome ?? { state: 'retryable', reason: 'timeout' }
    },
    /** Does nothing when it is known whether somebody is signed in. */
    retry,
    /** The start's one call got lost: the next one may well work. */
    hasLostOneAnswer: (): boolean => isOpen && failures === 1 && !isStoreLocked,
    isWorthAsking(): boolean {
      // One lost call is tried again at once: the start may have met it just before a page that needs a sign-in.
      const hasJustAsked = failures > 1 && monotonicNowMs() - endedAtMs < JUST_NOW_MS
      return running !== undefined || ((isOpen || mayHaveSignedInElsewhere()) && !hasJustAsked)
    },
    /** Gives the call that ends it. */
    start(whenRecovered: () => void): () => void {
      onRecovered = whenRecovered
      awaitedAccount.retry = () => void restore()
      const stopListening = onNetworkChange(({ isConnected }) => isConnected && void retry())
      // Somebody has signed in, or the stored session was given up.
      const stopFollowing = getConsumerSession().subscribe(() => void (awaitedAccount.isAwaited = false))
      return () => {
        stopListening()
        stopFollowing()
        clearTimeout(timer)
      }
    },
  }
}

/** One for the life of the process. */
export const sessionRecovery = createSessionRecovery()
