/*
 * Clears, opens, shows and hides the wizard as a whole by calling on the other parts in turn.
 * load() resets and then opens with what the query asks for; show() picks the one way to go on
 * that fits the state; hide() stops reads and drops open questions. A change of the signed-in
 * person leads to invalidate(), which resets and leaves a message.
 */
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import type { FlowBase } from './flow-base'
import type { FlowForm } from './asset-form'
import { phaseOf } from './flow-stages'
import type { FlowProductionSteps } from './production-steps'
import type { PersonRuns } from './person-runs'
import type { FlowRegeneration } from './regeneration'
import { readOpening } from './opening'
import { closeSheets } from './sheets'

export type FlowLifecycle = ReturnType<typeof createFlowLifecycle>

/** What the wizard does when its page comes, goes, or belongs to somebody else by now. */
export function createFlowLifecycle(
  parts: FlowBase & {
    steps: FlowProductionSteps
    form: FlowForm
    regeneration: FlowRegeneration
    personRuns: PersonRuns
  },
) {
  const { core, sheets } = parts
  const { flow } = core

  function reset(): void {
    parts.polling.reset()
    parts.points.reset()
    parts.start.reset()
    parts.entry.reset()
    parts.uses.reset()
    parts.video.reset()
    parts.advance.reset()
    parts.recovery.reset()
    parts.displays.reset()
    parts.navigation.forgetVisits()
    parts.form.reset()
    parts.regeneration.reset()
    parts.personRuns.forget()
    parts.picker.cancel()
    parts.pictures.close()
    closeSheets(sheets)
    flow.client?.dispose()
    parts.workspace.release()
    parts.review.bind('')
    core.clear()
    parts.persons.reset()
    parts.staging.readAgain()
  }

  function invalidate(): void {
    // Done before reset(), which disposes of the client and releases the workspace. The message
    // below comes after it, so that nothing in reset() can overwrite it.
    flow.workbench?.rememberAssetPage(null)
    reset()
    flow.pageError = '登录或作品访问权限已变化，请重新进入'
  }

  /** A production that was open before the page was hidden. */
  function takeUpAgain(): void {
    const { production, client } = flow
    // A presented page whose client has no snapshot can't be refreshed, so the client is given up
    // and the start runs again.
    if (flow.isPresented && !client?.snapshot()) {
      client?.dispose()
      flow.client = null
      void parts.start.start()
    } else if (production?.final_delivery || phaseOf(flow.stage) === 'video' || production?.point_billing) {
      void parts.steps.refresh({ isSilent: true })
    } else void parts.entry.read({ isSilent: true, isFresh: true })
  }

  return {
    /** Forgets everything but what the page was opened for. */
    reset,
    /** Somebody else is signed in by now, or may not see the story any more. */
    invalidate,
    load(query: Readonly<Record<string, string | undefined>>): void {
      reset()
      // points.reset() keeps the initial points on purpose, so a newly opened page has to drop
      // them here.
      parts.points.forgetPolicy()
      // parts.opening keeps everything; core.open gets just the source, the creation id and the
      // new creation key.
      const { wantsCharacters: _wish, characterRequestRef: _ref, ...opening } = (parts.opening = readOpening(query))
      core.open(opening)
    },
    show(): void {
      // Read before core.show(), so that it tells how the page was until now.
      const wasHidden = !flow.isActive
      if (wasHidden) {
        parts.entry.forgetAttempts()
        parts.bindings.forgetAttempts()
      }
      core.show()
      // A finished purchase goes on by itself. Without this return the steps below could begin a
      // second start.
      if (parts.points.resumePurchase()) return
      const isOpen = Boolean(flow.creationId || flow.production)
      // Null means that the rule was read and sets no minimum, so only undefined calls for a read.
      if (!isOpen && parts.points.shown.initialPoints === undefined) void parts.points.readPolicy()
      const isOwned = flow.client !== null || flow.isRecovering
      // After a sign-out the id is undefined, which differs from the owner's id and so invalidates
      // too.
      if (isOwned && getConsumerLoginIdentity()?.userId !== flow.ownerId) invalidate()
      else if (wasHidden && flow.production) takeUpAgain()
      // What is being checked goes on by itself, and the production is opened after it.
      else if (flow.isRecovering) return
      else if (flow.creationId && !flow.client && !parts.production.isRunning()) void parts.start.start()
      else if (!parts.start.resumeInterrupted()) parts.polling.settled()
    },
    hide(): void {
      // Without a production this also forgets the initial points, which is why show() reads the
      // rule again.
      parts.points.hide()
      parts.regeneration.hide()
      core.leave()
      flow.workbench?.invalidateBindingReads()
      parts.entry.stop()
      parts.uses.stop()
      parts.polling.stop()
    },
  }
}
