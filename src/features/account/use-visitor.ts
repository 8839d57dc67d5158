import { onScopeDispose } from 'vue'
import { getAccountState } from './account-state'
import { captureSessionCurrency, subscribeSessionChanges } from './session-currency'

export interface VisitorPage {
  /** Reads again, in place: what stands stays until the answer is there. */
  read(): void
  /** Somebody has left, or somebody else has come. Nothing that was theirs may stay. */
  forget(): void
}

/**
 * For every page that guests may open. Who is there becomes known late: a browser signs in silently, and a phone's session comes
 * back with the network. A guest who becomes known is nobody new, so nothing that they have typed or opened is forgotten. An
 * answer that was asked for before counts no more: `captureSessionCurrency` tells. Call it in a setup.
 */
export function useVisitor({ read, forget }: VisitorPage): void {
  const { getAccountId } = getAccountState()
  let isSameSession = captureSessionCurrency()
  let person = getAccountId()
  let isReadPlanned = false
  let isOver = false

  const stopListening = subscribeSessionChanges(() => {
    if (isSameSession()) return
    isSameSession = captureSessionCurrency()
    const earlier = person
    person = getAccountId()
    if (earlier !== null && earlier !== person) forget()
    if (!isReadPlanned) queueMicrotask(readOnce)
    isReadPlanned = true
  })
  onScopeDispose(() => {
    isOver = true
    stopListening()
  })

  /** Several things change when somebody signs in. */
  function readOnce(): void {
    isReadPlanned = false
    if (!isOver) read()
  }
}
