import { onScopeDispose, readonly, ref, watch } from 'vue'
import { whileSame } from '@/lib/while-same'
import { getAccountState } from './account-state'
import { getConsumerLoginIdentity } from './login-identity'
import { hasConsumerSession } from './session-guard'
import { captureSessionCurrency, subscribeSessionChanges } from './session-currency'

export interface VisitorPage {
  /** Reads again, in place: what stands stays until the answer is there. Not needed where everybody sees the same. */
  read?(): void
  /** Something that the page has sent is under way. It reads again once that has ended. */
  isBusy?(): boolean
  /** Somebody has left, or somebody else has come. Nothing that was theirs may stay. */
  forget(): void
}

/**
 * For every page that guests may open. Who is there becomes known late: a browser signs in silently, and a phone's session comes
 * back with the network. A guest who becomes known is nobody new, so nothing that they have typed or opened is forgotten. An
 * answer that was asked for before counts no more: `captureSessionCurrency` tells. Call it in a setup.
 */
export function useVisitor({ read, isBusy = () => false, forget }: VisitorPage) {
  const isKnown = ref(hasConsumerSession())
  let isSameSession = captureSessionCurrency()
  let person = readPerson()
  let isReadPlanned = false
  let departures = 0
  let isOver = false

  const stopListening = subscribeSessionChanges(() => {
    isKnown.value = hasConsumerSession()
    const earlier = person
    person = readPerson()
    if (earlier === person && isSameSession()) return
    isSameSession = captureSessionCurrency()
    if (earlier !== null && earlier !== person) {
      departures += 1
      forget()
    }
    if (!isReadPlanned) queueMicrotask(readOnce)
    isReadPlanned = true
  })
  onScopeDispose(() => {
    isOver = true
    departures += 1
    stopListening()
  })

  /** Several things change when somebody signs in. */
  function readOnce(): void {
    if (!isReadPlanned || isBusy()) return
    isReadPlanned = false
    if (!isOver) read?.()
  }
  watch(isBusy, readOnce)

  return {
    /** Somebody is signed in. */
    isKnown: readonly(isKnown),
    /**
     * Call it before something is sent that somebody has made here. The result tells whether they are still there: also as a
     * guest who has become known meanwhile.
     */
    capture: (): (() => boolean) => whileSame(() => departures),
  }
}

/** Call it before you wait. True until somebody leaves or somebody else comes: a guest who has become known is nobody new. */
export function capturePerson(): () => boolean {
  const person = readPerson()
  return () => person === null || person === readPerson()
}

/** Null for a guest. The session knows first who it is. */
const readPerson = (): string | null =>
  hasConsumerSession() ? (getConsumerLoginIdentity()?.userId ?? getAccountState().getAccountId()) : null
