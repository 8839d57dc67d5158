import { isRoundTimedOut } from './billing-texts'
import type { FlowParts } from './flow-parts'
import { chooseBack, type BackFacts, type BackStep } from './screen-choice'

/** What the way back does, wherever the creator is. An editor that lies over a sheet goes before the sheet does. */
export function createFlowBack(parts: FlowParts, dismissEditor: () => boolean): () => void {
  const { core, sheets, points, facts } = parts
  const { flow } = core

  /** The server makes all props and scenes, and nobody plays in the video. */
  const hasNoAssets = (): boolean =>
    flow.workspace?.capabilities.automatic_object_assets === true && facts.visible.length === 0

  const read = (): BackFacts => ({
    isConfirmingStart: points.shown.confirmation !== null,
    isShortOfPoints: points.shown.shortfall !== null,
    isTimedOut: isRoundTimedOut(flow.production),
    hasDelivery: flow.production?.final_delivery !== undefined,
    isStartingVideo: parts.video.isStarting(),
    isAskingForPictures: parts.picker.state.value !== undefined,
    stage: flow.stage,
    isPersonOpen: facts.isPersonOpen,
    isCandidateOpen: facts.isCandidateOpen,
    overlay: sheets.overlay,
    isFormOpen: sheets.isFormOpen,
    hasBackedToIntro: flow.hasBackedToIntro,
    hasNoAssets: hasNoAssets(),
    isInteractive: facts.isInteractive,
    isRecovering: flow.isRecovering,
    isBusy: facts.isBusy || parts.recovery.shown.isChecking,
    hasProduction: flow.production !== null,
  })

  async function returnToAssets(): Promise<void> {
    flow.stage = 'assets'
    if (!flow.resume) return
    const isCurrent = core.capture('productionId')
    await parts.entry.read({ isSilent: true, isFresh: true })
    // Only now is it known that there is nothing to go back to.
    if (isCurrent() && hasNoAssets()) await parts.exit.leave()
  }

  function returnToPrevious(): void {
    if (!parts.navigation.returnToVisited() && !flow.creationId) flow.hasBackedToIntro = true
  }

  const STEPS: Readonly<Record<BackStep, () => unknown>> = {
    'close-start': points.closeConfirmation,
    'close-shortfall': points.closeShortfall,
    leave: () => void parts.exit.leave(),
    stay: () => undefined,
    'close-consent': () => parts.picker.cancel(),
    'close-person': () => dismissEditor() || parts.persons.close(),
    'close-candidate': () => dismissEditor() || parts.regeneration.closeCandidate(),
    'close-exit': () => void (sheets.overlay = ''),
    'to-assets': returnToAssets,
    'close-form': () => parts.form.close(),
    'ask-to-exit': () => parts.exit.ask(),
    'close-overlay': () => parts.form.closeCreateSheet(),
    'previous-asset': returnToPrevious,
  }

  return () => {
    const step = chooseBack(read())
    if (step !== 'stay') parts.navigation.dropTaps()
    STEPS[step]()
  }
}
