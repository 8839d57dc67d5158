/*
 * Creates the parts that open a production and read its assets, and ties them together through the
 * shared parts object. Most links are arrow functions that look up their target when called, so
 * parts that need each other can be created one after another. What is handed over directly must
 * exist already: parts.lifecycle before either function, and parts.production from joinProduction
 * before joinReading. None of the callbacks may run before all the parts they name have been set.
 */
import { createFlowEntry } from './entry'
import type { FlowParts } from './flow-parts'
import { openingRoute } from './opening'
import { createFlowPoints } from './points'
import { createFlowProduction } from './production'
import { createFlowRecovery } from './recovery'
import { createFlowStart } from './start'
import { createUsesCheck } from './uses-check'
import { createFlowWorkspace } from './workspace'

/** From the first tap to a production whose assets are known. */
export function joinProduction(parts: FlowParts): void {
  const { core, noteFailure } = parts
  const { invalidate } = parts.lifecycle
  const { flow } = core

  // parts.start is created further down and takes parts.points directly, so this side of the
  // circle has to be looked up late.
  parts.points = createFlowPoints({ core, flow, invalidate, start: (points) => parts.start.start(points) })

  parts.production = createFlowProduction({
    core,
    flow,
    noteDenied: (error) => parts.recovery.noteDenied(error),
    // The mark for entering is taken back before the new rule is read, because the start can't go
    // on until somebody has looked at it.
    notePolicyChange: () => {
      flow.isEntering = false
      return parts.points.notePolicyChange()
    },
    noteShortage: (required) => {
      // With a production already there the entry is left alone. parts.points makes the same
      // distinction: it asks about the start when there is no production and the amount is known,
      // and otherwise shows a shortfall.
      if (!flow.production) flow.isEntering = false
      return parts.points.noteShortage(required)
    },
    settled: () => parts.polling.settled(),
  })

  parts.start = createFlowStart({
    core,
    flow,
    invalidate,
    points: parts.points,
    production: parts.production,
    route: () => openingRoute(parts.opening),
    reset: () => parts.lifecycle.reset(),
    noteDenied: noteFailure,
    // A flow that holds a video to resume goes straight to it; otherwise the displays are fetched
    // ahead.
    returnToWork: () => (flow.resume ? parts.advance.goToVideo(flow.resume) : parts.displays.prefetch()),
    takeUp: (productionId) => parts.assets.takeUp(productionId),
    readEntry: () => parts.entry.read({ isSilent: true, isFresh: true }),
  })
}

/** What is known of the assets, and of the choices from earlier visits. */
export function joinReading(parts: FlowParts): void {
  const { core, noteFailure } = parts
  const { invalidate } = parts.lifecycle
  const { flow } = core
  // parts.workspace is set just below, so reading its apply method here directly would fail. The
  // wrapper reads it at the time of the call.
  const applyWorkspace = (workspace: Parameters<typeof parts.workspace.apply>[0]) => parts.workspace.apply(workspace)

  parts.workspace = createFlowWorkspace({
    core,
    flow,
    invalidate,
    noteFailure,
    bound: () => {
      parts.bindings.forget()
      parts.displays.bind()
      parts.staging.readAgain()
    },
    // Requests can be missing from a workspace, and without a production there is nothing to
    // observe them for.
    applied: ({ character_requests: requests }) => {
      if (requests && flow.production) parts.review.observe(requests)
    },
    // An automatic handoff is just marked 'checking', which the polling sees as a handoff to
    // finish. In other cases recovery takes over.
    checkHandoff: () => {
      if (parts.assets.isAutomaticHandoff()) core.noteHandoff('checking')
      else parts.recovery.enter()
    },
    hasStagedChoices: () => parts.staging.staged.choices.length > 0,
    bindingsChanged: () => parts.assets.noteNewBindings(),
  })

  // Recovery and entry receive parts.uses directly, so it has to be created before both.
  parts.uses = createUsesCheck({ core, flow, noteFailure, finishHandoff: () => parts.advance.finishHandoff() })

  parts.recovery = createFlowRecovery({
    core,
    flow,
    invalidate,
    noteFailure,
    applyWorkspace,
    production: parts.production,
    uses: parts.uses,
    boundId: () => parts.workspace.boundId(),
    closeAll: () => parts.assets.closeAll(),
    stopPolls: () => parts.polling.stop(),
    refreshCharacterReview: () => parts.assets.refreshWantedReview(),
    forgetFailures: () => parts.entry.forgetFailures(),
    settled: () => parts.polling.settled(),
  })

  parts.entry = createFlowEntry({
    core,
    flow,
    noteFailure,
    applyWorkspace,
    uses: parts.uses,
    people: () => parts.assets.atEntry,
    bind: (productionId) => parts.workspace.bind(productionId),
    goToVideo: (facts, isPreparing) => parts.advance.goToVideo(facts, isPreparing),
    isObjectBusy: () => parts.objects.busy,
    // Either reason is enough: a review that is still needed, or work left open on an asset.
    mustShowAssets: () => parts.advance.needsReview() || parts.assets.hasOpenWork(),
    wantedDisplay: () => parts.assets.wantedDisplay(),
    keepSeedPage: (page) => parts.displays.keepSeedPage(page),
    showLastAsset: () => parts.assets.showLastAsset(),
    isAutomaticHandoff: () => parts.assets.isAutomaticHandoff(),
    enterRecovery: () => parts.recovery.enter(),
    refreshCharacterReview: () => parts.assets.refreshWantedReview(),
    stopPolls: () => parts.polling.stop(),
    settled: () => parts.polling.settled(),
  })
}
