/*
 * Gathers what the flow knows into plain facts and pairs them with the reads they can lead to,
 * then stores the result of createFlowPolling as parts.polling. The facts have the shape that
 * nextPoll and nextRecovery judge, and are built anew on each call, so a decision rests on the
 * flow as it is then. Ordinary tasks read the production, the assets, a wished video or a
 * confirmation. Recovery tasks look again at steps whose end is unknown, and the asset and
 * preparation ones then try to finish the handoff.
 */
import { showToast } from '@/platform/messages'
import { promoPreparationStatus } from '../../creations/preparation'
import type { PromoOperation } from '../../workbench/records/operation'
import { isBillingOpen, isRoundTimedOut } from './billing-texts'
import { areFirstAssetsPending } from './first-assets'
import type { FlowParts } from './flow-parts'
import { phaseOf } from './flow-stages'
import type { PollFacts, PollTask } from './next-poll'
import { createFlowPolling } from './polling'
import { handoffOf, hasVideoBegun, isVideoRequested, videoFactsOf } from './video-facts'

const RUNNING = ['preparing', 'queued', 'running', 'waiting']

/** Only the newest operation of each requirement counts. */
function isAnyRunning(operations: readonly PromoOperation[]): boolean {
  // A Map keeps the last value given for a key, so the list must run from oldest to newest. Two
  // entries for one requirement, first 'running' and then a state outside RUNNING, count as not
  // running.
  const newest = new Map(operations.map((operation) => [operation.requirement_id, operation.state]))
  return [...newest.values()].some((state) => RUNNING.includes(state))
}

/** Keeps what the page shows in step with the server. */
export function joinPolling(parts: FlowParts): void {
  const { core, sheets } = parts
  const { flow } = core
  const isAtAssets = () => !flow.isRecovering && phaseOf(flow.stage) === 'assets' && !flow.hasBackedToIntro
  const firstAssets = () => isAtAssets() && areFirstAssetsPending(flow.production?.first_assets)
  /** Nothing can be chosen for them, and nobody else asks. */
  const areCharactersUnclear = () => isAtAssets() && flow.workspace !== null && parts.facts.charactersPreparing !== ''
  const isStillDrawn = () => isAtAssets() && flow.isPresented && parts.facts.isStillDrawn

  function statusOf(): PollFacts['status'] {
    // Without a production this is null and ends up as 'other', for which nextPoll does not read
    // the assets.
    const status = flow.production && promoPreparationStatus(flow.production)
    return status === 'ready' || status === 'preparing' ? status : 'other'
  }

  // A workspace that isn't loaded counts as undefined too, so a remembered snapshot alone makes
  // this true. Without a workbench there is no snapshot and it is false.
  const isBatchUnheard = (): boolean =>
    flow.workspace?.asset_confirmation_pending === undefined && flow.workbench?.pendingAssetSnapshot() !== undefined

  const facts = (): PollFacts => ({
    isActive: flow.isActive,
    stage: flow.stage,
    isPreparingAssets: flow.isPreparingAssets,
    isBatchUnheard: flow.isPreparingAssets && isBatchUnheard(),
    status: statusOf(),
    isLive: flow.production !== null && !['abandoned', 'revoking'].includes(flow.production.state),
    isBillingOpen: isBillingOpen(flow.production),
    isTimedOut: isRoundTimedOut(flow.production),
    delivery: flow.production?.final_delivery?.state,
    isVideoRequested: isVideoRequested(videoFactsOf(flow)),
    hasError: flow.hasFailed || flow.pageError !== '' || flow.workbenchError !== '',
    isDrawing:
      isAnyRunning(flow.workspace?.operations ?? []) || firstAssets() || isStillDrawn() || areCharactersUnclear(),
    mayCheckHandoff: parts.bindings.mayCheckHandoff(),
  })

  function mustWait(task: PollTask): boolean {
    // A production read waits just for a production request under way. The video start and the
    // confirmation don't wait at all; the assets have the long list below.
    if (task === 'production') return parts.production.isRunning()
    if (task !== 'assets') return false
    const { preview } = parts.objects
    // A preview that is itself 'waiting' doesn't hold the read back, unlike one in another phase.
    const isSomethingOpen =
      sheets.overlay !== '' || sheets.isFormOpen || (preview !== null && preview.phase !== 'waiting')
    const isPreparing = firstAssets() && (parts.displays.isPreparing() || parts.facts.isPersonOpen)
    const isUnsettled = flow.isPreparationPending || parts.facts.isHeldUp
    return parts.production.isRunning() || parts.entry.isReading() || isUnsettled || isSomethingOpen || isPreparing
  }

  async function readAssets(): Promise<void> {
    const { firstAsset } = parts.facts
    // Set only for a character that is still drawn; for other kinds the workspace is what gets
    // read.
    const personKey = isStillDrawn() && firstAsset?.kind === 'character' ? firstAsset.operation_key : null
    if (personKey) await parts.persons.loadInitialCandidate(personKey)
    if (parts.steps.mustReadProduction()) return parts.steps.refresh({ isSilent: true })
    // Taken before countCheck(), so the condition below goes by the answer from before this check
    // was counted.
    const mayCheckHandoff = parts.bindings.mayCheckHandoff()
    if (mayCheckHandoff) parts.bindings.countCheck()
    // The reload is skipped when a person was just read, no operation runs and no handoff may be
    // checked.
    if (mayCheckHandoff || !personKey || isAnyRunning(flow.workspace?.operations ?? [])) {
      await parts.workspace.reload()
    }
  }

  async function readVideoStart(): Promise<void> {
    await parts.workspace.reload()
    // Taken after the reload, and the stage is looked at again as well, because somebody may have
    // moved on while it ran.
    const known = videoFactsOf(flow)
    if (phaseOf(flow.stage) === 'start' && known && hasVideoBegun(known)) parts.advance.goToVideo(known)
  }

  async function confirmOn(): Promise<void> {
    // A null or missing value in the workspace falls back to the snapshot kept by the workbench;
    // false does not.
    const hasBatch = flow.workspace?.asset_confirmation_pending ?? flow.workbench?.pendingAssetSnapshot()
    if (hasBatch) return parts.batch.confirmAll({ isBackground: true })
    await parts.workspace.reload()
    // The stage stays as it is and just the preparing mark goes. Without a handoff the mark
    // remains, so nextPoll can ask for the confirmation again.
    if (handoffOf(flow.workspace)) core.goTo(flow.stage, { isPreparingAssets: false })
  }

  async function finishHandoff(): Promise<void> {
    const isOpen = flow.handoffPhase !== 'idle' && !parts.facts.hasOpenOperation && phaseOf(flow.stage) !== 'start'
    if (!isOpen) return
    // A missing snapshot also differs from 'unbound', so it takes the usual way on. Only an
    // explicit 'unbound' drops the handoff and asks for another try.
    if (flow.workbench?.confirmationSnapshot()?.state !== 'unbound') return parts.advance.finishHandoff()
    // Back at 'idle', isHandingOver turns false and nextRecovery has no handoff left to ask about.
    core.noteHandoff('idle')
    showToast({ text: '原交接已结清，请核对资产后重试', isFailure: true })
  }

  parts.polling = createFlowPolling({
    core,
    flow,
    facts,
    mustWait,
    tasks: {
      production: () => parts.steps.refresh({ isSilent: true }),
      'video-start': readVideoStart,
      confirmation: confirmOn,
      assets: readAssets,
    },
    // While isHeldUp is true nextRecovery returns null, so no recovery starts beside a
    // confirmation, a running read or a review. A ready production also waits until its uses are
    // restored.
    recoveryFacts: () => ({
      isHeldUp:
        parts.batch.isConfirming() ||
        flow.isRecovering ||
        !flow.production ||
        !flow.isActive ||
        parts.production.isRunning() ||
        parts.entry.isReading() ||
        parts.uses.isChecking() ||
        (statusOf() === 'ready' && !parts.uses.isRestored()) ||
        parts.review.isActing(),
      isAssetPending: parts.objects.pending && !parts.objects.recoveryPaused,
      isPreparationPending: flow.isPreparationPending,
      isHandingOver: flow.handoffPhase !== 'idle',
    }),
    recoveryTasks: {
      // The pending asset is settled first, since finishHandoff looks at the phase and the open
      // operation as they stand after it.
      asset: async () => {
        await parts.objects.checkPending()
        await finishHandoff()
      },
      preparation: async () => {
        await parts.production.run((client) => client.refresh(), { isSilent: true })
        await finishHandoff()
      },
      handoff: finishHandoff,
    },
  })
}
