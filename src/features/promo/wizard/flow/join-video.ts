/*
 * Creates the parts that lead from staged choices through their confirmation to the start of a
 * video. They share the flow, the failure handling and a few wrappers that look up their target at
 * the time of the call. The order matters: staging goes directly into advance and batch, and batch
 * takes a method from advance.
 */
import { createFlowAdvance } from './advance'
import { createFlowBatch } from './batch'
import type { FlowParts } from './flow-parts'
import { createStagedChoices } from './staged-choices'
import { createVideoStart } from './video-start'
import type { VideoFacts } from './video-facts'

/** From the chosen assets to a video that is being made. */
export function joinVideo(parts: FlowParts): void {
  const { core, noteFailure } = parts
  const { flow } = core
  const applyWorkspace = (workspace: Parameters<typeof parts.workspace.apply>[0]) => parts.workspace.apply(workspace)
  const goToVideo = (facts: VideoFacts, isPreparing = false) => parts.advance.goToVideo(facts, isPreparing)
  const settled = () => parts.polling.settled()
  const forgetBindings = () => parts.bindings.forget()
  const readPersons = () => void parts.persons.readUsesAgain()

  parts.staging = createStagedChoices({
    core,
    flow,
    noteFailure,
    restoreTile: (choice, isCurrent) => parts.objects.restoreConfirmationTile(choice, isCurrent),
    restoreImages: (choice, isCurrent) => parts.persons.restoreConfirmationImages(choice, isCurrent),
  })

  parts.advance = createFlowAdvance({
    core,
    flow,
    noteFailure,
    applyWorkspace,
    readPersons,
    forgetBindings,
    settled,
    staging: parts.staging,
    closeAll: () => parts.assets.closeAll(),
    isAtWork: () => parts.assets.isAtWork(),
  })

  // Must come after parts.advance, because noteReview is read from it right here and not at the
  // time of the call.
  parts.batch = createFlowBatch({
    core,
    flow,
    noteFailure,
    applyWorkspace,
    readPersons,
    goToVideo,
    forgetBindings,
    settled,
    staging: parts.staging,
    // Stricter than isInSight: a page that can be used but whose next step is disabled is in
    // sight, yet may not confirm.
    mayConfirm: () => parts.facts.isInteractive && !parts.facts.nextDisabled,
    isInSight: () => parts.facts.isInteractive,
    noteReview: parts.advance.noteReview,
    readEntry: () => parts.entry.read({ isSilent: true, isFresh: true }),
  })

  parts.video = createVideoStart({
    core,
    flow,
    noteFailure,
    applyWorkspace,
    goToVideo,
    settled,
    isBlocked: () => parts.facts.isBlocked,
    canStartNow: () => parts.advance.languageFacts().canStartNow,
    reloadWorkspace: () => parts.workspace.reload(),
    // Null says that the missing amount is unknown, so a shortfall is shown and not the question
    // about the start.
    noteShortage: () => void parts.points.noteShortage(null),
  })
}
