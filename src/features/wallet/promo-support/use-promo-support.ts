/*
 * Joins the open panel, the wants, the sponsoring and the sponsored marks into one set of refs and
 * actions for a page. A tap goes through open, which checks card, session and account, shows a
 * panel and hands over to retry; retry picks the step from the panel's kind and the sponsoring
 * stage. Each change of video or account closes the panel and reads both statuses again, and an
 * answer is dropped if another account or video is current by then.
 */
import { computed, onScopeDispose, watch } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { getAccountState } from '@/features/account/account-state'
import type { PublicContentCard } from '@/features/consume/content/public-content-card'
import { createPromoSponsoring } from './promo-sponsoring'
import { fetchPromoSponsorship, fetchPromoWant } from './promo-support-calls'
import { createPromoWants } from './promo-wants'
import { createSponsoredMarks } from './sponsored-marks'
import { createSupportPanel } from './support-panel'

export type PromoActionId = 'want' | 'sponsor' | 'endorse' | 'accompany'

/**
 * What viewers may do for the story behind a promo video: wish for it, or pay towards it. Lives as long as its page.
 * `activeReleaseId` is the promo video that is being watched, if it can be supported.
 */
export function usePromoSupport(
  activeReleaseId: () => string | null,
  requireInteractionSession: (action: string) => boolean,
) {
  const account = getAccountState()
  const support = createSupportPanel(activeReleaseId)
  const { panel, isHidden, busy, error } = support
  const marks = createSponsoredMarks()
  const wants = createPromoWants(support)
  const sponsoring = createPromoSponsoring(support, marks)
  const { sponsorOrder, stage } = sponsoring
  let wantReading = 0

  function open(action: PromoActionId, { contentKind, releaseId, title }: PublicContentCard): void {
    if (contentKind !== 'promo_video' || releaseId !== activeReleaseId() || panel.value) return
    if (action === 'endorse' || action === 'accompany') return showScopedToast('功能升级中')
    if (!requireInteractionSession(action === 'want' ? '贡献想看' : '赞助故事')) return
    const accountId = account.getAccountId()
    if (!accountId) return
    // A muted wish still goes to retry, but its panel is hidden: visiblePanel is null while
    // `panel` is set and holds off a second tap.
    support.show({ kind: action, releaseId, title, accountId }, action === 'want' && wants.isMuted())
    sponsoring.begin()
    void retry()
  }

  async function retry(): Promise<void> {
    if (panel.value?.kind === 'want') return wants.contribute(panel.value)
    if (stage.value === 'payment') return sponsoring.pay()
    // A result without an order is checked too, because undefined isn't 'failed'. Only a failed
    // order, or another stage, loads afresh.
    const isOpen = stage.value === 'result' && sponsorOrder.value?.state !== 'failed'
    return isOpen ? sponsoring.checkOrder() : sponsoring.load()
  }

  /** Only for the rail: what can't be read is read with the next video or the next tap. */
  function refreshSupport(): void {
    const releaseId = activeReleaseId()
    const accountId = account.getAccountId()
    if (!releaseId || !accountId) return
    // Of two readings for the same video, only the later may merge its want status.
    const own = (wantReading += 1)
    const isSame = (): boolean => account.getAccountId() === accountId && activeReleaseId() === releaseId
    const take = marks.beginReading(releaseId)
    fetchPromoWant(releaseId).then(
      (status) => void (own === wantReading && isSame() && wants.merge(releaseId, status)),
      () => undefined,
    )
    fetchPromoSponsorship(releaseId).then(
      ({ hasSponsored }) => void (isSame() && take(hasSponsored)),
      () => undefined,
    )
  }

  function startAnew(): void {
    wants.clearFeedback()
    support.show(null)
    refreshSupport()
  }

  let lastAccountId = account.getAccountId()
  const stopAccount = account.subscribe(() => {
    if (account.getAccountId() === lastAccountId) return
    lastAccountId = account.getAccountId()
    wants.forget()
    marks.forget()
    startAnew()
  })
  // Sync, so that the old panel is closed before the code after the change goes on. Immediate
  // makes the first reading at setup.
  watch(activeReleaseId, startAnew, { immediate: true, flush: 'sync' })
  onScopeDispose(() => {
    stopAccount()
    // Makes a want answer that is still under way fail its check, so it merges nothing once the
    // page has gone.
    wantReading += 1
    marks.forget()
    wants.clearFeedback()
    support.show(null)
  })

  return {
    panel,
    busy,
    error,
    visiblePanel: computed(() => (isHidden.value ? null : panel.value)),
    wantByRelease: wants.wantByRelease,
    wantFeedback: wants.wantFeedback,
    wantStatus: wants.wantStatus,
    muteReminder: wants.muteReminder,
    sponsoredByRelease: marks.sponsoredByRelease,
    ...sponsoring,
    open,
    close: () => support.show(null),
    retry,
    refreshSupport,
  }
}

export type PromoSupport = ReturnType<typeof usePromoSupport>
