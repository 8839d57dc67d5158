import type { PromoGeneratedChoice } from '../../workbench/commands/local-confirmation'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { choiceRevisionOf } from './candidate-list'
import { createImageLoads } from './image-loads'
import { createPriorityPool } from './priority-pool'
import type { PromoPreparationContext, PromoPreparationDependencies, PromoPreparationState } from './preparation-types'

export type AssetPreparationCore = ReturnType<typeof createAssetPreparationCore>

/** What all that prepares the assets of one production shares. */
export function createAssetPreparationCore(dependencies: PromoPreparationDependencies) {
  const { api, current } = dependencies
  const contexts = new Map<string, PromoPreparationContext>()
  const images = createImageLoads(guard)
  let state: PromoPreparationState | undefined
  let isDisposed = false

  const isActive = (): boolean => !isDisposed && current()

  function guard(): void {
    // Taken for a refused request.
    if (!isActive()) throw Object.assign(new Error('inactive asset preparation'), { status: 401 })
    api.assertCurrent()
  }

  return {
    dependencies,
    contexts,
    images,
    isActive,
    guard,
    /** Pages of the library, views that are looked up, and views that the server has to prepare. */
    pools: { pages: createPriorityPool(2), lookups: createPriorityPool(3), preparations: createPriorityPool(1) },
    state: () => state,
    observe: (next: PromoPreparationState): void => void (state = next),
    hasPendingOperation: (): boolean => api.pending() !== null,
    isCurrent: (context: PromoPreparationContext): boolean =>
      isActive() && contexts.get(context.requirement.id) === context,
    /** What was made last, as long as it may still become the choice. */
    choiceOf(requirement: PromoStageRequirement): PromoGeneratedChoice | null {
      const revision = state ? choiceRevisionOf(state, requirement) : null
      const choice = revision === null ? undefined : api.inputDraft(requirement.id).generatedChoice
      return choice?.kind === 'result' && choice.bindingRevision === revision ? choice : null
    },
    dispose(): void {
      isDisposed = true
      images.clear()
      contexts.clear()
      dependencies.changed()
    },
  }
}
