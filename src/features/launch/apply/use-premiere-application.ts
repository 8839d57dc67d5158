/*
 * Joins the stored draft, what is read about the drama, submission, deletion and voice into one
 * computed view and a few actions. `core` lends draft, eligibility and slots to the helpers as
 * getters, so that each of them sees the values of the moment. Showing the page, or a change of
 * the account state while it is shown, runs `load`: it settles whose draft this is, loads that
 * draft, asks after an earlier outcome and only then reads eligibility. After each wait it checks
 * that the draft is still the same person's, and otherwise drops the result.
 */
import { computed, onScopeDispose, shallowRef } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { requireConsumerSession } from '@/features/account/session-guard'
import { cutToLength } from '@/lib/code-points'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { whileSame } from '@/lib/while-same'
import { isPageShown, onShow, usePage, usePageWays } from '@/platform/page-host'
import { parseApplyQuery } from '../launch-targets'
import { buildApplyPageContext } from './apply-page-context'
import { isOutcomeOpen, type ApplicationFields } from './draft-rules'
import { UNSENT } from './submission'
import { useApplicationReading } from './use-application-reading'
import {
  checkApplicationPreflight,
  useApplicationSubmission,
  type ApplicationPage,
  type ApplyStatusKind,
} from './use-application-submission'
import { useCeremonyVoice } from './use-ceremony-voice'
import { useDraftDeletion } from './use-draft-deletion'
import { useOwnDraft } from './use-own-draft'

/**
 * Applies to each of the two texts on its own; `write` cuts longer input to this length instead of
 * refusing it.
 */
const LONGEST_SPEECH = 200
const STANDINGS = {
  eligible: { dramaStatus: '已具备申请资格', eligibilityChip: '可发起' },
  refused: { dramaStatus: '暂不可申请', eligibilityChip: '不可发起' },
}

interface ApplyStatus {
  message: string
  kind: ApplyStatusKind
  /** The page couldn't be read, and offers to try again. */
  isUnread?: boolean
  /**
   * Told while the page was hidden. The next `load` keeps such a status once and takes the mark
   * away, so the load after that clears it.
   */
  isUnseen?: boolean
}

/** The page on which an author applies for a premiere of one drama. What they fill in belongs to them and the drama. */
export function usePremiereApplication() {
  const page = usePage()
  const ways = usePageWays()
  const dramaId = parseApplyQuery(page.options)?.dramaId ?? ''
  const isAllowed = shallowRef(false)
  const status = shallowRef<ApplyStatus | null>(null)
  const hasFailed = shallowRef(false)
  const { own, fields, draft, follow } = useOwnDraft(dramaId, () => showStatus('草稿暂未保存，请重试', 'warning'))
  const reading = useApplicationReading(dramaId)
  const { eligibility, slots, cover } = reading

  // The returned check turns false once `own` is another object, which lets work that was begun
  // for one person end without touching the page of the next.
  const captureVisit = (): (() => boolean) => whileSame(() => own.value)
  const showStatus = (message: string, kind: ApplyStatusKind): void => {
    status.value = message ? { message, kind, isUnseen: !isPageShown(page) } : null
  }

  // A stored slot counts only while it is among the slots that were read. Before they arrive, or
  // once the slot has gone from them, this is null although the draft still names it.
  const selectedSlotId = computed(() => {
    const wanted = fields.value?.selectedSlotId
    return slots.value.some(({ slotId }) => slotId === wanted) ? (wanted ?? null) : null
  })
  const hasContent = computed(() => {
    const { creatorWords, curtainThanks } = fields.value ?? {}
    return Boolean(creatorWords || curtainThanks || draft.value?.recording || selectedSlotId.value)
  })

  const core: ApplicationPage = {
    line: () => own.value?.line ?? null,
    // `EMPTY` fills in for a draft that isn't there, and the checked slot comes last so that it
    // overrides the stored one.
    fields: () => ({ ...EMPTY, ...fields.value, selectedSlotId: selectedSlotId.value }),
    eligibility: () => eligibility.value,
    slots: () => slots.value,
    isShown: () => isPageShown(page) && ways.isHere(),
    readAnew: () => void reading.read(captureVisit()),
    finish: () => own.value?.forget(),
    captureVisit,
    showStatus,
  }
  const submission = useApplicationSubmission(core)
  const deletion = useDraftDeletion(core, () => own.value)
  const isBusy = (): boolean => submission.isSubmitting.value || deletion.isDeleting.value
  // Changes are dropped while the application is being sent or deleted, so that the draft doesn't
  // move under either.
  const change = (changes: Partial<ApplicationFields>): void => {
    if (!isBusy()) own.value?.change(changes)
  }
  const voice = useCeremonyVoice({ ...core, change, isBusy })

  /** After another sign-in the page shows the application of the person who is signed in now. */
  function takeOwner(): void {
    // Must come before anything is read or shown for a visit. When `follow` returns false, the
    // readings and the submission stay as they are.
    if (!follow()) return
    submission.leave()
    reading.reset()
    status.value = null
  }

  async function load(): Promise<void> {
    if (!isAllowed.value || !dramaId) return
    takeOwner()
    // Coming back in the middle of a submission, a deletion or a voice action reads nothing, and
    // leaves the status alone.
    if (isBusy() || voice.isActing.value) return
    // What was told while nobody looked is there on return.
    status.value = status.value?.isUnseen ? { ...status.value, isUnseen: false } : null
    hasFailed.value = false
    // Taken after `takeOwner`, since a check captured earlier would belong to the previous owner
    // and fail at once.
    const isCurrent = captureVisit()
    // Sets the status directly because `isUnread` is needed for `canReload` in the view, and
    // `showStatus` doesn't set it.
    const fail = (message: string): void => {
      hasFailed.value = true
      status.value = { message, kind: 'warning', isUnread: true }
    }
    if (!own.value) return fail('无法确认登录状态，请重试')
    try {
      await own.value.line.load()
      if (!isCurrent() || (await submission.askAfterOutcome()) || !isCurrent()) return
      const reason = await reading.read(isCurrent)
      if (!isCurrent()) return
      if (reason) return fail(reason)
      // Only a definite `false` is a refusal. With no eligibility this is false, and the hint
      // about an unsent draft may take its place.
      const refusal = eligibility.value?.eligible === false && checkApplicationPreflight(eligibility.value, undefined)
      // Better before the words are written than after them.
      const words = refusal || (draft.value?.isUnsent && UNSENT)
      // A message kept from the time the page was hidden goes before these hints.
      if (words && !status.value) showStatus(words, 'warning')
    } catch {
      if (isCurrent()) fail('申请信息暂时无法读取，请重试')
    }
  }

  // `load` returns early without an id, so the failure is set here; otherwise the view would
  // report `loading` for good.
  if (!dramaId) {
    hasFailed.value = true
    showStatus('缺少合法视频 ID', 'fault')
  }
  onShow(() => {
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    void load()
  })
  // The owner changes even on a hidden page, so nobody finds another person's draft on return.
  // Reading waits until the page is shown.
  const stopListening = getAccountState().subscribe(() => {
    takeOwner()
    if (isPageShown(page) && own.value) void load()
  })
  onScopeDispose(() => {
    stopListening()
    reading.reset()
  })

  return {
    isAllowed,
    voice,
    view: computed(() => ({
      context: buildApplyPageContext({
        dramaTitle: eligibility.value?.title,
        ...(eligibility.value && STANDINGS[eligibility.value.eligible ? 'eligible' : 'refused']),
        creatorWords: fields.value?.creatorWords,
        curtainThanks: fields.value?.curtainThanks,
        slots: slots.value,
      }),
      ...cover.value,
      selectedSlotId: selectedSlotId.value,
      statusMessage: status.value?.message,
      statusKind: status.value?.kind,
      canReload: status.value?.isUnread,
      voiceMode: fields.value?.voiceMode,
      voice: voice.view.value,
      submitting: submission.isSubmitting.value,
      submissionPhase: submission.submissionPhase.value,
      maximumPoints: submission.maximumPoints.value,
      outcomeOpen: draft.value !== null && isOutcomeOpen(draft.value),
      loading: !eligibility.value && !hasFailed.value,
      loadFailed: !eligibility.value && hasFailed.value,
      slotError: reading.slotError.value,
      loadingSlots: reading.loadingSlots.value,
      canDeleteDraft: hasContent.value,
      draftAction: deletion.isDeleting.value ? ('deleting' as const) : voice.action.value,
      invalid: !dramaId,
    })),
    load,
    readSlots: () => reading.readSlots(captureVisit()),
    write: (field: 'creatorWords' | 'curtainThanks', text: string) =>
      change({ [field]: cutToLength(text, LONGEST_SPEECH) }),
    // The check comes before the status is cleared, or a tap during submission would wipe its
    // message while `change` ignores the slot.
    selectSlot(slotId: string): void {
      if (isBusy()) return
      // Most of what is said here is about the evening before.
      showStatus('', 'info')
      change({ selectedSlotId: slotId })
    },
    async deleteDraft(): Promise<void> {
      if (!hasContent.value || isBusy() || voice.isActing.value) return
      voice.stopPlayback()
      await deletion.ask()
    },
    // `submit` is handed over, not called: it runs when `consent` calls it.
    submit: () => voice.consent.ask(submission.submit),
  }
}

/**
 * May stand below its use, because it is read only when `core.fields` is called, after the module
 * has been evaluated.
 */
const EMPTY = { creatorWords: '', curtainThanks: '', selectedSlotId: null }
