/*
 * Puts the page of one premiere together from three independent reads: its standing, its speeches
 * and its public detail. The first two go through `model` and are handed to `told`, from which
 * `summary` is computed together with the detail's title. A load starts at each show, on retry,
 * when the person changes while the page is shown, and from a timer around the start of the
 * premiere. After its request, each read checks that its visit is still current before it changes
 * anything. Hiding or disposing of the page clears the timer and stops the preview.
 */
import { computed, onScopeDispose, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { hasConsumerSession, requireConsumerSession } from '@/features/account/session-guard'
import { showPremiereTime } from '@/lib/date-time'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { serverNowMs } from '@/platform/clock'
import { showToast } from '@/platform/messages'
import { onHide, onShow, usePage } from '@/platform/page-host'
import { isPassingFailure, type ApplicationResult } from '../apply/application-result'
import type { CeremonySubmission } from '../apply/ceremony-submission'
import { fetchPremiereCeremonySubmission, fetchPremiereLockSnapshot } from '../apply/premiere-application-api'
import { createSupportSummary, type SupportSummary } from '../apply/support-summary'
import { dramaTitleOrPending, openLaunchTarget, parsePremiereQuery } from '../launch-targets'
import { openWorkPicker } from '../open-work-picker'
import { usePremiereEntry } from '../hub/enter-premiere'
import { clampDelay, HUB_REFRESH_INTERVAL_MS } from '../hub/hub-times'
import { fetchPremierePublicDetail } from '../premiere-entry-api'
import type { PremierePublicDetail } from '../tickets/entry-records'
import { useSpeechPreview } from './use-speech-preview'

/** One premiere of one's own, read anew at each show. */
export function useMyLaunchDetailPage() {
  const page = usePage()
  const premiereId = parsePremiereQuery(page.options)?.premiereId ?? ''
  const isAllowed = shallowRef(false)
  const told = shallowRef<SupportSummary>(createSupportSummary().value)
  const detail = shallowRef<PremierePublicDetail | null>(null)
  // `told` keeps the times as they were received; they are formatted only here, so no value is
  // formatted twice. The title is worked out again when the public detail arrives, whichever
  // answer comes first.
  const summary = computed<SupportSummary>(() => {
    const { loaded, dramaTitle, slotLabel, deadlineAt } = told.value
    if (!loaded) return told.value
    return {
      ...told.value,
      dramaTitle: dramaTitleOrPending(dramaTitle, detail.value?.title),
      slotLabel: showPremiereTime(slotLabel),
      deadlineAt: showPremiereTime(deadlineAt),
    }
  })
  const message = shallowRef(premiereId ? '' : '缺少合法首映 ID')
  const visit = usePageVisit(startAnew)
  const { enteringId, enter } = usePremiereEntry()
  const preview = useSpeechPreview(() => showToast({ text: '音频暂时无法播放，请稍后重试' }))
  // A plain variable that is replaced for each person. The page follows `told`, so each change of
  // the model has to be handed over to it.
  let model = createSupportSummary()
  // The last usable answer about the speeches, kept so that a standing that arrives later can be
  // combined with it.
  let speeches: ApplicationResult<CeremonySubmission> | undefined
  let isShown = false
  let startTimer: ReturnType<typeof setTimeout> | undefined

  /** Somebody else is signed in now, or nobody. */
  function startAnew(): void {
    model = createSupportSummary()
    told.value = model.value
    speeches = undefined
    detail.value = null
    preview.stop()
    if (premiereId) message.value = ''
    // A hidden page only forgets. It loads at its next show, after the session has been checked.
    if (isShown && hasConsumerSession()) void load()
  }

  /** Each answer is shown as soon as it is there: the others may take their time. */
  async function load(): Promise<void> {
    if (!isAllowed.value || !premiereId) return
    // The three reads share this one check, so a change of visit drops all that are still under
    // way.
    const isCurrent = visit.begin()
    // With nothing loaded, an empty message makes `isLoading` true again, so a retry shows as
    // loading. A loaded page keeps its message until the standing is answered.
    if (!told.value.loaded) message.value = ''
    await Promise.all([readStanding(isCurrent), readSpeeches(isCurrent), readDetail(isCurrent)])
  }

  async function readStanding(isCurrent: () => boolean): Promise<void> {
    const snapshot = await fetchPremiereLockSnapshot({ premiereId })
    // What is shown is better than nothing.
    const isKept = !snapshot.ok && isPassingFailure(snapshot) && told.value.loaded
    // A passing failure leaves a loaded page as it is. A lasting one, or any failure before the
    // first success, goes into the model and sets the message.
    if (!isCurrent() || isKept) return
    model.accept(snapshot, speeches)
    told.value = model.value
    message.value = snapshot.ok ? '' : '首映详情暂不可用，请重试'
  }

  async function readSpeeches(isCurrent: () => boolean): Promise<void> {
    const found = await fetchPremiereCeremonySubmission({ premiereId })
    // A passing failure is dropped without a message, and the speeches known before stay in use.
    if (!isCurrent() || (!found.ok && isPassingFailure(found))) return
    speeches = found
    model.acceptCeremony(found)
    told.value = model.value
  }

  async function readDetail(isCurrent: () => boolean): Promise<void> {
    const found = await fetchPremierePublicDetail({ premiereId })
    if (!isCurrent()) return
    if (found.ok) detail.value = found.data
    // Also after a failure: the detail known before may still be `scheduled`, and without a new
    // timer the page would stop waiting.
    awaitStart()
  }

  /** Its author may wait here for the way in. */
  function awaitStart(): void {
    clearTimeout(startTimer)
    // An answer may arrive after the page was hidden. No timer may begin then, as `rest` has
    // already run.
    if (!isShown || detail.value?.state !== 'scheduled') return
    // At 11:59 by the server's clock, a start at 12:00 leaves 60000 ms. Once the start has passed
    // and the state is still `scheduled`, the refresh interval is used, since a delay of zero or
    // less would ask again without a pause.
    const leftMs = Date.parse(detail.value.startsAt) - serverNowMs()
    startTimer = setTimeout(() => void load(), clampDelay(leftMs > 0 ? leftMs : HUB_REFRESH_INTERVAL_MS))
  }

  function rest(): void {
    isShown = false
    clearTimeout(startTimer)
    preview.stop()
  }

  onShow(() => {
    isShown = true
    // Comes before the load, which returns at once unless the session is allowed.
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    void load()
  })
  onHide(rest)
  onScopeDispose(rest)

  return {
    isAllowed,
    summary,
    coverUrl: computed(() => detail.value?.coverUrl ?? null),
    message,
    isEntering: computed(() => enteringId.value !== ''),
    isLoading: computed(() => !summary.value.loaded && !message.value),
    canRetry: premiereId !== '',
    preview,
    load,
    open: (kind: 'premiere-poster' | 'premiere-report') => void openLaunchTarget({ kind, premiereId }),
    async act(): Promise<void> {
      const { action, actionsEnabled } = summary.value
      // Past the two special actions, the action itself serves as the kind of the target to open,
      // such as `invite-watch`.
      if (!actionsEnabled || action === 'none') return
      if (action === 'reapply') await openWorkPicker()
      else if (action === 'enter') await enter(premiereId)
      else await openLaunchTarget({ kind: action, premiereId })
    },
  }
}
