import { showToast } from '@/platform/messages'
import type { PromoWorkspace } from '../../workbench/records/promo-workspace'
import { toPromoWorkbenchError } from '../../workbench/workbench-error'
import type { FlowCore, FlowOf } from './flow-core'
import { phaseOf } from './flow-stages'
import type { FlowStaging } from './staged-choices'
import { handoffOf, hasVideoBegun, isVideoRequested, videoFactsOf, type VideoFacts } from './video-facts'

interface AdvanceParts {
  core: FlowCore
  flow: FlowOf<'language' | 'workbenchError'>
  staging: FlowStaging
  applyWorkspace(workspace: PromoWorkspace): void
  /** Finds out who plays whom by now. */
  readPersons(): void
  /** Sheets, forms and taps that are still on their way belong to the assets. */
  closeAll(): void
  forgetBindings(): void
  /** Something is still being done about the assets. */
  isAtWork(): boolean
  noteFailure(error: unknown): void
  settled(): void
}

export type FlowAdvance = ReturnType<typeof createFlowAdvance>

/** The passage from the assets to the video. */
export function createFlowAdvance({ core, flow, staging, ...parts }: AdvanceParts) {
  /** The creator has to look at something before anything goes on by itself. */
  let needsReview = false
  let lastHandoffRef = ''

  function goToVideo(facts: VideoFacts, isPreparing = false): void {
    core.noteHandoff('idle')
    if (flow.hasBackedToIntro) return
    const { video_start_request: request, capabilities } = facts
    if (request && isVideoRequested(facts)) flow.language = request.language
    if (capabilities.automatic_asset_handoff) lastHandoffRef = handoffOf(facts)?.ref ?? lastHandoffRef
    parts.forgetBindings()
    parts.closeAll()
    // Not only on the way back to the assets: their cards would be empty for a moment.
    parts.readPersons()
    // A creator who has gone on from the assets stays at the step that they have reached.
    const reached = phaseOf(flow.stage) === 'start' ? flow.stage : 'language'
    core.goTo(hasVideoBegun(facts) ? 'generation' : reached, { isPreparingAssets: isPreparing })
    parts.settled()
  }

  function mayAdvance({ capabilities, video_generation: video, ...workspace }: PromoWorkspace): boolean {
    const handoff = workspace.coverage.state === 'ready' ? workspace.coverage.handoff : null
    const startsByItself = capabilities.automatic_asset_handoff === true && video.state !== 'unknown'
    const isDue = startsByItself || hasVideoBegun({ ...workspace, capabilities, video_generation: video })
    return isDue && handoff !== null && handoff.ref !== lastHandoffRef
  }

  return {
    goToVideo,
    needsReview: (): boolean => needsReview,
    noteReview: (isNeeded: boolean): void => void (needsReview = isNeeded),

    /** Called whenever something has changed that may have held it up. */
    advanceByItself(): void {
      const { workspace, workbench } = flow
      if (!workspace || !workbench || !flow.isActive || flow.resume) return
      // It was ordered for the moment in which the assets are ready, or while the phone was locked.
      if (phaseOf(flow.stage) === 'start' && hasVideoBegun(workspace)) return goToVideo(workspace)
      const isHeldUp = needsReview || flow.hasBackedToIntro || flow.isRecovering || flow.stage !== 'assets'
      if (isHeldUp || flow.handoffPhase !== 'idle' || staging.staged.choices.length > 0) return
      if (workspace.asset_confirmation_pending || workbench.pendingAssetSnapshot() || workbench.pending()) return
      if (!parts.isAtWork() && mayAdvance(workspace)) goToVideo(workspace)
    },

    /** The server has taken the assets, or says that it hasn't. */
    async finishHandoff(): Promise<void> {
      const { workbench } = flow
      if (!workbench || !flow.production) return
      const isCurrent = core.capture('workbench', 'productionId')
      const wasChecking = flow.handoffPhase !== 'idle'
      if (wasChecking) core.noteHandoff('checking')
      try {
        const workspace = await workbench.workspace(true)
        if (!isCurrent()) return
        parts.applyWorkspace(workspace)
        const isOpen = workbench.pending() !== null || workbench.pendingAssetSnapshot() !== undefined
        const isTaken = handoffOf(workspace) !== null && !isOpen && !workspace.asset_confirmation_pending
        if (isTaken) {
          staging.clear()
          goToVideo(workspace)
        } else if (wasChecking && !isOpen) {
          core.noteHandoff('idle')
          showToast({ text: '资产状态已变化，请核对后重新确认', isFailure: true })
        }
      } catch (error) {
        if (!isCurrent()) return
        const { kind, message } = toPromoWorkbenchError(error)
        if (kind === 'forbidden') parts.noteFailure(error)
        else flow.workbenchError = message
      }
    },

    /** What the language screen shows of the way to the video. */
    languageFacts() {
      const { workspace } = flow
      const facts = videoFactsOf(flow)
      const canStartNow =
        flow.isPreparingAssets &&
        workspace?.capabilities.video_start_after_assets === true &&
        workspace.asset_confirmation_scope !== undefined
      const isRequested = isVideoRequested(facts)
      return {
        canStartNow,
        isRequested,
        isRequestBlocked: facts?.video_start_request?.state === 'blocked',
        isLocked: isRequested || (!canStartNow && (flow.isPreparingAssets || !handoffOf(facts))),
      }
    },

    reset(): void {
      needsReview = false
      lastHandoffRef = ''
    },
  }
}
