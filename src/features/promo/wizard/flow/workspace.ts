/*
 * Ties the flow to the workbench of one production and takes in the readings of its workspace.
 * They come from the cache while binding, from the subscription and from `reload`, and all of them
 * go through `apply`, which stores the workspace, may send the flow back to the assets, and may
 * ask for a check of the handoff. `bind` releases the former binding first, so that at most one
 * workbench and one subscription are held.
 */
import { showToast } from '@/platform/messages'
import {
  createPromoAssetWorkbenchApi,
  type PromoAssetWorkbenchApi,
} from '../../workbench/api/create-asset-workbench-api'
import type { PromoOperation } from '../../workbench/records/operation'
import type { PromoWorkspace } from '../../workbench/records/promo-workspace'
import { upsertOperation } from '../../workbench/tiles/generations'
import { toPromoWorkbenchError } from '../../workbench/workbench-error'
import type { FlowCore, FlowOf } from './flow-core'
import { phaseOf } from './flow-stages'
import { handoffOf, hasHandoff, hasVideoBegun, isVideoRunning, videoFactsOf } from './video-facts'

interface WorkspaceParts {
  core: FlowCore
  flow: FlowOf<'workbench' | 'workspace' | 'resume'>
  invalidate(): void
  noteFailure(error: unknown): void
  /** Another workbench is there, or none. */
  bound(): void
  applied(workspace: PromoWorkspace): void
  /** An earlier handoff has to be checked first. */
  checkHandoff(): void
  hasStagedChoices(): boolean
  bindingsChanged(): void
}

export type FlowWorkspace = ReturnType<typeof createFlowWorkspace>

/** The assets of the production that the page works with: where they are read, and the newest record of them. */
export function createFlowWorkspace({ core, flow, ...parts }: WorkspaceParts) {
  let boundId = ''
  let stopListening: (() => void) | undefined

  function release(): void {
    // Kept aside because the fields are emptied and `bound` is called before the disposal. Whoever
    // reacts to that call finds null, and not a workbench that is about to go.
    const former = flow.workbench
    stopListening?.()
    stopListening = undefined
    flow.workbench = null
    flow.workspace = null
    flow.resume = null
    boundId = ''
    parts.bound()
    former?.dispose()
  }

  function bind(productionId: string): PromoAssetWorkbenchApi {
    // A second call for the same production keeps the workbench, its subscription and the
    // workspace as they are.
    if (flow.workbench && boundId === productionId) return flow.workbench
    release()
    const workbench = createPromoAssetWorkbenchApi(productionId, flow.ownerId, parts.invalidate, parts.noteFailure)
    boundId = productionId
    flow.workbench = workbench
    parts.bound()
    const known = workbench.cachedWorkspace()
    if (known) apply(workbench.observeWorkspace(known))
    stopListening = workbench.subscribeWorkspace((workspace) => {
      // The listener compares with the workbench of its own binding, so a late call from a former
      // one changes nothing. It also keeps out while `resume` is set, since `apply` would clear
      // that.
      const isShown = flow.isActive && flow.workbench === workbench && flow.production?.id === productionId
      if (isShown && !flow.resume) apply(workspace)
    })
    return workbench
  }

  /** The assets have changed since the video was started, so that it won't be made of them. */
  function hasLostVideo(next: PromoWorkspace): boolean {
    // Example: a video was started for handoff A and isn't running. A next workspace with handoff
    // B and no video begun means that it is lost; one that still carries A doesn't.
    const former = videoFactsOf(flow)
    return (
      phaseOf(flow.stage) === 'video' &&
      former?.video_start !== undefined &&
      !isVideoRunning(former) &&
      !hasVideoBegun(next) &&
      !hasHandoff(next, former.video_start.handoff)
    )
  }

  function mustCheckHandoff({ handoff_recovery: recovery, ...workspace }: PromoWorkspace): boolean {
    if (!recovery || flow.isPreparingAssets || workspace.asset_confirmation_background_pending) return false
    // Adopting changes the workbench, so it comes last, after every reason against it has been
    // ruled out.
    return !parts.hasStagedChoices() && flow.workbench?.adoptHandoffRecovery(recovery) === true
  }

  function apply(workspace: PromoWorkspace): void {
    // Must be asked before the assignment below: it compares the facts still in the flow with the
    // new workspace.
    const isLost = hasLostVideo(workspace)
    flow.workspace = workspace
    flow.resume = null
    if (isLost) {
      core.goTo('assets')
      if (flow.isActive) showToast({ text: '资产状态已变化，请重新确认资产', isFailure: true })
    }
    // The workspace is stored by now, but `applied` isn't called for it, even when a check is
    // already under way and no new one begins.
    if (mustCheckHandoff(workspace)) {
      if (flow.isActive && !flow.isRecovering && flow.handoffPhase !== 'checking') parts.checkHandoff()
      return
    }
    if (phaseOf(flow.stage) === 'start' && !flow.isPreparingAssets && !handoffOf(workspace)) core.goTo('assets')
    parts.applied(workspace)
  }

  /** Gives false when the answer no longer counts. With `throws` the caller deals with failures. */
  async function reload({ projection = 'full' as 'full' | 'bindings', throws = false } = {}): Promise<boolean> {
    const { workbench } = flow
    if (!workbench || !flow.production || !flow.isActive) return false
    const isCurrent = core.capture('workbench', 'productionId', 'entry')
    try {
      const workspace = await workbench.workspace(true, projection)
      if (!isCurrent()) return false
      apply(workspace)
      if (projection === 'bindings') parts.bindingsChanged()
      return true
    } catch (error) {
      if (!isCurrent()) return false
      // A failure that no longer counts has given false above, even with `throws`. Without
      // `throws`, only a forbidden one is passed on, and the others show in nothing but the
      // result.
      if (throws) throw error
      if (toPromoWorkbenchError(error).kind === 'forbidden') parts.noteFailure(error)
      return false
    }
  }

  return {
    bind,
    release,
    apply,
    reload,
    boundId: (): string => boundId,
    /** Something that the server was asked to draw shows at once, and not only with the next reading. */
    publish(operation: PromoOperation): void {
      const { workspace } = flow
      if (workspace) {
        // This goes past `apply`, so it neither moves the stage nor calls `applied`.
        flow.workspace = { ...workspace, operations: upsertOperation(workspace.operations, operation) }
      }
    },
  }
}
