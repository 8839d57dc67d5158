/*
 * Sends wishes for promo videos and keeps the newest known count for each release. `contribute`
 * runs `send` through the support panel. A key goes along with the call and is kept until the
 * outcome is known, so that a repeated tap can't count twice. Replies pass through `merge`, which
 * ignores older counts, and then reach the panel or a toast, as long as the same account and panel
 * are still there.
 */
import { computed, shallowReactive, shallowRef } from 'vue'
import { failureFacts, isRefusal } from '@/api/api-client-error'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { getAccountState } from '@/features/account/account-state'
import { tellFailure } from '@/features/account/tell-failure'
import { titleInMarks } from '@/lib/work-title'
import {
  contributePromoWant,
  fetchPromoWant,
  newPromoRequestId,
  promoSupportErrorText,
  type PromoWantStatus,
} from './promo-support-calls'
import { pairOf, type PromoSupportPanel, type SupportPanel } from './support-panel'
import { wantLine } from './support-texts'

/** A wish that has just been counted. */
export interface PromoWantFeedback {
  readonly releaseId: string
  readonly key: string
}

const FEEDBACK_MS = 750
/** The server no longer knows what it answered to this key. Its count does. */
const RECEIPT_CODES: readonly unknown[] = ['want_receipt_unavailable', 'idempotency_conflict']
const hasLostReceipt = (error: unknown): boolean => RECEIPT_CODES.includes(failureFacts(error).serverCode)
const UNCONFIRMED = '本次贡献暂未确认，请重试'

/** Wishes for the stories behind promo videos. */
export function createPromoWants(support: SupportPanel) {
  const { panel, isHidden, busy, isCurrent } = support
  const wantByRelease = shallowReactive(new Map<string, PromoWantStatus>())
  const wantFeedback = shallowRef<PromoWantFeedback | null>(null)
  const wantStatus = computed(() => {
    const { kind, releaseId = '' } = panel.value ?? {}
    // Null for another kind of panel as well as for a release whose count isn't known yet.
    return (kind === 'want' && wantByRelease.get(releaseId)) || null
  })
  /** Keys that the server has not answered yet. Each try has a record of its own. */
  const pending = new Map<string, { key: string }>()
  let isMuted = false
  let feedbackTimer: ReturnType<typeof setTimeout> | undefined

  /** Counts only grow: what shows less is older. */
  function merge(releaseId: string, next: PromoWantStatus): PromoWantStatus {
    const known = wantByRelease.get(releaseId)
    // Either number being smaller is enough: with 2 and 20 known, 3 and 19 is dropped.
    if (known && (next.viewerCount < known.viewerCount || next.totalCount < known.totalCount)) return known
    // Once closed, a video stays closed for the same deadline, even if a reply says otherwise. A
    // new deadline lifts that.
    const isClosed = known?.canContribute === false && known.deadline === next.deadline
    const merged = isClosed ? { ...next, canContribute: false } : next
    wantByRelease.set(releaseId, merged)
    return merged
  }

  function showFeedback(feedback: PromoWantFeedback | null): void {
    // Otherwise the timer of an earlier wish would cut the new feedback short.
    clearTimeout(feedbackTimer)
    wantFeedback.value = feedback
    if (feedback) feedbackTimer = setTimeout(() => (wantFeedback.value = null), FEEDBACK_MS)
  }

  function applyContribution(one: PromoSupportPanel, reply: PromoWantStatus, key: string): void {
    const { accountId, releaseId } = one
    // The count belongs to the account that tapped. After a switch it must not enter the map of
    // the next person.
    if (getAccountState().getAccountId() !== accountId) return
    const status = merge(releaseId, reply)
    // The count is worth keeping even if the panel has gone; feedback and toast are not.
    if (!isCurrent(one)) return
    showFeedback(reply.contributed ? { releaseId, key } : null)
    if (!isHidden.value) return
    support.show(null)
    showScopedToast(wantLine(status))
  }

  async function send(one: PromoSupportPanel): Promise<void> {
    const pair = pairOf(one)
    // A key left over from an unanswered try is used again, so the server can recognise the same
    // wish.
    const attempt = { key: pending.get(pair)?.key ?? newPromoRequestId() }
    pending.set(pair, attempt)
    const settle = (): void => {
      // An older try that ends late finds the record of a newer one here, and must leave it.
      if (pending.get(pair) === attempt) pending.delete(pair)
    }
    const contributing = contributePromoWant(one.releaseId, attempt.key)
    // Never rejects: a failure becomes its text, and a lost receipt counts as no problem.
    const problem = contributing.then(
      () => null,
      (error) => (hasLostReceipt(error) ? null : promoSupportErrorText(error, UNCONFIRMED)),
    )
    void tellFailure(titleInMarks(one.title), problem, () => isCurrent(one))
    try {
      const reply = await contributing
      settle()
      applyContribution(one, reply, attempt.key)
    } catch (error) {
      const isLostReceipt = hasLostReceipt(error)
      // A refusal settles the matter, so the next tap gets a new key. After a lost call the key
      // stays.
      if (isRefusal(error) && !isLostReceipt) settle()
      if (!isCurrent(one)) return
      // If this fails too, the first error is thrown below and the key is kept.
      const status = isLostReceipt ? await fetchPromoWant(one.releaseId).catch(() => null) : null
      if (status) settle()
      // Asked again, because the panel may have changed while the count was fetched.
      if (!isCurrent(one)) return
      isHidden.value = false
      if (!status) throw error
      merge(one.releaseId, status)
    }
  }

  return {
    wantByRelease,
    wantFeedback,
    wantStatus,
    merge,
    isMuted: () => isMuted,
    contribute: (one: PromoSupportPanel | null) => support.run(one, send, () => UNCONFIRMED),
    muteReminder(): void {
      // Without a count on show, or with a call under way, muting does nothing.
      if (!wantStatus.value || busy.value) return
      isMuted = true
      support.show(null)
    },
    clearFeedback: () => showFeedback(null),
    /** For the next person. Unanswered keys stay: they belong to whom they were made for. */
    forget(): void {
      wantByRelease.clear()
      isMuted = false
    },
  }
}
