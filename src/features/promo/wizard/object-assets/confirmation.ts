/*
 * Decides what confirming the open preview means. An adopted picture just closes it, a waiting one
 * has its generation checked at the server, and another is staged as the choice unless it is
 * read-only. followDrawing keeps a waiting preview in step with the operations of the workspace
 * between such checks. All of this turns on the shared assets.preview, which is changed through
 * the preview part, while long requests go through core.runBusy.
 */
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoOperation } from '../../workbench/records/operation'
import { generationStateText } from '../../workbench/tiles/generations'
import type { AssetCards } from './asset-cards'
import type { AssetsCore } from './assets-core'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import type { PromoCandidatePreview } from './candidate-preview'
import type { CandidateTiles } from './candidate-tiles'
import { isAwaited } from './follow-generation'
import type { GeneratedCandidates } from './generated-candidates'
import type { AssetPreview } from './preview'
import type { PreviewFlags } from './preview-flags'
import { stageCandidate } from './staging'

interface ConfirmationParts {
  tiles: CandidateTiles
  preview: AssetPreview
  flags: PreviewFlags
  cards: AssetCards
  prepareCandidates: GeneratedCandidates['prepare']
}

const hasCandidates = ({ state, candidates }: PromoOperation): boolean =>
  state === 'awaiting_confirmation' && candidates.length > 0

/** What the button under a candidate does. */
export function createAssetConfirmation(
  options: PromoAssetWorkbenchOptions,
  core: AssetsCore,
  { tiles, preview, flags, cards, prepareCandidates }: ConfirmationParts,
) {
  const { assets } = core

  /** The workbench waits for the very generation that the preview shows. */
  function isGenerationPending(): boolean {
    const workbench = options.controller()
    const { phase, tile } = assets.preview ?? {}
    const key = tile?.generation?.operation_key
    return assets.isPending && phase === 'waiting' && !!workbench && !!key && isAwaited(workbench, key)
  }

  function stage(shown: PromoCandidatePreview): void {
    if (!flags.isReady() && !flags.canCheck()) return
    try {
      // Closing comes after staging, so that a failure leaves the preview open with the picture
      // still in it.
      stageCandidate(options, shown, tiles.bindingRevision())
      preview.close()
    } catch (failure) {
      core.report(failure)
    }
  }

  // In these states a check goes through retryGeneration, which may get the drawing going again;
  // in the others the generation is merely read.
  const mayHaveHalted = ({ state }: PromoOperation): boolean => ['preparing', 'unknown', 'blocked'].includes(state)

  function read(workbench: PromoAssetWorkbenchApi, generation: PromoOperation, isCurrent: () => boolean) {
    const { operation_key: key, requirement_id: requirementId } = generation
    return mayHaveHalted(generation)
      ? workbench.retryGeneration(generation, isCurrent)
      : workbench.generation(key, requirementId)
  }

  function showState(generation: PromoOperation, tile: PromoCandidatePreview['tile']): void {
    const message = generationStateText(generation)
    options.publishGeneration(generation, false)
    preview.change({ tile: { ...tile, generation }, message })
    if (['unknown', 'blocked', 'cancelled'].includes(generation.state)) core.say(message)
  }

  async function checkGeneration({ tile, requirement }: PromoCandidatePreview): Promise<void> {
    const [workbench, { generation }] = [options.controller(), tile]
    if (!workbench || !generation) return
    // Captured before the first wait, so that an answer arriving after the preview has changed
    // can't alter another one.
    const isShown = preview.capture()
    // What may set a drawing going again counts also when nobody looks any more.
    const isWanted = (): boolean => mayHaveHalted(generation) || assets.preview?.tile.key === tile.key
    await core.runBusy(
      async () => {
        const newest = await read(workbench, generation, isShown)
        if (!newest) return
        try {
          // Leaves through the finally below: a generation without candidates still updates the
          // preview with its newest state and text.
          if (!hasCandidates(newest)) return
          await prepareCandidates(requirement, newest, isShown)
          if (isShown()) preview.close()
        } finally {
          // Not before: the page prepares the asset anew with every operation that it hears of.
          if (isShown()) showState(newest, tile)
        }
      },
      { isWanted, onFailure: (failure) => core.reportQuietly(failure, isWanted()) },
    )
  }

  return {
    isGenerationPending,
    /** A choice of another picture is on its way. */
    isAnotherUsePending(): boolean {
      const pending = assets.isPending && assets.preview ? options.controller()?.pending() : null
      // The choice of the very picture in the preview doesn't count, which is why the view
      // references are compared.
      return pending?.action === 'use' && pending.command.view_ref !== assets.preview?.view?.view_ref
    },
    async confirm(): Promise<void> {
      const { preview: shown, isBusy, isPending } = assets
      // Something pending normally blocks the button. The exception is the generation that this
      // preview waits for, as checking it is just what the button is for then.
      if (!shown || isBusy || (isPending && !isGenerationPending())) return
      if (options.characterPending() || options.restoring() || cards.current.value) return
      if (shown.adopted) {
        if (flags.isReady()) preview.close()
      } else if (shown.phase === 'waiting') await checkGeneration(shown)
      else if (!shown.readOnly) stage(shown)
    },
    /** Follows what is drawn for the open preview, until its pictures are among the candidates. */
    followDrawing(): void {
      const { phase, tile } = assets.preview ?? {}
      if (phase !== 'waiting' || !tile?.generation) return
      const { operation_key: key } = tile.generation
      // A tile with a result from the same operation means that the pictures have arrived, so
      // there is nothing left to wait for. Until then the preview takes over the newest operation
      // from the workspace.
      if (assets.tiles.some((one) => one.result && one.generation?.operation_key === key)) return preview.close()
      const generation = options.workspace()?.operations.find((one) => one.operation_key === key)
      // The tile is copied with only its generation replaced, so its key stays the same and
      // checkGeneration still recognises it.
      if (generation) preview.change({ tile: { ...tile, generation }, message: generationStateText(generation) })
    },
  }
}
