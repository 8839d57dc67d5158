/*
 * Confirms the assets of a production and leads the creator on to the video. Everything starts in
 * `confirmAll`, for the creator or in the background, and takes one of two ways: `sendBatch` sends
 * the snapshot repeatedly until the server has settled it, while `goOnWithHandoff` checks that an
 * existing handoff still holds. A `Sending` goes along through the steps and tells after each wait
 * whether the result still matters. Errors of both ways end in `fail`, which may read the
 * workspace again to learn what became of the batch.
 */
import { failureFacts } from '@/api/api-client-error'
import { showScopedToast } from '@/components/toast/scoped-toast'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoAssetSnapshotReply } from '../../workbench/controller/batch-confirmation'
import type { PromoWorkspace } from '../../workbench/records/promo-workspace'
import { PromoWorkbenchError, toPromoWorkbenchError } from '../../workbench/workbench-error'
import type { FlowCore, FlowOf } from './flow-core'
import { phaseOf } from './flow-stages'
import type { FlowStaging } from './staged-choices'
import { handoffOf, hasHandoff, hasVideoBegun, type VideoFacts } from './video-facts'

interface BatchParts {
  core: FlowCore
  flow: FlowOf<'workbenchError'>
  staging: FlowStaging
  /** The creator may go on from the last asset. */
  mayConfirm(): boolean
  /** The assets can still be tapped on, or the creator waits on the language screen. */
  isInSight(): boolean
  applyWorkspace(workspace: PromoWorkspace): void
  /** Finds out who plays whom by now. */
  readPersons(): void
  goToVideo(facts: VideoFacts, isPreparing?: boolean): void
  noteReview(isNeeded: boolean): void
  forgetBindings(): void
  readEntry(): Promise<void>
  noteFailure(error: unknown): void
  settled(): void
}

/**
 * One run of `confirmAll`. Ask `isCurrent` after a wait and before changing the flow, since the
 * creator may have gone to another production meanwhile.
 */
interface Sending {
  workbench: PromoAssetWorkbenchApi
  isBackground: boolean
  isCurrent(): boolean
  say(text: string): void
}

const ROUND_MS = 3000
/**
 * Counted over a whole `sendUntilSettled`: 20 rounds of 3000 ms make about 60 seconds of pauses,
 * and round 21 gives up before it pauses.
 */
const MOST_HANDOFF_ROUNDS = 20
const pause = (): Promise<void> => new Promise((resolve) => setTimeout(resolve, ROUND_MS))

const countCompleted = ({ items }: PromoAssetSnapshotReply): number =>
  items.filter(({ state }) => state === 'completed').length

const reviewText = (names: readonly string[]): string =>
  names.length > 0 ? `请重新核对：${names.join('、')}` : '这批资产已变化，请核对当前选择后再确认'

export type FlowBatch = ReturnType<typeof createFlowBatch>

/** Sends all choices at once, and stays with them until the server has taken them over. */
export function createFlowBatch({ core, flow, staging, ...parts }: BatchParts) {
  const confirming = core.createBusyFlag()

  /** The button that goes on, as the creator reads it. */
  const buttonLabel = (): string => (flow.workspace?.capabilities.automatic_object_assets ? '下一步' : '确认全部资产')

  // Null when the run has gone out of date during the read, and then nothing is applied.
  async function readWorkspace({ workbench, isCurrent }: Sending): Promise<PromoWorkspace | null> {
    const workspace = await workbench.workspace(true)
    if (!isCurrent()) return null
    parts.applyWorkspace(workspace)
    parts.readPersons()
    return workspace
  }

  /** Waits for the handoff without sending anything. False when it takes too long. */
  async function awaitHandoff(sending: Sending, key: string, rounds: { count: number }): Promise<boolean> {
    for (;;) {
      if (rounds.count === 0) sending.say('资产已确认，正在交接')
      rounds.count += 1
      if (rounds.count > MOST_HANDOFF_ROUNDS) {
        sending.say(`交接尚未完成，进度已保存，点「${buttonLabel()}」继续`)
        return false
      }
      await pause()
      // True also for a run that is out of date: the caller asks `isCurrent` right afterwards and
      // stops there.
      if (!sending.isCurrent() || (await sending.workbench.assetSnapshotHandoffSettled(key))) return true
    }
  }

  /** Null when the creator goes on later, or elsewhere. */
  async function sendUntilSettled(sending: Sending, first: PromoWorkspace): Promise<PromoAssetSnapshotReply | null> {
    const { workbench, isBackground, isCurrent, say } = sending
    // Shared by the handoff waits of this run, so sending the snapshot again doesn't grant another
    // 20 rounds.
    const rounds = { count: 0 }
    // Starting at -1 makes the first pending reply count as progress, even with 0 completed items.
    let [completed, stalls] = [-1, 0]
    for (;;) {
      const reply = await workbench.confirmAssetSnapshot(flow.workspace ?? first)
      if (!isCurrent()) return null
      if (reply.state !== 'pending') return reply
      // A background run ends at its first pending reply. The creator is taken to the video
      // instead of waiting when the reply has `background_pending`.
      if (isBackground || reply.background_pending) {
        if (!isBackground) parts.goToVideo(flow.workspace ?? first, true)
        return null
      }
      core.noteHandoff('checking')
      if (reply.handoff_pending) {
        if (!(await awaitHandoff(sending, reply.operation_key, rounds))) return null
      } else {
        const count = countCompleted(reply)
        // Counts of 2, 2 and 2 give stalls of 0, 1 and 2, so the third reply ends the run. A new
        // highest count sets the stalls back to 0; a lower one is a stall too.
        stalls = count > completed ? 0 : stalls + 1
        completed = Math.max(count, completed)
        if (stalls === 0) say(`本次改选已完成 ${count} 项，正在核对剩余资产`)
        if (stalls === 2) {
          say(`本次改选已完成 ${count} 项，进度已保存，点「${buttonLabel()}」继续`)
          return null
        }
        await pause()
      }
      if (!isCurrent()) return null
    }
  }

  function askForReview({ isBackground }: Sending, named: string[]): void {
    // The set keeps a name from being told twice when it is both unsettled and outdated.
    const names = new Set([...named, ...staging.dropOutdated()])
    if (isBackground) {
      core.goTo('assets')
      void parts.readEntry()
    }
    parts.noteReview(true)
    showScopedToast(reviewText([...names]))
  }

  async function sendBatch(sending: Sending, first: PromoWorkspace): Promise<void> {
    const reply = await sendUntilSettled(sending, first)
    const workspace = reply && (await readWorkspace(sending))
    if (!reply || !workspace) return
    // The reply alone isn't enough: its handoff is compared with the workspace that was read after
    // it.
    const isInForce = hasHandoff(workspace, reply.handoff)
    const unsettled = reply.items.filter(({ state }) => state === 'review_required')
    // The names are looked up before `readAgain` below, while the staging is still as it was when
    // the reply came.
    const names = staging.namesOf(new Set(unsettled.map((item) => item.operation_key)))
    sending.workbench.finishAssetSnapshot(reply)
    staging.readAgain()
    if (reply.state === 'review_required' || !isInForce || workspace.asset_confirmation_pending) {
      return askForReview(sending, names)
    }
    parts.noteReview(false)
    flow.workbenchError = ''
    parts.forgetBindings()
    // Choices that are still staged after the reading keep the creator from being taken to the
    // video.
    if (staging.staged.choices.length === 0) parts.goToVideo(workspace)
  }

  /** For servers that take each choice at once: nothing is left to be sent. */
  async function goOnWithHandoff(sending: Sending, { coverage }: PromoWorkspace): Promise<void> {
    // This way sends nothing, so it refuses to go on while a choice is staged or the workbench has
    // something pending.
    const isSettled = handoffOf(flow.workspace) !== null && staging.staged.choices.length === 0
    if (!isSettled || sending.workbench.pending()) {
      throw new PromoWorkbenchError('整套资产确认暂不可用，已保留你的选择，请稍后再试')
    }
    // `coverage` belongs to the workspace from before this read, so a handoff that has changed
    // since then is noticed below.
    const workspace = await readWorkspace(sending)
    if (!workspace) return
    if (hasHandoff(workspace, coverage.handoff) && !workspace.asset_confirmation_pending) {
      return parts.goToVideo(workspace)
    }
    parts.noteReview(true)
    throw new PromoWorkbenchError('交接版本已变化，请核对当前资产')
  }

  /**
   * A refused batch would only be refused again. The workbench has dropped it unless the server still works on one; then
   * the choices stay, and can be changed.
   */
  async function fail(sending: Sending, error: unknown): Promise<void> {
    const { kind, message } = toPromoWorkbenchError(error)
    if (kind === 'forbidden') return parts.noteFailure(error)
    const wasAnswered = error instanceof PromoWorkbenchError || failureFacts(error).status !== undefined
    // Without an answer, or when this read fails too, the workspace stays null. Then `isOver`
    // can't hold, and no choice is dropped.
    const workspace = wasAnswered ? await readWorkspace(sending).catch(() => null) : null
    if (!sending.isCurrent()) return
    // Over means that neither the server nor the workbench holds a batch any more.
    const isOver = workspace && !workspace.asset_confirmation_pending && !sending.workbench.pendingAssetSnapshot()
    // It was ordered on another phone.
    if (isOver && hasVideoBegun(workspace)) return parts.goToVideo(workspace)
    const outdated = isOver ? staging.dropOutdated() : []
    if (isOver && phaseOf(flow.stage) === 'start') core.goTo('assets')
    // The workbench keeps the batch, but nothing sends it again by itself.
    const isKept = kind === 'pending' && sending.workbench.pendingAssetSnapshot() !== undefined
    const text = isKept ? `暂未收到确认结果，进度已保存，点「${buttonLabel()}」继续` : message
    // In the background an error is told when the batch is over; otherwise it passes silently.
    if (isOver || !sending.isBackground) showScopedToast(outdated.length > 0 ? reviewText(outdated) : text)
  }

  // Does nothing while another run is on, or without a workbench and a workspace. A background run
  // skips `mayConfirm`, but counts as current just as long as `isPreparingAssets` holds.
  async function confirmAll({ isBackground = false } = {}): Promise<void> {
    const { workbench, workspace } = flow
    if (!workbench || !workspace || confirming.isOn() || flow.handoffPhase === 'checking') return
    if (!isBackground && !parts.mayConfirm()) return
    // Kept apart from `isCurrent` for the clean-up: a background run that was called off must
    // still read the staging again and reset the phase.
    const isSame = core.capture('workbench', 'productionId')
    const isCurrent = (): boolean => isSame() && (!isBackground || flow.isPreparingAssets)
    const say = (text: string): void => {
      if (!isBackground) showScopedToast(text, () => isCurrent() && parts.isInSight())
    }
    const sending: Sending = { workbench, isBackground, isCurrent, say }
    const end = confirming.begin()
    if (!isBackground) core.noteHandoff('confirming')
    try {
      // The workbench is asked when the workspace says nothing of a pending batch. A plain false
      // there outweighs a snapshot that the workbench keeps.
      const hasBatch = workspace.asset_confirmation_pending ?? workbench.pendingAssetSnapshot()
      const isBatched = workspace.capabilities.asset_confirmation_snapshot || hasBatch
      const ended = isBatched ? sendBatch(sending, workspace) : goOnWithHandoff(sending, workspace)
      // However it has ended: the workbench may keep the batch, or have dropped it.
      await ended.finally(() => isSame() && staging.readAgain())
    } catch (error) {
      if (isCurrent()) await fail(sending, error)
    } finally {
      end()
      // Another production may have a handoff phase of its own by now, which this run must not
      // reset.
      if (isSame()) {
        core.noteHandoff('idle')
        parts.settled()
      }
    }
  }

  return { confirmAll, isConfirming: confirming.isOn }
}
