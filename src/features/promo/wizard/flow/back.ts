import { isRoundTimedOut } from './billing-texts'
import type { FlowParts } from './flow-parts'
import { stageBefore } from './flow-stages'
import { chooseBack, type BackFacts, type BackStep } from './screen-choice'

/** What the way back does, wherever the creator is. */
export function createFlowBack(parts: FlowParts): () => void {
  const { core, sheets, facts } = parts
  const { flow } = core

  /** The server makes all props and scenes, and nobody plays in the video. */
  const hasNoAssets = (): boolean =>
    flow.workspace?.capabilities.automatic_object_assets === true && facts.visible.length === 0

  const read = (): BackFacts => ({
    isTimedOut: isRoundTimedOut(flow.production),
    hasDelivery: flow.production?.final_delivery !== undefined,
    isStartingVideo: parts.video.isStarting(),
    stage: flow.stage,
    isFormOpen: sheets.isFormOpen,
    hasBackedToIntro: flow.hasBackedToIntro,
    hasNoAssets: hasNoAssets(),
    isInteractive: facts.isInteractive,
    isRecovering: flow.isRecovering,
    isBusy: facts.isBusy || parts.recovery.shown.isChecking,
    hasProduction: flow.production !== null,
  })

  async function returnToStageBefore(): Promise<void> {
    core.goTo(stageBefore(flow.stage) ?? 'assets')
    if (flow.stage !== 'assets' || !flow.resume) return
    const isCurrent = core.capture('productionId')
    await parts.entry.read({ isSilent: true, isFresh: true })
    // Only now is it known that there is nothing to go back to.
    if (isCurrent() && hasNoAssets()) await parts.exit.leave()
  }

  function returnToPrevious(): void {
    if (parts.navigation.returnToVisited()) return
    // A production that is gone on with was opened from a list, and showed no introduction.
    if (flow.creationId) parts.exit.ask()
    else flow.hasBackedToIntro = true
  }

  const STEPS: Readonly<Record<BackStep, () => unknown>> = {
    leave: () => void parts.exit.leave(),
    stay: () => undefined,
    'stage-before': returnToStageBefore,
    'close-form': () => parts.form.close(),
    'ask-to-exit': () => parts.exit.ask(),
    'previous-asset': returnToPrevious,
  }

  return () => {
    const step = chooseBack(read())
    if (step !== 'stay') parts.navigation.dropTaps()
    STEPS[step]()
  }
}
