/*
 * Turns the state of all the parts into what the page shows. Each group of facts is a computed
 * value that reads the parts afresh, so a change in any of them reaches the page without an event.
 * Failure, work in progress and the right to reload are plain functions that the preparing view
 * draws on. Apart from choosing the dubbing language, nothing here changes the flow.
 */
import { computed, proxyRefs } from 'vue'
import { promoPreparationStatus } from '../../creations/preparation'
import { DUB_LANGUAGES } from '../../workbench/dub-languages'
import { objectAssetProgress } from '../../workbench/tiles/object-asset-progress'
import { assetItemDescription } from '../../workbench/tiles/stage-requirement'
import { billingStatusText, describeStart, isRoundTimedOut } from './billing-texts'
import type { FlowParts } from './flow-parts'
import { describePreparing } from './preparation-view'
import { chooseScreen } from './screen-choice'
import { videoFactsOf } from './video-facts'

/**
 * Null without a current asset. Persons and objects share one form, so the states of both
 * libraries are merged here, and several flags about persons count only when the current asset is
 * a character.
 */
function describeForm({ facts, persons, objects, form: { form, sending }, production }: FlowParts) {
  const { current } = facts
  if (!current) return null
  const isPerson = current.kind === 'character'
  // The phase belongs to this draft. In "retry" a pending order alone doesn't make the form busy,
  // since the creator must be able to press the button again.
  const phase = objects.generationPhase(form.draft)
  // An order is remembered but nobody is being drawn for it. For a character the form then offers
  // a retry with its recovery label.
  const isHeld = persons.generationInput !== null && !persons.formGenerating
  const isSubmitting = persons.resuming || persons.restarting || persons.formGenerating
  // The person who is being drawn now was ordered in this form.
  const isSending = sending.isOn() || persons.formGenerating
  const { itemRef: id, kind, name } = current
  return {
    requirement: { id, kind, name, description: assetItemDescription(current) },
    draft: form.draft,
    busy: production.isAwaited() || facts.isBlocked || isSending || (objects.pending && phase !== 'retry'),
    useOnSuccess: objects.useOnCreate,
    submitting: sending.isOn() || phase === 'submitting' || (isPerson && isSubmitting),
    checkingGeneration: phase === 'checking' || (persons.generationReadback && persons.resuming),
    retryGeneration: phase === 'retry' || (isPerson && isHeld),
    ...(isPerson && isHeld && { generationRecoveryLabel: persons.generationRecoveryLabel }),
    generating: phase === 'generating' || persons.formGenerating,
    ...(persons.formGenerationStage && { personGenerationStage: persons.formGenerationStage }),
    requiredPeriods: facts.requiredPeriods,
    error: form.error || objects.error,
  }
}

/** What the page shows, and what it says there. */
export function createFlowScreen(parts: FlowParts) {
  const { core, sheets, points, facts } = parts
  const { flow } = core

  // An open form sheet counts only while there is a current asset, because describeForm would have
  // nothing to show without one.
  const screen = computed(() =>
    chooseScreen({
      hasProduction: flow.production !== null,
      isEntering: flow.isEntering,
      stage: flow.stage,
      isReady: flow.production !== null && promoPreparationStatus(flow.production) === 'ready',
      delivery: flow.production?.final_delivery?.state,
      isTimedOut: isRoundTimedOut(flow.production),
      isRecovering: flow.isRecovering,
      hasBackedToIntro: flow.hasBackedToIntro,
      isPresented: flow.isPresented,
      isFormOpen: sheets.isFormOpen && facts.current !== null,
    }),
  )

  /** Props and scenes that nobody has to choose. */
  const objects = computed(() => {
    // Null when there is no progress to report. With 2 of 5 ready the text ends in （2/5）; once the
    // work has stalled, a fixed sentence replaces the count.
    const progress = objectAssetProgress(flow.workspace, flow.production?.first_assets)
    if (!progress) return null
    const { ready, total, stalled: isStalled } = progress
    const text = `正在准备道具和场景图片（${ready}/${total}）`
    return { text: isStalled ? '部分道具或场景图片暂未准备好，可稍后查看进度' : text, isStalled }
  })

  // One source of failure is enough: an error text, the flow's own flag or the displays.
  const hasFailed = (): boolean =>
    [flow.pageError, flow.loadError, flow.workbenchError, parts.persons.entryError].some(Boolean) ||
    flow.hasFailed ||
    parts.displays.displays.hasFailed
  // A single running task is enough to hold back the reload.
  const isAtWork = (): boolean =>
    [parts.production.isRunning, parts.entry.isReading, parts.uses.isChecking, parts.displays.isPreparing].some((is) =>
      is(),
    ) ||
    parts.objects.busy ||
    parts.review.isActing()
  // During a recovery its runner alone decides, and without a runner the answer is no. Otherwise a
  // reload is offered only after a failure and once all work has stopped, so that it doesn't
  // compete with a read that is still running.
  const canReload = (): boolean =>
    flow.isRecovering ? (parts.recovery.runner.value?.retryable ?? false) : hasFailed() && !isAtWork()

  // proxyRefs lets the page read the computed values without .value and keeps them reactive.
  return proxyRefs({
    screen,
    objects,
    preparing: computed(() =>
      describePreparing({
        production: flow.production,
        isRunning: parts.production.isAwaited(),
        hasFailed: flow.hasFailed,
        isPreparationPending: flow.isPreparationPending,
        isWorkbenchPending: facts.hasOpenOperation,
        pageError: flow.pageError,
        isEntering: flow.isEntering,
        isRecovering: flow.isRecovering,
        canReload: canReload(),
        objects: objects.value,
      }),
    ),
    persons: computed(() => {
      const { persons, regeneration, sheets: open } = parts
      // While the person's sheet is hidden, the one being drawn again is shown in the list
      // instead. An empty name adds no entry.
      const name = open.isPersonHidden ? regeneration.personName.value : ''
      // Compared by name, so that nobody appears twice. The extra entry leads the list until
      // generatingPeople has the same name, and then drops out.
      const isListed = persons.generatingPeople.some((person) => person.name === name)
      return {
        items: persons.libraryItems,
        generating: [
          ...(name && !isListed ? [{ key: 'submitting-regeneration', name }] : []),
          ...persons.generatingPeople,
        ],
        ready: persons.ready,
        error: persons.listError,
        more: persons.hasMore,
        moreState: persons.moreState,
        busy: facts.isBusy,
      }
    }),
    form: computed(() => describeForm(parts)),
    dubbing: computed(() => {
      const { canStartNow, isRequested, isRequestBlocked, isLocked } = parts.advance.languageFacts()
      const isStarting = parts.video.isStarting()
      return {
        language: flow.language,
        busy: facts.isBlocked || isStarting,
        active: flow.isActive,
        languageLocked: parts.video.isOrdered() || isRequested,
        submitDisabled: isLocked,
        preparingAssets: flow.isPreparingAssets,
        canStartWhilePreparing: canStartNow,
        videoRequested: isRequested,
        videoRequestBlocked: isRequestBlocked,
      }
    }),
    chooseLanguage(id: string): void {
      // The id is a plain string, so it is looked up in the known languages first. An unknown one
      // leaves the language as it was.
      const language = DUB_LANGUAGES.find((one) => one === id)
      if (language) flow.language = language
    },
    video: computed(() => videoFactsOf(flow)),
    pointsStatus: computed(() => (parts.steps.isCostKnown() ? billingStatusText(flow.production) : '')),
    confirmation: computed(() => points.shown.confirmation && describeStart(points.shown.confirmation)),
  })
}
