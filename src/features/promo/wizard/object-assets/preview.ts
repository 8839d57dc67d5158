/*
 * Keeps the one open preview in step with the preparation of its asset. `open` has `describe`
 * build the preview, shows it and then asks for the candidate to be prepared; results arrive as
 * panels, through `reconcile` or from a retry, and `applyPanel` merges them in. `recoverView`
 * starts a retry or, when nothing is known of the asset, reads everything anew. `show` raises
 * `epoch`, so answers meant for an earlier preview are dropped, and `retrying` keeps `reconcile`
 * away from a preview that is being retried.
 */
import type { PromoUseView } from '../../workbench/records/asset-use'
import { tileLibraryVersion, type PromoAssetTile } from '../../workbench/tiles/asset-tile'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { promoTileIdentity, promoTileQuery } from '../../workbench/tiles/tile-query'
import { PromoWorkbenchError, toPromoWorkbenchError } from '../../workbench/workbench-error'
import type { PromoAssetPreparation } from '../preparation/create-asset-preparation'
import type { PromoConfirmationPanel, PromoPreparationContext } from '../preparation/preparation-types'
import type { AssetsCore, AssetsOf } from './assets-core'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import {
  previewOfListed,
  previewOfOther,
  previewOfStaged,
  withPanel,
  type PromoCandidatePreview,
} from './candidate-preview'
import type { CandidateTiles } from './candidate-tiles'

const isListed = ({ displayState }: PromoPreparationContext, tile: PromoAssetTile): boolean => {
  const identity = promoTileIdentity(tile)
  // The key alone isn't enough: a tile with the same key but another identity stands for something
  // else.
  return displayState.tiles.some((one) => one.key === tile.key && promoTileIdentity(one) === identity)
}

export type AssetPreview = ReturnType<typeof createAssetPreview>

/** The candidate that somebody looks at. What it can be used for comes from the preparation, and follows it. */
export function createAssetPreview(options: PromoAssetWorkbenchOptions, core: AssetsCore, tiles: CandidateTiles) {
  const assets: AssetsOf<'preview' | 'error'> = core.assets
  /** Grows with every preview: what was asked for an earlier one no longer counts. */
  let epoch = 0
  /** The preview that is being prepared once more. */
  let retrying = -1

  /** Whether the answer still belongs to the preview that is open now. */
  function capture(): () => boolean {
    const isScopeCurrent = core.capture()
    const began = epoch
    return () => isScopeCurrent() && epoch === began
  }

  const contextOf = ({ id }: PromoStageRequirement) => options.prepared()?.context(id) ?? null

  function change(changes: Partial<PromoCandidatePreview>): void {
    // Does nothing once the preview is closed, and leaves `epoch` as it is, so answers under way
    // still count.
    if (assets.preview) assets.preview = { ...assets.preview, ...changes }
  }

  function show(preview: PromoCandidatePreview | null): void {
    // Closing counts too: showing null also outdates whatever was asked before.
    epoch += 1
    assets.preview = preview
  }

  /** The workbench keeps what was seen. That it can't write it down keeps nobody from seeing it. */
  function observe(view: PromoUseView): void {
    try {
      options.controller()?.observePreview(view)
    } catch (failure) {
      core.reportQuietly(failure, false)
    }
  }

  function applyPanel(panel: PromoConfirmationPanel): void {
    const { preview } = assets
    if (!preview) return
    if (panel.mode === 'confirm' && panel.view) observe(panel.view)
    const hasStaged = options.stagedTile()?.requirementId === preview.requirement.id
    assets.preview = withPanel(preview, panel, { bindingRevision: tiles.bindingRevision(), hasStaged })
  }

  function reconcile(context: PromoPreparationContext): void {
    const { preview } = assets
    // What an earlier visit has prepared isn't among the candidates.
    if (!preview || preview.tile.frozenView || preview.phase === 'waiting' || retrying === epoch) return
    // Pictures that are already there may still be looked at, but not confirmed: the preview turns
    // read-only. Without pictures it has failed.
    if (context.displayState.state === 'failed') {
      const hasImages = preview.images.length > 0
      change({ view: null, phase: hasImages ? 'ready' : 'failed', readOnly: hasImages, canModify: false })
      return
    }
    const isThere = isListed(context, preview.tile)
    const panel = context.previews.get(preview.tile.key)
    // A panel whose fingerprint differs from the stamp was made for an earlier state and can't be
    // used. The preview waits if its tile is still listed, and fails if the tile is gone.
    if (!isThere || panel?.fingerprint !== context.stamp) {
      change({ view: null, phase: isThere ? 'loading' : 'failed', canModify: false })
    } else if (preview.phase === 'loading' || preview.preparedStamp !== panel.fingerprint) applyPanel(panel)
  }

  function describe(opened: PromoAssetTile, requirement: PromoStageRequirement): PromoCandidatePreview | null {
    const context = contextOf(requirement)
    const listed = context?.displayState.tiles.find(({ key }) => key === opened.key)
    // What was restored after a restart doesn't know any more where it comes from.
    const tile = opened.origin === 'restored' && listed ? listed : opened
    // Drawing after a tile needs something to start from: a library version, or a result together
    // with its generation.
    const hasSource = Boolean(tileLibraryVersion(tile) ?? (tile.result && tile.generation))
    const canDrawAfter = options.controller() !== null && requirement.native !== null && hasSource
    const staged = options.stagedTile()
    if (
      staged?.key === tile.key &&
      staged.requirementId === requirement.id &&
      (staged.displayImage || staged.thumbnail)
    ) {
      // The staged picture goes over the tile's own, so the sheet shows the picture that was
      // chosen.
      const shown = { ...tile, displayImage: staged.displayImage || staged.thumbnail }
      return previewOfStaged(shown, { requirement, context, isChosen: true, canDrawAfter })
    }
    // A choice made on this page comes before the one the preparation knows.
    const isChosen = tiles.countsAs(tile, tiles.chosenTile() ?? context?.selected)
    const facts = { requirement, context, isChosen, canDrawAfter }
    if (tile.state !== 'ready' || !context) return previewOfOther(tile, facts)
    // A ready tile that is neither chosen nor listed gives null, and `open` then leaves the former
    // preview in place.
    return isChosen || isListed(context, tile) ? previewOfListed(tile, facts) : null
  }

  async function prepareOpened({ tile, requirement, adopted }: PromoCandidatePreview): Promise<void> {
    const prepared = options.prepared()
    const context = contextOf(requirement)
    if (adopted || tile.state !== 'ready' || !prepared || !context) return
    // Comes before the check below, so that a panel that is already there is used even while new
    // work is held up.
    reconcile(context)
    if (core.isHeldUp()) return
    const isCurrent = capture()
    try {
      await prepared.prepareCandidate(requirement.id, tile.key)
      if (isCurrent()) tiles.apply()
    } catch (failure) {
      if (isCurrent()) core.report(failure)
    }
  }

  async function open(tile: PromoAssetTile): Promise<void> {
    const requirement = options.requirement()
    const { preview: former, isBusy } = assets
    if (tile.requirementId !== requirement?.id || isBusy || !options.active()) return
    // Opening the same candidate again while it loads would raise `epoch` and throw away the
    // answer under way.
    if (former?.phase === 'loading' && former.tile.key === tile.key) return
    const preview = describe(tile, requirement)
    if (!preview) return
    assets.error = ''
    show(preview)
    if (preview.view && !preview.readOnly && preview.phase === 'ready') observe(preview.view)
    await prepareOpened(preview)
  }

  async function prepareAgain(prepared: PromoAssetPreparation, { tile, requirement }: PromoCandidatePreview) {
    const workspace = options.workspace()
    const query = workspace && promoTileQuery(tile, requirement, workspace)
    if (!query) return
    const isCurrent = capture()
    const began = epoch
    retrying = began
    assets.error = ''
    change({ phase: 'loading', view: null, canModify: false })
    try {
      // Stricter than `isCurrent`: the binding must also still be at the revision the query was
      // built with, or the panel would describe an outdated choice.
      const isUnchanged = () => isCurrent() && tiles.bindingRevision() === query.expected_binding_revision
      const panel = await prepared.retryConfirmation(tile, query, isUnchanged)
      if (panel === 'binding-changed') {
        // Progress is read first, so that the creator is told to check against the new state. The
        // preview may have been closed by then, hence the second check.
        await options.progress()
        if (isCurrent()) {
          assets.error = '资产选择已变化，请核对后重试'
          change({ phase: 'failed' })
        }
      } else if (panel && isUnchanged()) applyPanel(panel)
      else if (isCurrent()) change({ phase: 'failed' })
    } catch (failure) {
      if (!isCurrent()) return
      // The creator who asked for the preview is told that it failed, also when the reason isn't known.
      const isUnclear = toPromoWorkbenchError(failure).kind === 'pending'
      core.report(isUnclear ? new PromoWorkbenchError('确认内容暂未准备好，请稍后重试') : failure)
      change({ phase: 'failed' })
    } finally {
      // Another preview may have started its own retry meanwhile, and its mark must stay.
      if (retrying === began) retrying = -1
    }
  }

  /** Nothing is known of the asset: everything about it is read anew. */
  async function readAgain(prepared: PromoAssetPreparation | null, { tile, requirement }: PromoCandidatePreview) {
    // Taken once for both waits. If the preview is closed or replaced during either, nothing is
    // opened over it.
    const isCurrent = capture()
    await options.changed()
    if (!isCurrent()) return
    await prepared?.retry(requirement.id)
    if (!isCurrent()) return
    tiles.apply()
    if (contextOf(requirement)?.state === 'ready') await open(tile)
  }

  return {
    capture,
    show,
    change,
    open,
    reconcile,
    close: (): void => show(null),
    /** The sheet has shown a picture, or couldn't. */
    imageLoaded(key: string, failed = false): void {
      // An unknown key changes no picture, and without a preview `change` does nothing. A picture
      // that loads after a failure loses its error.
      const images = assets.preview?.images.map((image) =>
        image.key === key ? { ...image, loaded: !failed, error: failed ? '图片未能显示，请重新打开预览' : '' } : image,
      )
      change({ images })
    },
    /** Prepares once more what could not be confirmed. */
    async recoverView(): Promise<void> {
      const { preview, isBusy } = assets
      const workbench = options.controller()
      if (!preview || !workbench) return
      const prepared = options.prepared()
      // Without a context there is no single candidate to retry, so the whole asset is read.
      if (!prepared || !contextOf(preview.requirement)) return readAgain(prepared, preview)
      const isStuck = !preview.readOnly && (preview.phase === 'failed' || preview.phase === 'pending')
      // One retry at a time for a preview, and none while other work is going on.
      if (!isStuck || retrying === epoch || isBusy || core.isHeldUp() || workbench.pending()) return
      await prepareAgain(prepared, preview)
    },
  }
}
