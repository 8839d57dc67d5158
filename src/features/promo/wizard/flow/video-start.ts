/*
 * Sends the request to make a promo video and keeps the flow in step with the server's answer. One
 * path asks for a video that begins after the assets and records the returned request in the
 * workspace; the other sends an order for a handoff and follows the video that was started. The
 * order is shared state: it outlives an attempt with an unclear outcome, so that a retry repeats
 * it. After a wait, `isCurrent` decides whether an answer may still touch the flow.
 */
import { shallowRef } from 'vue'
import { isRefusal } from '@/api/api-client-error'
import { isPointsInsufficientError } from '@/features/create/billing/points-shortfall'
import { showToast } from '@/platform/messages'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { DubLanguage } from '../../workbench/dub-languages'
import type { PromoVersionRef } from '../../workbench/records/fields'
import type { PromoVideoStart, PromoVideoStartRequest } from '../../workbench/records/generation-progress'
import type { PromoWorkspace } from '../../workbench/records/promo-workspace'
import { isAccessDenied } from '../../workbench/workbench-error'
import type { FlowCore, FlowOf } from './flow-core'
import { phaseOf } from './flow-stages'
import { handoffOf, hasHandoff, hasVideoBegun, isVideoRequested, videoFactsOf, type VideoFacts } from './video-facts'

/** The same order is sent again until its outcome is known: there is one video for one set of assets. */
interface VideoOrder {
  handoff: PromoVersionRef
  language: DubLanguage
}

interface StartParts {
  core: FlowCore
  flow: FlowOf<'language' | 'resume'>
  /** Something else is being done that must end first. */
  isBlocked(): boolean
  canStartNow(): boolean
  applyWorkspace(workspace: PromoWorkspace): void
  reloadWorkspace(): Promise<boolean>
  goToVideo(facts: VideoFacts): void
  /** The video costs more than its creator has. */
  noteShortage(): void
  noteFailure(error: unknown): void
  settled(): void
}

export type FlowVideoStart = ReturnType<typeof createVideoStart>

export function createVideoStart({ core, flow, ...parts }: StartParts) {
  const starting = core.createBusyFlag()
  const order = shallowRef<VideoOrder>()

  /** The server begins as soon as it has all assets. */
  async function startAfterAssets(workbench: PromoAssetWorkbenchApi, isCurrent: () => boolean): Promise<void> {
    const { workspace, language } = flow
    const scope = workspace?.asset_confirmation_scope
    if (!workspace || !scope) return
    // A snapshot that the workbench still holds goes before the one that the workspace tells. With
    // neither, `confirmation_operation` is left out of the request altogether.
    const confirmation = workbench.pendingAssetSnapshot() ?? workspace.asset_confirmation_pending
    const wanted = { language, scope_digest: scope, ...(confirmation && { confirmation_operation: confirmation }) }
    let request: PromoVideoStartRequest
    try {
      request = await workbench.startVideoAfterAssets(wanted)
    } catch (error) {
      if (!isCurrent()) return
      if (isAccessDenied(error)) return parts.noteFailure(error)
      // A failed call doesn't prove that the server got nothing. The workspace is read again
      // first, and the message appears only when no request shows up there.
      await parts.reloadWorkspace()
      if (isCurrent() && !isVideoRequested(videoFactsOf(flow))) {
        showToast({ text: '暂未确认制作请求，请重试', isFailure: true })
      }
      return
    }
    // The workspace is taken from the flow anew, because another may have been applied during the
    // wait; spreading the one from before would undo it.
    if (!isCurrent() || !flow.workspace) return
    flow.language = request.language
    parts.applyWorkspace({ ...flow.workspace, video_start_request: request })
  }

  function follow(start: PromoVideoStart): void {
    order.value = undefined
    // The start is written to `resume` while that is set, and otherwise to the workspace. The
    // facts are read only afterwards, so that they can include it.
    if (flow.resume) flow.resume = { ...flow.resume, video_start: start }
    else if (flow.workspace) parts.applyWorkspace({ ...flow.workspace, video_start: start })
    const facts = videoFactsOf(flow)
    if (facts) parts.goToVideo(facts)
  }

  /** Nobody has said yes: the assets themselves tell whether the video was begun. True when there is nothing left to say. */
  async function lookUp(workbench: PromoAssetWorkbenchApi, sent: VideoOrder, isCurrent: () => boolean) {
    try {
      const workspace = await workbench.workspace(true)
      // True here only means that nothing may be said: the answer belongs to a flow that has moved
      // on.
      if (!isCurrent()) return true
      parts.applyWorkspace(workspace)
      if (hasVideoBegun(workspace)) {
        order.value = undefined
        parts.goToVideo(workspace)
        return true
      }
      // The handoff still stands and no video has begun, so the outcome stays open. False leaves
      // the message, and the fate of the order, to the caller.
      if (hasHandoff(workspace, sent.handoff)) return false
      order.value = undefined
      core.goTo('assets')
      showToast({ text: '资产状态已变化，请重新确认资产', isFailure: true })
      return true
    } catch (error) {
      if (!isCurrent()) return true
      if (!isAccessDenied(error)) return false
      parts.noteFailure(error)
      return true
    }
  }

  async function startNow(workbench: PromoAssetWorkbenchApi, isCurrent: () => boolean): Promise<void> {
    const handoff = handoffOf(videoFactsOf(flow))
    if (!handoff || flow.isPreparingAssets) return
    const known = order.value
    // A former order is reused only while the facts still carry its handoff. After a change of
    // handoff a new one is made, with the language chosen now.
    const sent = known && hasHandoff(videoFactsOf(flow), known.handoff) ? known : { handoff, language: flow.language }
    // Stored before the call, so that a lost answer leaves an order to repeat.
    order.value = sent
    let [isRefused, isShortOfPoints] = [false, false]
    try {
      const start = await workbench.startVideo(sent)
      if (!isCurrent()) return
      // An answer without a start, or a handoff that changed during the wait, goes on to the same
      // lookup as a failure.
      if (start && hasHandoff(videoFactsOf(flow), sent.handoff)) return follow(start)
    } catch (error) {
      if (!isCurrent()) return
      isRefused = isRefusal(error)
      isShortOfPoints = isPointsInsufficientError(error)
    }
    if (await lookUp(workbench, sent, isCurrent)) return
    // A refusal settles the order, and the next attempt builds a new one. After a dropped
    // connection, for instance, it is kept and sent again.
    if (isRefused) order.value = undefined
    if (isShortOfPoints) return parts.noteShortage()
    const text = isRefused ? '制作请求未受理，请核对资产后重试' : '暂未确认制作请求，请重试核对同一任务'
    showToast({ text, isFailure: true })
  }

  return {
    order,
    /** The order for these assets is sent again as it was, even if another language is chosen meanwhile. */
    isOrdered: (): boolean => order.value !== undefined && hasHandoff(videoFactsOf(flow), order.value.handoff),
    isStarting: starting.isOn,
    async start(): Promise<void> {
      const { workbench } = flow
      const isRequested = isVideoRequested(videoFactsOf(flow))
      if (!workbench || phaseOf(flow.stage) !== 'start' || isRequested || starting.isOn() || parts.isBlocked()) return
      const isCurrent = core.capture('workbench')
      // Nothing is awaited between the test of `isOn` and this line, so two quick calls can't both
      // get through.
      const end = starting.begin()
      await (parts.canStartNow() ? startAfterAssets(workbench, isCurrent) : startNow(workbench, isCurrent))
      end()
      if (isCurrent()) parts.settled()
    },
    reset: (): void => void (order.value = undefined),
  }
}
