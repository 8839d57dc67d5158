import { computed, shallowReadonly, shallowRef } from 'vue'
import { createPremiereHubSnapshot } from '../hub/hub-snapshot'
import { tellFailure } from '@/features/account/tell-failure'
import { titleInMarks } from '@/lib/work-title'
import { expectPage, redirectPage, tryUsePage } from '@/platform/page-host'
import type { DraftLine } from './draft-line'
import { isOutcomeOpen, type ApplicationFields } from './draft-rules'
import type { DramaPremiereEligibility } from './drama-eligibility'
import type { PremiereSlotOffer } from './premiere-booking'
import { recoverPremiereApplication, submitPremiereApplication } from './submission'
import type { SubmissionPhase } from './submission-phases'
import type { PremiereApplicationResult } from './submission-results'
import type { CeremonyVoiceQuote } from './voice-quote'

export type ApplyStatusKind = 'info' | 'warning' | 'fault'

/** What the page of an application gives to its sending. */
export interface ApplicationPage {
  /** Null until it is known who applies for which drama. */
  line(): DraftLine | null
  /** As they stand on the page now. */
  fields(): ApplicationFields
  eligibility(): DramaPremiereEligibility | null
  slots(): readonly PremiereSlotOffer[]
  /** Whether the page is on the screen. */
  isShown(): boolean
  /** The result holds as long as the page is there for the same person. */
  captureVisit(): () => boolean
  /** An empty message clears the line. */
  showStatus(message: string, kind: ApplyStatusKind): void
  /** What the server said about the drama and its evenings doesn't hold any more. */
  readAnew(): void
  /** The application is done with: from now on, the page writes nothing into its draft. */
  finish(): void
}

/** Why it makes no sense to send an application. If it was sent before, the active premiere may well be its own. */
export function checkApplicationPreflight(
  { directPublishScheduled, hasActivePremiere, eligible }: DramaPremiereEligibility,
  slot: PremiereSlotOffer | undefined,
  wasSentBefore = false,
): string | null {
  if (directPublishScheduled) return '已设置直接发布定时，不可再发起首映礼'
  if (hasActivePremiere && !wasSentBefore) return '该视频已有进行中的首映礼，不可重复申请'
  if (!eligible && !hasActivePremiere) return '视频未通过审核，不可发起首映礼'
  if (!slot) return '请先选择首映礼档期'
  return slot.reservedCount >= slot.capacity ? '档期已被占满，请选择其他档期' : null
}

const SUPPORT_PAGE = '/pages/launch/launch-invite-settings'

type Work = (isCurrent: () => boolean) => Promise<PremiereApplicationResult | null>

/** Sends an application, and brings its author to the page where friends are asked to support it. */
export function useApplicationSubmission(page: ApplicationPage) {
  const record = tryUsePage()
  const phase = shallowRef<SubmissionPhase | null>(null)
  /** Null until a price was told. */
  const maximumPoints = shallowRef<number | null>(null)
  let running: object | null = null

  /** Gives true when the premiere's own page has taken over. */
  async function follow(line: DraftLine, work: Work): Promise<boolean> {
    const own = (running = {})
    const isSameVisit = page.captureVisit()
    const isCurrent = (): boolean => running === own && isSameVisit()
    phase.value = 'idle'
    page.showStatus('', 'info')
    expectPage(SUPPORT_PAGE)
    try {
      const result = await work(isCurrent)
      return result !== null && isCurrent() && (await conclude(line, result))
    } finally {
      if (running === own) running = phase.value = null
    }
  }

  async function conclude(line: DraftLine, result: PremiereApplicationResult): Promise<boolean> {
    if (result.kind !== 'success') {
      page.showStatus(result.message, 'warning')
      if (result.kind !== 'unknown' && result.kind !== 'failed') page.readAnew()
      return false
    }
    // A hidden page leads there when it is shown again: the draft still says that it was sent.
    if (!page.isShown()) return false
    // It takes this page's place: there is nothing left to do here.
    const { ok } = await redirectPage(record, SUPPORT_PAGE, { premiereId: result.premiereId })
    if (!ok) return false
    page.finish()
    await Promise.allSettled([line.markSubmitted(result.submittedAt), createPremiereHubSnapshot().drop()])
    return true
  }

  /** The page belongs to somebody else now. What runs goes on without it. */
  function leave(): void {
    running = phase.value = maximumPoints.value = null
  }

  function showQuote({ billingRequired, reservedPoints }: CeremonyVoiceQuote): void {
    maximumPoints.value = billingRequired ? reservedPoints : 0
    const price = `本次最高应付 ${reservedPoints} 积分，实际较低将退还差额`
    page.showStatus(billingRequired ? price : '本次首映礼语音暂不扣积分', 'info')
  }

  /** For each show of the page, once its draft is loaded. Gives true when the premiere's own page has taken over. */
  async function askAfterOutcome(): Promise<boolean> {
    const line = page.line()
    if (!line?.draft.value || !isOutcomeOpen(line.draft.value) || running) return false
    return follow(line, () => recoverPremiereApplication(line))
  }

  async function submit(): Promise<void> {
    const [line, eligibility, fields] = [page.line(), page.eligibility(), page.fields()]
    if (!line || running) return
    if (line.draft.value && isOutcomeOpen(line.draft.value)) return void (await askAfterOutcome())
    if (!eligibility) return
    const slot = page.slots().find(({ slotId }) => slotId === fields.selectedSlotId)
    const refusal = checkApplicationPreflight(eligibility, slot, line.draft.value?.price !== undefined)
    if (refusal) return page.showStatus(refusal, 'fault')
    await follow(line, (isCurrent) => {
      const sending = submitPremiereApplication({
        line,
        fields,
        isSeen: () => isCurrent() && page.isShown(),
        onPhase: (next) => void (isCurrent() && (phase.value = next)),
        onQuote: (quote) => void (isCurrent() && showQuote(quote)),
      })
      const problem = sending.then((result) => (result.kind === 'success' ? null : result.message))
      void tellFailure(titleInMarks(eligibility.title), problem, page.isShown)
      return sending
    })
  }

  return {
    isSubmitting: computed(() => phase.value !== null),
    submissionPhase: computed(() => phase.value ?? 'idle'),
    maximumPoints: shallowReadonly(maximumPoints),
    submit,
    askAfterOutcome,
    leave,
  }
}
