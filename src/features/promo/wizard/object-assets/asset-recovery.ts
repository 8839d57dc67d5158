/*
 * Asks the workbench about its pending intent and brings the page in line with the answer. `check`
 * does so quietly, while `recover` runs as a busy task and tells the result. Both hand the answer
 * to `apply`, which deals with generations itself and leaves the other actions to `settle`. A use
 * whose check failed stays marked in `unverifiedUseKey` until an answer for it arrives.
 */
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoWorkbenchIntent } from '../../workbench/commands/intent'
import type { PromoUseView } from '../../workbench/records/asset-use'
import type { PromoOperation } from '../../workbench/records/operation'
import { generationStateText } from '../../workbench/tiles/generations'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { toPromoWorkbenchError } from '../../workbench/workbench-error'
import type { AssetsCore, AssetsOf } from './assets-core'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import type { AssetPreview } from './preview'

type Answer = Awaited<ReturnType<PromoAssetWorkbenchApi['recover']>>

const isGeneration = ({ action }: PromoWorkbenchIntent): boolean => action === 'generate' || action === 'resume'

/** Finds out what became of the operation that the workbench has written down. */
export function createAssetRecovery(
  options: PromoAssetWorkbenchOptions,
  core: AssetsCore,
  preview: AssetPreview,
  showUseView: (view: PromoUseView, requirement: PromoStageRequirement) => Promise<void>,
) {
  const assets: AssetsOf<'unverifiedUseKey' | 'error'> = core.assets

  const isUse = (intent: PromoWorkbenchIntent | null, key: string): boolean =>
    intent?.action === 'use' && intent.command.operation_key === key

  async function settle(intent: PromoWorkbenchIntent, answer: Answer, wasAsked: boolean): Promise<void> {
    const requirement = options.requirement()
    const { action } = intent
    // The action tells which type the answer has, hence the casts. A view for the requirement on
    // the screen is shown and ends the matter here; one for another requirement only leads to a
    // new reading below.
    if (action === 'prepare-view' && requirement && (answer as PromoUseView).requirement_id === requirement.id) {
      return showUseView(answer as PromoUseView, requirement)
    }
    if (action === 'handoff' && answer && 'state' in answer && answer.state === 'ready') options.handedOff()
    if (action !== 'use') preview.close()
    if (wasAsked && action !== 'use' && action !== 'handoff') core.say('制作进度已同步')
    await options.changed()
  }

  async function apply(intent: PromoWorkbenchIntent, answer: Answer, wasAsked: boolean, isCurrent: () => boolean) {
    const workbench = options.controller()
    if (isUse(intent, assets.unverifiedUseKey)) assets.unverifiedUseKey = ''
    if (!isGeneration(intent)) {
      // While the workbench still has something pending, nothing is settled, so `handedOff` and
      // `changed` aren't called too early.
      if (!workbench?.pending()) await settle(intent, answer, wasAsked)
      return
    }
    // Only generations need the screen to be the same. Other answers to a check are settled above
    // even if another requirement has come up meanwhile.
    if (!isCurrent()) return
    assets.error = ''
    if (wasAsked) core.say(generationStateText(answer as PromoOperation))
    await options.changed()
  }

  function noteFailedCheck(workbench: PromoAssetWorkbenchApi, intent: PromoWorkbenchIntent, failure: unknown): void {
    const { operation_key: key } = intent.command
    // The pending intent is read again, because the use may have been settled or replaced during
    // the wait. Only the same use is marked as unverified.
    if (intent.action === 'use' && isUse(workbench.pending(), key)) assets.unverifiedUseKey = key
    if (toPromoWorkbenchError(failure).kind === 'forbidden') core.report(failure)
  }

  return {
    /** A choice is on its way, and the server couldn't say what became of it. */
    isUseUnverified: (): boolean =>
      assets.isPending && isUse(options.controller()?.pending() ?? null, assets.unverifiedUseKey),
    /** Only looks, and sends nothing. */
    async check(): Promise<void> {
      const workbench = options.controller()
      const intent = workbench?.pending()
      // A generation with the key of the current run is already being followed, so it isn't asked
      // about a second time.
      if (!workbench || !intent || (isGeneration(intent) && assets.run?.key === intent.command.operation_key)) return
      const isCurrent = core.capture()
      try {
        const answer = await workbench.recover(true)
        // An answer from a workbench that was replaced during the wait, or for a page no longer
        // active, is dropped.
        if (answer && options.controller() === workbench && options.active())
          await apply(intent, answer, false, isCurrent)
      } catch (failure) {
        if (options.controller() === workbench) noteFailedCheck(workbench, intent, failure)
      }
    },
    /** Its creator wants to go on: what the server doesn't have is sent again. */
    async recover(): Promise<void> {
      const workbench = options.controller()
      const intent = workbench?.pending()
      if (!workbench || !intent) return
      const isCurrent = core.capture()
      const answer = await core.runBusy((isWanted) => workbench.recover(false, isWanted), {
        // A failed generation is told in a passing message, any other failure in the `error`
        // field. A forbidden one invalidates the page either way.
        onFailure: (failure) => (isGeneration(intent) ? core.reportQuietly(failure, true) : core.report(failure)),
      })
      // The page reads nothing while the controller is busy, so this comes after it.
      if (answer && options.controller() === workbench && options.active()) await apply(intent, answer, true, isCurrent)
    },
  }
}
