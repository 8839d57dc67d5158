import type { PromoOperation } from '../../workbench/records/operation'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { isPromoDependencyIssue } from '../../workbench/tiles/tile-query'
import { PromoWorkbenchError, toPromoWorkbenchError } from '../../workbench/workbench-error'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import type { CandidateTiles } from './candidate-tiles'
import { stageCandidate } from './staging'

/** Its creator is to look at the picture before it is taken. */
export const mustBeSeen = ({ native }: PromoStageRequirement): boolean =>
  native?.constraints.some(({ key, value }) => key === 'planned_visual_confirmation' && value === 'required') ?? false

export type GeneratedCandidates = ReturnType<typeof createGeneratedCandidates>

/** What becomes of pictures once they are drawn. */
export function createGeneratedCandidates(
  options: PromoAssetWorkbenchOptions,
  tiles: CandidateTiles,
  /** Something was chosen, or is being chosen by itself. */
  hasChoice: () => boolean,
) {
  /** Puts them among the candidates, where they can be seen and confirmed. */
  async function prepare(
    requirement: PromoStageRequirement,
    generation: PromoOperation,
    isCurrent: () => boolean,
    isRemembered = false,
  ): Promise<void> {
    const publish = () => options.publishGeneration(generation, false)
    const isPrepared = await options
      .prepared()
      ?.prepareGenerated(requirement, generation, isCurrent, publish, isRemembered)
      .catch((failure: unknown) => {
        if (toPromoWorkbenchError(failure).kind === 'forbidden') throw failure
      })
    if (!isPrepared && isCurrent()) throw new PromoWorkbenchError('已生成，图片暂未加载，请重试')
  }

  /** The first picture of an asset becomes its choice. Its creator can still choose another one. */
  function chooseFirst(requirement: PromoStageRequirement, operationKey: string): void {
    const context = options.prepared()?.context(requirement.id)
    const chosen = context?.generatedChoice
    const panel = chosen && context.previews.get(chosen.key)
    if (!panel || chosen.generation?.operation_key !== operationKey) return
    if (panel.mode !== 'confirm' && !isPromoDependencyIssue(panel.issue)) return
    const images = panel.images.map((image) => ({ ...image, loaded: true, error: '', prepared: true }))
    stageCandidate(options, { tile: panel.tile, requirement, view: panel.view, images }, tiles.bindingRevision())
  }

  return {
    prepare,
    async take(requirement: PromoStageRequirement, operation: PromoOperation, isCurrent: () => boolean): Promise<void> {
      if (operation.use_on_success && tiles.canUseByItself()) {
        options.publishGeneration(operation, false)
        if (operation.use_state === 'completed') await options.progress()
        return
      }
      const mayChoose = !mustBeSeen(requirement)
      await prepare(requirement, operation, isCurrent, mayChoose)
      if (mayChoose && isCurrent() && !hasChoice()) chooseFirst(requirement, operation.operation_key)
    },
  }
}
