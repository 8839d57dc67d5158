/*
 * Keeps assets.run, the single generation being followed, and leads it from begin through follow
 * to its candidates. follow hands the polling to awaitCandidates and the finished operation to
 * candidates.take, checking after each wait that the run is still the current one. Replacing or
 * clearing the run through set is therefore enough to give up an older one. If the creator closes
 * the input early, the busy state is released while the polling goes on.
 */
import { shallowReactive, watch } from 'vue'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoOperation } from '../../workbench/records/operation'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import type { AssetsCore, AssetsOf } from './assets-core'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import { awaitCandidates, type Followed, type FollowMode } from './follow-generation'
import type { GeneratedCandidates } from './generated-candidates'
import type { PromoGenerationInput, PromoGenerationRun } from './generation-run'

/** Where something is drawn for. */
export interface GenerationScene {
  workbench: PromoAssetWorkbenchApi
  requirement: PromoStageRequirement
  input: PromoGenerationInput
  /** The same asset is still on the screen. */
  isCurrent(): boolean
}

/** Follows one generation at a time, until its results are there or nobody waits for them. */
export function createGenerationRuns(
  options: Pick<PromoAssetWorkbenchOptions, 'publishGeneration' | 'controller' | 'active'>,
  core: AssetsCore,
  candidates: Pick<GeneratedCandidates, 'take'>,
) {
  const assets: AssetsOf<'run'> = core.assets
  let endPause = (): void => {}

  function set(run: PromoGenerationRun | null): void {
    assets.run = run
    // Wakes a loop that is pausing, so it notices at once that its run was replaced, not up to 12
    // seconds later.
    endPause()
  }

  const pause = (ms: number): Promise<void> =>
    new Promise((resolve) => {
      const timer = setTimeout(resolve, ms)
      endPause = () => {
        // Resolves instead of rejecting: being given up is no failure, and the loop checks
        // isCurrent right after the pause.
        clearTimeout(timer)
        resolve()
      }
    })

  return {
    set,
    begin(
      { requirement: { id }, input: { draft } }: GenerationScene,
      key: string,
      tile: PromoAssetTile | null,
      phase: 'submitting' | 'checking',
    ): PromoGenerationRun {
      const tileKey = tile?.key
      // The reactive object itself is stored and returned, because follow tells runs apart by
      // identity.
      const run = shallowReactive<PromoGenerationRun>({ draft, key, requirementId: id, targetId: id, tileKey, phase })
      set(run)
      return run
    },
    /** True once the results are among the candidates. */
    async follow(
      { workbench, requirement, input, isCurrent: isOnScreen }: GenerationScene,
      run: PromoGenerationRun,
      first: PromoOperation | null,
      mode?: FollowMode,
    ): Promise<boolean> {
      const isCurrent = () => isOnScreen() && input.current() && assets.run === run
      let newest = first
      let isWaitedFor = true
      /** From now on the asset shows that it is being drawn, and nothing is held up. */
      const stepAside = (): void => {
        // Happens at most once, and not before an operation was read, as there would be nothing to
        // publish.
        if (!isWaitedFor || !newest || !input.unseen?.() || !isCurrent()) return
        isWaitedFor = false
        core.release()
        options.publishGeneration(newest, true)
      }
      const stopWatching = watch(() => input.unseen?.(), stepAside, { flush: 'sync' })
      const followed: Followed = {
        workbench,
        run,
        isCurrent,
        pause(ms) {
          // Tried again before each pause: the input may have been closed while newest was still
          // null, when the watcher could do nothing.
          stepAside()
          return pause(ms)
        },
        // A run that has been replaced must not clear its successor.
        drop: () => void (isCurrent() && set(null)),
        observed: (operation) => void (newest = operation),
      }
      try {
        const operation = await awaitCandidates(followed, first, mode)
        if (operation) await candidates.take(requirement, operation, isCurrent)
        // Asked again after take, during which another run may have begun; set(null) would then
        // remove the wrong one.
        if (!operation || !isCurrent()) return false
        set(null)
        return true
      } finally {
        stopWatching()
        // After success or a drop the run is no longer current, so "retry" is left for one that
        // failed and may be taken up again.
        if (isCurrent()) run.phase = 'retry'
        // The form was closed meanwhile: the asset itself now shows that it is being drawn.
        else if (newest && !run.tileKey && !input.current() && options.active() && options.controller() === workbench) {
          options.publishGeneration(newest, true)
        }
      }
    },
  }
}
