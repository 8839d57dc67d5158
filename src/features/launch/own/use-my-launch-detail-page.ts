import { computed, onScopeDispose, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { hasConsumerSession, requireConsumerSession } from '@/features/account/session-guard'
import { formatPremiereTimeOrDash } from '@/lib/date-time'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { serverNowMs } from '@/platform/clock'
import { showToast } from '@/platform/messages'
import { onHide, onShow, usePage } from '@/platform/page-host'
import { isPassingFailure } from '../apply/application-result'
import { fetchPremiereCeremonySubmission, fetchPremiereLockSnapshot } from '../apply/premiere-application-api'
import { createSupportSummary, type SupportSummary } from '../apply/support-summary'
import { dramaTitleOrPending, openLaunchTarget, parsePremiereQuery } from '../launch-targets'
import { openWorkPicker } from '../open-work-picker'
import { usePremiereEntry } from '../hub/enter-premiere'
import { clampDelay, HUB_REFRESH_INTERVAL_MS } from '../hub/hub-times'
import { fetchPremierePublicDetail } from '../premiere-entry-api'
import { useSpeechPreview } from './use-speech-preview'

/** One premiere of one's own, read anew at each show. */
export function useMyLaunchDetailPage() {
  const page = usePage()
  const premiereId = parsePremiereQuery(page.options)?.premiereId ?? ''
  const isAllowed = shallowRef(false)
  const summary = shallowRef<SupportSummary>(createSupportSummary().value)
  const coverUrl = shallowRef<string | null>(null)
  const message = shallowRef(premiereId ? '' : '缺少合法首映 ID')
  const visit = usePageVisit(startAnew)
  const { enteringId, enter } = usePremiereEntry(visit)
  const preview = useSpeechPreview(() => showToast({ text: '音频暂时无法播放，请稍后重试' }))
  let model = createSupportSummary()
  let isShown = false
  /** When it begins; null once it has begun, or won't. */
  let beginsAtMs: number | null = null
  let startTimer: ReturnType<typeof setTimeout> | undefined

  /** Somebody else is signed in now, or nobody. */
  function startAnew(): void {
    model = createSupportSummary()
    summary.value = model.value
    coverUrl.value = null
    preview.stop()
    if (premiereId) message.value = ''
    if (isShown && hasConsumerSession()) void load()
  }

  async function load(): Promise<void> {
    if (!isAllowed.value || !premiereId) return
    const isCurrent = visit.begin()
    if (!summary.value.loaded) message.value = ''
    const [snapshot, ceremony, detail] = await Promise.all([
      fetchPremiereLockSnapshot({ premiereId }),
      fetchPremiereCeremonySubmission({ premiereId }),
      fetchPremierePublicDetail({ premiereId }),
    ])
    if (!isCurrent()) return
    if (detail.ok) {
      const { state, startsAt } = detail.data
      coverUrl.value = detail.data.coverUrl
      beginsAtMs = state === 'scheduled' ? Date.parse(startsAt) : null
    }
    awaitStart()
    // What is shown is better than nothing.
    if (!snapshot.ok && isPassingFailure(snapshot) && summary.value.loaded) return
    const shownTitle = summary.value.dramaTitle
    const keepsSpeeches = !ceremony.ok && isPassingFailure(ceremony) && summary.value.ceremony
    model.accept(snapshot, keepsSpeeches ? { ok: true, data: keepsSpeeches } : ceremony)
    message.value = snapshot.ok ? '' : '首映详情暂不可用，请重试'
    const { dramaTitle, slotLabel, deadlineAt } = model.value
    summary.value = snapshot.ok
      ? {
          ...model.value,
          dramaTitle: dramaTitleOrPending(dramaTitle, detail.ok ? detail.data.title : shownTitle),
          slotLabel: formatPremiereTimeOrDash(slotLabel),
          deadlineAt: formatPremiereTimeOrDash(deadlineAt),
        }
      : model.value
  }

  /** Its author may wait here for the way in. */
  function awaitStart(): void {
    clearTimeout(startTimer)
    if (!isShown || beginsAtMs === null) return
    const leftMs = beginsAtMs - serverNowMs()
    startTimer = setTimeout(() => void load(), clampDelay(leftMs > 0 ? leftMs : HUB_REFRESH_INTERVAL_MS))
  }

  function rest(): void {
    isShown = false
    clearTimeout(startTimer)
    preview.stop()
  }

  onShow(() => {
    isShown = true
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    void load()
  })
  onHide(rest)
  onScopeDispose(rest)

  return {
    isAllowed,
    summary,
    coverUrl,
    message,
    isEntering: computed(() => enteringId.value !== ''),
    isLoading: computed(() => !summary.value.loaded && !message.value),
    canRetry: premiereId !== '',
    preview,
    load,
    open: (kind: 'premiere-poster' | 'premiere-report') => void openLaunchTarget({ kind, premiereId }),
    async act(): Promise<void> {
      const { action, actionsEnabled } = summary.value
      if (!actionsEnabled || action === 'none') return
      if (action === 'reapply') await openWorkPicker()
      else if (action === 'enter') await enter(premiereId)
      else await openLaunchTarget({ kind: action, premiereId })
    },
  }
}
