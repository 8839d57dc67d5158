/*
 * Ties the parts of the asset page to the production and asset it currently shows. One synchronous
 * watcher resets them on every switch: first the production, if the workbench is another one, then
 * the asset. Further watchers refresh the tiles and a waiting preview as data arrives, and the
 * polling and slowness watchers are started here as well. Everything ends with the Vue scope in
 * which followPage is called.
 */
import { onScopeDispose, watch } from 'vue'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { createAssetDrafts } from './asset-drafts'
import type { AssetsCore, AssetsOf } from './assets-core'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import type { ChoiceFollower } from './choice-follower'
import type { CandidateTiles } from './candidate-tiles'
import type { ObjectGeneration } from './generation'
import type { AssetPreview } from './preview'

interface FollowedParts {
  tiles: CandidateTiles
  preview: AssetPreview
  generation: ObjectGeneration
  uses: ChoiceFollower
  drafts: ReturnType<typeof createAssetDrafts>
  followDrawing(): void
}

/** Begins anew with every production and every asset, in the moment in which the page turns to it. */
export function followPage(
  options: PromoAssetWorkbenchOptions,
  core: AssetsCore,
  { tiles, preview, generation, uses, drafts, followDrawing }: FollowedParts,
): void {
  const assets: AssetsOf<'isPending' | 'isPaused' | 'assetUses'> = core.assets
  let stopListening = (): void => {}

  function listen(workbench: PromoAssetWorkbenchApi): void {
    // A use reported by a workbench that is no longer the controller is ignored.
    const stops = [
      workbench.subscribeUse((use) => options.controller() === workbench && uses.apply(use)),
      workbench.subscribeRecovery((state) => {
        assets.isPending = state.pending
        assets.isPaused = state.paused
        assets.assetUses = state.assetUses
      }),
    ]
    stopListening = () => stops.forEach((stop) => stop())
  }

  function enterProduction(workbench: PromoAssetWorkbenchApi | null): void {
    // The former workbench is silenced before the state is emptied, so that it can't write into
    // that of the next one.
    stopListening()
    stopListening = () => {}
    tiles.forgetFacts()
    generation.setRun(null)
    assets.isPending = false
    assets.isPaused = false
    assets.assetUses = []
    try {
      // begin empties useStates, so it has to run before listening starts, or it would wipe what
      // had already been reported.
      uses.begin(workbench)
      if (workbench) listen(workbench)
    } catch (failure) {
      core.report(failure)
    }
  }

  /** Somebody may go on with what was drawn from the form. */
  function keepRun(): void {
    const { run } = assets
    if (!run) return
    // Kept is only a run begun in the form for the asset still shown, for instance when the page
    // is merely left. It then waits as "retry".
    if (run.tileKey || run.targetId !== options.requirement()?.id) generation.setRun(null)
    else run.phase = 'retry'
  }

  function enterAsset(isActive: boolean): void {
    keepRun()
    if (!isActive) tiles.dropFactImages()
    core.renew()
    tiles.empty()
    preview.close()
    drafts.restore()
    if (isActive) tiles.apply()
  }

  watch(
    [options.controller, () => options.requirement()?.id, () => Boolean(options.requirement()?.native), options.active],
    ([workbench, , , isActive], [former]) => {
      // In the immediate first run former is undefined, so the production is entered even when the
      // workbench is null.
      if (workbench !== former) enterProduction(workbench)
      enterAsset(isActive)
    },
    // Nothing may be read with one half of it old and the other new.
    { immediate: true, flush: 'sync' },
  )
  watch([options.preparedVersion, options.readRound, () => options.workspace()?.operations, options.characters], () =>
    tiles.apply(),
  )
  // The operations bring a newer state of the drawing, the tiles tell that its pictures have
  // arrived; followDrawing needs to hear of both.
  watch([() => options.workspace()?.operations, () => assets.tiles], followDrawing)
  uses.watchSync()
  uses.watchSlowness()

  onScopeDispose(() => {
    stopListening()
    generation.setRun(null)
    core.end()
    tiles.empty()
    preview.close()
  })
}
