import { computed, shallowRef, watch } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { usePageVisit } from '@/features/account/page-visit'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { onHide, onShow, onUnload } from '@/platform/page-host'
import { LEAST_WITHDRAWAL, type PendingWithdrawal } from './pending-withdrawal'
import { useWithdrawalPageLoad } from './use-withdrawal-page-load'
import { fetchWithdrawalBook, UNREAD_CAPABILITY } from './withdrawal-calls'
import { WITHDRAWAL_PENDING_MESSAGE, type WithdrawalOutcome } from './withdrawal-outcome'
import type { WithdrawalMethod, WithdrawalRecord } from './withdrawal-record'
import {
  expectShownWithdrawal,
  forgetShownWithdrawal,
  forgetWithdrawal,
  readPendingWithdrawal,
  resolvePendingWithdrawal,
  submitWithdrawal,
} from './withdrawal-requests'

/** What the server is asked: for money, what became of the last request, or the same once more. */
export type WithdrawalDeed = 'submit' | 'check' | 'send-again'

/** Sends nothing. */
const look = () => resolvePendingWithdrawal(false)

/**
 * Asks for earned money. As long as nobody has been told how the last request ended, that one is all the page is about.
 * `showRecord` opens what came of it, and tells whether that worked.
 */
export function useWithdrawalApplication(showRecord: (record: WithdrawalRecord) => Promise<boolean>) {
  const { isReady, data, error, isLoading, reload } = useWithdrawalPageLoad(() => fetchWithdrawalBook(false))
  const amountCents = shallowRef(0)
  const method = shallowRef<WithdrawalMethod>('wechat')
  const message = shallowRef('')
  /** Null while the server isn't asked. */
  const deed = shallowRef<WithdrawalDeed | null>(null)
  /** One was sent, and its end isn't known. */
  const hasOpenRequest = shallowRef(false)
  const isChecking = shallowRef(true)
  const visit = usePageVisit(startAnew)
  let isShown = false
  /** Why nothing was sent, when that became known while the page was hidden. */
  let untold = ''
  /** The request whose outcome has been opened from here. It locks nothing, and isn't opened again without a press. */
  let openedRequestId = ''

  const snapshot = computed(() => data.value?.snapshot ?? null)
  const capability = computed(() => data.value?.capability ?? UNREAD_CAPABILITY)
  const isLocked = computed(() => {
    const isWaiting = isLoading.value || isChecking.value || deed.value !== null || hasOpenRequest.value
    return isWaiting || !snapshot.value || capability.value.readiness !== 'ready'
  })
  const canSubmit = computed(() => {
    const available = snapshot.value?.availableAmountCents ?? 0
    return !isLocked.value && amountCents.value >= LEAST_WITHDRAWAL && amountCents.value <= available
  })

  /** What its owner reads of the last request. While that one is open, nothing else is sent. */
  function report(text = '', isOpen = false): void {
    message.value = text
    hasOpenRequest.value = isOpen
  }

  async function tellConfirmed(record: WithdrawalRecord, pending: PendingWithdrawal): Promise<void> {
    expectShownWithdrawal(record, pending)
    openedRequestId = pending.requestId
    if (!(await showRecord(record))) report(WITHDRAWAL_PENDING_MESSAGE, true)
  }

  /** The phone's note of a request goes only once its owner has read how it ended. */
  async function tell(outcome: WithdrawalOutcome | null): Promise<void> {
    report(outcome && 'message' in outcome ? outcome.message : '', outcome?.kind === 'unknown')
    if (outcome?.kind === 'confirmed') return tellConfirmed(outcome.record, outcome.pending)
    if (outcome?.kind !== 'failed') return
    if (outcome.pending) await forgetWithdrawal(outcome.pending)
    // What they have may be less by now.
    void reload({ isForced: true })
  }

  /** What becomes known while the page is hidden is looked up again, and told, when it is shown. */
  async function run(next: WithdrawalDeed, ask: () => Promise<WithdrawalOutcome | null>): Promise<void> {
    if (deed.value || !isShown) return
    const isSamePerson = captureSessionCurrency()
    deed.value = next
    const outcome = await ask()
    if (!isSamePerson()) return
    if (isShown) await tell(outcome)
    // The phone has no note of what was never sent.
    else if (outcome?.kind === 'failed' && !outcome.pending) untold = outcome.message
    if (isSamePerson()) deed.value = null
  }

  /** Who asks is answered, also where nothing has changed. */
  async function answer(next: WithdrawalDeed, ask: () => Promise<WithdrawalOutcome | null>): Promise<void> {
    if (deed.value) return
    const isSamePerson = captureSessionCurrency()
    const before = message.value
    await run(next, ask)
    const isUnchanged = hasOpenRequest.value && message.value === before
    if (isUnchanged && isSamePerson()) showScopedToast('暂未查到申请结果，请稍后再查询。', () => isShown)
  }

  async function lookForOpenRequest(): Promise<void> {
    if (!isShown || !isReady.value || deed.value) return
    const isCurrent = visit.begin()
    isChecking.value = true
    amountCents.value = 0
    try {
      const pending = await readPendingWithdrawal()
      if (!isCurrent()) return
      const isOpen = pending !== null && pending.requestId !== openedRequestId
      report(isOpen ? WITHDRAWAL_PENDING_MESSAGE : untold, isOpen)
      untold = ''
      if (isOpen) void run('check', look)
    } catch {
      if (!isCurrent()) return
      report('暂时无法读取原申请，请稍后核验', true)
    }
    isChecking.value = false
  }

  /** Somebody else is signed in now, or nobody. */
  function startAnew(): void {
    deed.value = null
    untold = ''
    report()
    void lookForOpenRequest()
  }
  function leave(): void {
    isShown = false
  }
  onShow(() => {
    isShown = true
    void lookForOpenRequest()
  })
  onHide(leave)
  onUnload(leave)
  watch(isReady, lookForOpenRequest)
  // Its owner may have gone back before the page of a withdrawal could show it. Then they see it here, as their latest one.
  watch(snapshot, (read) => {
    const latest = read?.records[0]
    if (isShown && latest) void forgetShownWithdrawal(latest)
  })

  return {
    isReady,
    snapshot,
    capability,
    error,
    amountCents,
    method,
    message,
    deed,
    hasOpenRequest,
    isLocked,
    canSubmit,
    reload,
    submit(): void {
      if (!canSubmit.value) return
      report()
      void run('submit', () => submitWithdrawal(amountCents.value, method.value))
    },
    check: () => void answer('check', look),
    sendAgain: () => void answer('send-again', () => resolvePendingWithdrawal(true)),
  }
}
