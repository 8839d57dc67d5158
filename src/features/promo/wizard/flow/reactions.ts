/*
 * Registers the watchers that make the wizard act when its state changes: they repair the
 * selection, prepare and restore pictures, move on, read again and re-arm the polling. followFlow
 * is called once with the parts and keeps almost no state itself; the watchers read the shared
 * flow and facts and hand the work to other parts. Where a getter returns a fresh array, its
 * callback runs after a change to anything it read, even if the values are equal, so the methods
 * called must bear being called often.
 */
import { watch } from 'vue'
import { drawnFirstAssetKey } from '../asset-stage/first-asset'
import { settlePlace } from '../asset-stage/steps'
import { createAssetPageKeeper } from './asset-page'
import type { FlowParts } from './flow-parts'
import { phaseOf } from './flow-stages'

/** What the wizard does by itself when something has changed. Each reaction asks whether its moment has come. */
export function followFlow(parts: FlowParts): void {
  const { core, facts, displays, staging, polling } = parts
  const { flow } = core

  watch(
    // One by one: the same production is read again and again.
    [() => flow.production?.id ?? '', () => flow.ownerId],
    ([productionId]) => parts.review.bind(productionId),
  )

  /** An asset that isn't there any more, or one that a link asked for. */
  function settleSelection(): void {
    // Before the assets are known, the characters are missing among them.
    if (!flow.workspace) return
    // Read from parts on each call and not once at the top, because the object is replaced below
    // when its wish is fulfilled. Until then the wish stays, so a character that a link asked for
    // can still be found when the review items arrive later.
    const { opening, review } = parts
    const wanted = review.review.items.find((request) => request.request_ref === opening.characterRequestRef)
    const wish = { requirementId: wanted?.requirement_id, characters: opening.wantsCharacters }
    const { place, fulfills } = settlePlace(facts.visible, flow, wish)
    if (fulfills) parts.opening = { ...opening, characterRequestRef: '', wantsCharacters: false }
    // A place without an item leaves the selection alone, and an unchanged one isn't selected
    // again.
    if (place.itemRef !== flow.itemRef && place.itemRef !== null) {
      parts.navigation.select({ ...place, itemRef: place.itemRef })
    }
  }
  watch(() => [facts.visible, parts.review.review.items], settleSelection)

  watch(
    () => [
      flow.workspace,
      flow.stage,
      flow.isActive,
      flow.production,
      facts.visible,
      facts.charactersPreparing,
      parts.entry.isReading(),
      parts.uses.isRestored(),
      parts.review.review.items,
      displays.displays.preparation,
      parts.persons.entryReady,
      parts.persons.formGenerating,
    ],
    () => void displays.prepare(),
    { flush: 'post' },
  )
  // With flush "post" the callback runs after the page has been updated, and several changes in
  // one tick lead to a single call.
  watch(
    () => [
      flow.workspace,
      flow.isActive,
      flow.stage,
      flow.handoffPhase,
      flow.hasBackedToIntro,
      flow.isRecovering,
      staging.staged.choices,
      parts.entry.isReading(),
      facts.isRestoring,
      facts.hasOpenOperation,
      facts.isBlocked,
      parts.objects.hasCardWork,
      parts.persons.generationReadback,
      parts.sheets.isFormOpen,
    ],
    () => parts.advance.advanceByItself(),
    { flush: 'post' },
  )
  watch(
    () => [flow.isActive, flow.isPresented, facts.current, staging.staged.choices, parts.objects.tiles],
    () => void staging.restorePictures(facts.current),
    { flush: 'post' },
  )

  const keepAssetPage = createAssetPageKeeper(flow, parts.workspace.boundId)
  watch(
    () => [flow.production, flow.workspace, flow.isPresented, flow.stage, flow.tab, flow.itemRef, flow.furthestTab],
    keepAssetPage,
    { flush: 'post' },
  )

  // The four conditions collapse into one boolean, so this runs when the last of them comes true
  // and not on each change. It doesn't run for a state that already holds when the watcher is set
  // up.
  watch(
    () => flow.isActive && flow.isPresented && !parts.entry.isReading() && parts.uses.isRestored(),
    (isBack) => {
      if (!isBack) return
      void parts.submission.readAgain()
      displays.readLostPictures()
    },
  )
  watch(
    () => flow.stage,
    (stage, former) => {
      // Only crossing into the video phase counts. Moving between video stages doesn't, and
      // neither does a flow that is placed there straight from "unplaced": noteVideoStart would
      // take its current record for one from before the video and call the cost unknown.
      if (phaseOf(stage) === 'video' && phaseOf(former) !== 'video' && former !== 'unplaced')
        void parts.steps.noteVideoStart()
    },
  )
  // Runs at the very moment of the change; with the default flush, taps would be kept until the
  // next update.
  watch(
    () => facts.isInteractive,
    (isInteractive) => isInteractive || parts.navigation.dropTaps(),
    { flush: 'sync' },
  )
  // What is read ahead rests while something else is done.
  watch(
    () => facts.isBusy,
    (isBusy) => isBusy || displays.prefetch(),
  )
  watch(
    () => [parts.objects.pending, flow.isPreparationPending, flow.handoffPhase, flow.workbench, facts.isStillDrawn],
    () => polling.settled(),
  )
  // dueRecovery returns a task name or null, so this runs when the due task changes. It restarts
  // the recovery timer alone and leaves the pause of the regular reads as it is.
  watch(polling.dueRecovery, polling.armRecovery)
  // Gives the asset only while a character is on show, and something falsy otherwise. The same
  // asset read again as the same object starts no second load.
  watch(
    () => flow.isActive && flow.isPresented && facts.current?.kind === 'character' && facts.firstAsset,
    (asset) => {
      const key = asset && drawnFirstAssetKey(asset)
      if (key) void parts.persons.loadInitialCandidate(key)
    },
  )
}
