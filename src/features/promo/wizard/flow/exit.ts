/*
 * Takes the creator out of the wizard, with or without saving first. `ask` opens the sheet whose
 * mode names the destination. `saveAndLeave` then flushes the workbench inputs, saves the draft
 * and calls `leave`, going on only while the step before has succeeded and the visit is still the
 * same. `leave` by itself saves nothing.
 */
import { showToast } from '@/platform/messages'
import { goBack, pageStack, relaunchPage } from '@/platform/page-host'
import type { PromoPreparationClient } from '../../creations/preparation-client/create-preparation-client'
import { toPromoServiceError } from '../../creations/promo-service-error'
import { toPromoWorkbenchError } from '../../workbench/workbench-error'
import type { FlowBase } from './flow-base'
import type { FlowProductionSteps } from './production-steps'

const MY_PROMOS = '/pages/me/mine-home?tab=promos'
const ORIGINS = { create: '/pages/create/my-stories', mine: '/pages/me/mine-home?tab=novels' }
/** Nothing of what was typed is lost. */
const CLEANING_UP = '本机草稿清理'

interface ExitParts extends FlowBase {
  steps: FlowProductionSteps
  lifecycle: { show(): void }
}

export type FlowExit = ReturnType<typeof createFlowExit>

/** The ways out of the wizard. What was begun goes on without it. */
export function createFlowExit(parts: ExitParts) {
  const { core, sheets, production } = parts
  const { flow } = core
  const saving = core.createBusyFlag()

  // Going back needs a page below this one. With a stack of one, or when `goBack` fails, the page
  // for the source's origin is launched instead.
  async function openFormerPage(): Promise<boolean> {
    if (pageStack().length > 1 && (await goBack()).ok) return true
    return (await relaunchPage(ORIGINS[flow.source.origin])).ok
  }

  async function leave({ isToPromos = false } = {}): Promise<void> {
    // Comes first, because it makes earlier captures stale: answers that arrive during the
    // navigation no longer count. If the navigation fails, `lifecycle.show` is called for the page
    // that is still there.
    core.leave()
    flow.workbench?.invalidateBindingReads()
    parts.entry.stop()
    parts.polling.stop()
    const hasLeft = isToPromos ? (await relaunchPage(MY_PROMOS)).ok : await openFormerPage()
    if (!hasLeft) parts.lifecycle.show()
  }

  function keepInputs(): boolean {
    const { workbench } = flow
    if (!workbench) return true
    // Read before the flush, to know what was going on when it started. During a clean-up a failed
    // flush doesn't hold up leaving.
    const wasCleaning = workbench.inputWarning().startsWith(CLEANING_UP)
    try {
      workbench.flushInputs()
    } catch (error) {
      if (!wasCleaning) {
        flow.pageError = toPromoWorkbenchError(error).message
        return false
      }
      showToast({ text: '制作结果已保留，本机草稿稍后清理' })
    }
    return true
  }

  /** An earlier try to save may not have reached the server. It is sent again, before anything newer. */
  const hasUnsavedDraft = (): boolean => flow.client?.pendingDraft()?.pending === null

  async function saveDraft(): Promise<boolean> {
    const { itemRef, comment } = flow
    // An unfinished step is recovered first, so that the comparison below uses the draft as it
    // stands afterwards.
    if (flow.isPreparationPending && (await production.run((client) => client.recover())) !== 'done') return false
    const draft = flow.production?.draft
    if (!draft || (draft.item_ref === itemRef && draft.comment === comment)) return true
    // The remark is compared with the draft's for the same asset, else with an empty one. With a
    // draft "red" on asset A, being at B with no remark isn't typed, but "blue" at B is.
    const isTyped = comment !== (draft.item_ref === itemRef ? draft.comment : '')
    // The production has gone on meanwhile. A place that was only looked at holds nobody up.
    const passOver = (failure: unknown): null => {
      if (isTyped || toPromoServiceError(failure).kind !== 'conflict') throw failure
      return null
    }
    const save = (client: PromoPreparationClient) => client.save(itemRef, comment).catch(passOver)
    return (await production.run(save, { restores: true })) !== 'failed'
  }

  const isSaveDisabled = (): boolean =>
    production.isRunning() ||
    parts.entry.isReading() ||
    (flow.isPreparationPending && !hasUnsavedDraft()) ||
    parts.steps.hasOpenOperation() ||
    flow.handoffPhase !== 'idle'

  return {
    leave,
    isSaving: saving.isOn,
    isSaveDisabled,
    /** Nothing that was tapped before counts any more. */
    ask(mode: 'exit' | 'exit-to-promos' = 'exit'): void {
      if (parts.video.isStarting()) return
      parts.navigation.dropTaps()
      sheets.overlay = mode
    },
    async saveAndLeave(): Promise<void> {
      if (saving.isOn() || isSaveDisabled()) return
      // Read before the waits, as the sheet may change during them.
      const isToPromos = sheets.overlay === 'exit-to-promos'
      const isCurrent = core.capture()
      const end = saving.begin()
      if (keepInputs() && (await saveDraft()) && isCurrent()) await leave({ isToPromos })
      end()
    },
  }
}
