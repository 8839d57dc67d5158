import { onScopeDispose, shallowRef } from 'vue'
import { hasConsumerSession, navigateToLogin } from '@/features/account/session-guard'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { tellFailure } from '@/features/account/tell-failure'
import { useVisitor } from '@/features/account/use-visitor'
import { useNativeSharePanel } from '@/features/share/panel/use-native-share-panel'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { buildPublicShareUrl } from '@/lib/share-url'
import { titleInMarks } from '@/lib/work-title'
import { showToast } from '@/platform/messages'
import { onShow, openPage, usePage, usePageWays } from '@/platform/page-host'
import { enterPremiere, findTicketPage } from '../hub/enter-premiere'
import { backOrOpenLaunchTarget, launchPageOf, openLaunchTarget, parsePremiereQuery } from '../launch-targets'
import { fetchPremierePublicDetail } from '../premiere-entry-api'
import type { PremierePublicDetail } from '../tickets/entry-records'
import { reservePremiere } from '../tickets/reserve-premiere'
import { loadPremiereDramaDetail, type PremiereDramaPresentation } from './premiere-presentation'

const PAGE = '/pages/launch/premiere-drama-detail'

/**
 * The server can't know whether a guest holds a ticket, so it only says that no new ones are given away. None leads into a premiere
 * that is over or was called off.
 */
const toGuest = (shown: PremierePublicDetail): PremierePublicDetail =>
  shown.viewerEntryAction === 'unavailable' && shown.state !== 'ended' && shown.state !== 'cancelled'
    ? { ...shown, viewerEntryAction: 'enter', viewerEntryLabel: '已有票券，去入场' }
    : shown

/** One premiere as anybody sees it, and what the viewer can do there now. */
export function usePremiereDetailPage() {
  // `inv` names the person who shared the page. It is read elsewhere.
  const { inv: _, ...query } = usePage().options
  const premiereId = parsePremiereQuery(query)?.premiereId
  const detail = shallowRef<PremierePublicDetail | null>(null)
  const presentation = shallowRef<PremiereDramaPresentation | null>(null)
  const isLoading = shallowRef(premiereId !== undefined)
  const hasFailed = shallowRef(false)
  const isMissing = shallowRef(false)
  const actionPending = shallowRef(false)
  const ways = usePageWays()
  const runner = createLatestRequestRunner()
  const sharing = useNativeSharePanel()
  let generation = 0

  const visitor = useVisitor({
    read: () => void load(),
    isBusy: () => actionPending.value,
    forget() {
      generation += 1
      runner.abort()
      detail.value = presentation.value = null
    },
  })
  onScopeDispose(() => {
    generation += 1
    // An action has begun with a read of its own, and a reservation needs its answer.
    if (!actionPending.value) runner.abort()
  })

  async function load(): Promise<PremierePublicDetail | null> {
    if (!premiereId) return null
    isLoading.value = !detail.value
    hasFailed.value = false
    const isKnown = visitor.isKnown.value
    const { current, value: result } = await runner.run((signal) => fetchPremierePublicDetail({ premiereId, signal }))
    if (!current) return null
    isLoading.value = false
    if (!result.ok) {
      hasFailed.value = !detail.value
      isMissing.value = result.status === 404
      return null
    }
    const shown = isKnown ? result.data : toGuest(result.data)
    detail.value = shown
    void present(shown)
    return shown
  }

  async function present(shown: PremierePublicDetail): Promise<void> {
    const own = (generation += 1)
    const loaded = await loadPremiereDramaDetail(shown, () => own === generation)
    if (own === generation) presentation.value = loaded
  }

  async function act(): Promise<void> {
    if (actionPending.value) return
    actionPending.value = true
    try {
      await tellFailure(titleInMarks(detail.value?.title ?? '首映礼'), follow())
    } finally {
      actionPending.value = false
    }
  }

  /** Gives what went wrong, if anything did. */
  async function follow(): Promise<string | undefined> {
    const [isVisitor, isSameSession] = [visitor.capture(), captureSessionCurrency()]
    const isHere = (): boolean => isVisitor() && ways.isHere()
    const wantsSeat = detail.value?.viewerEntryAction === 'reserve'
    // What the page shows may be hours old.
    const fresh = await load()
    if (!isVisitor() && !isSameSession()) return undefined
    // Reserving goes on without its viewer, who isn't led away from another page by the rest. Who wanted something else gets no
    // seat behind their back, and hears nothing.
    if (!wantsSeat && !isHere()) return undefined
    if (!fresh) return '暂时无法确认首映安排，请重试'
    const { premiereId: id, viewerEntryAction: action, viewerEntryLabel, publicStatusText, replayReleaseId } = fresh
    if (action === 'reserve' && hasConsumerSession()) return reserve(id)
    if (action === 'unavailable') return viewerEntryLabel
    const isForAll = action === 'replay' || action === 'detail'
    if (!isHere()) {
      // Here the page says by itself that it is over or was called off.
      if (isForAll) return publicStatusText
      return action === 'reserve' ? '请先登录' : undefined
    }
    // Whether they have a ticket, or can get one, is known once they have signed in.
    if (!isForAll && !hasConsumerSession()) {
      await navigateToLogin(launchPageOf({ kind: 'premiere-drama-detail', premiereId: id }) ?? '', { gate: true })
    } else if (action === 'replay') {
      await openPage('/pages/consume/drama-detail', { releaseId: replayReleaseId })
    } else if (action === 'check_in' || action === 'enter') await enterPremiere(id, isHere)
    return undefined
  }

  async function reserve(id: string): Promise<string | undefined> {
    const isSameSession = captureSessionCurrency()
    const reservation = await reservePremiere(id)
    // The answer may be lost, but not the seat. The premiere's own button doesn't tell: until the doors open it is locked for those
    // who have a ticket, as it is where no seat is left.
    const hasSeat = reservation.ok || (reservation.kind !== 'invalid' && (await findTicketPage(id)) !== null)
    if (!hasSeat) return reservation.kind === 'decode' ? '预约失败，请稍后重试' : reservation.message
    if (isSameSession()) await ways.close(() => backOrOpenLaunchTarget({ kind: 'conference' }))
    return undefined
  }

  function share(): void {
    const shown = detail.value
    const shareUrl = shown && buildPublicShareUrl(PAGE, { premiereId: shown.premiereId })
    if (shareUrl) sharing.open({ title: shown.title, subtitle: '邀你一起见证故事上映', shareUrl, shareCover: shown })
    else showToast({ text: '分享暂不可用' })
  }

  if (!premiereId) void openLaunchTarget({ kind: 'conference' })
  // An action has begun with a read of its own, and needs its answer.
  onShow(() => void (actionPending.value || load()))

  return {
    detail,
    presentation,
    isLoading,
    hasFailed,
    isMissing,
    actionPending,
    sharing,
    load,
    act,
    share,
    back: () => void backOrOpenLaunchTarget({ kind: 'conference' }),
    openCreator: (userId: string) => void openPage('/pages/consume/user-profile', { userId }),
    openPoster: () => void (premiereId && openLaunchTarget({ kind: 'premiere-poster', premiereId })),
    openStory: (releaseId: string) => void openPage('/pages/consume/novel-detail', { releaseId }),
  }
}
