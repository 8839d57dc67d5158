/*
 * Keeps the tiles of the asset on the screen in step with what was prepared for it, and works out
 * which tile counts as chosen. `refresh` has more tiles loaded or a failure retried, then `apply`
 * copies the result into the shared assets, notes the selected tile as a fact and lets an open
 * preview follow. Facts are kept per requirement with their binding revision. They are compared
 * with the workspace's coverage on reading, so an outdated one drops out of `choices` without
 * being deleted.
 */
import { computed } from 'vue'
import { isSameVersion } from '../../workbench/records/fields'
import type { PromoCoverageItem } from '../../workbench/records/promo-workspace'
import { requirementAgeStage } from '../../workbench/requirement-rules'
import {
  carryTileImages,
  fillTileImages,
  sameTileMedia,
  tileLibraryVersion,
  type PromoAssetTile,
} from '../../workbench/tiles/asset-tile'
import type { PromoPreparationContext } from '../preparation/preparation-types'
import type { AssetsCore, AssetsOf, PromoSelectionFact } from './assets-core'
import type { PromoAssetWorkbenchOptions } from './asset-options'

type Own = 'tiles' | 'listState' | 'moreState' | 'cursor' | 'selectionFacts'

interface TilesParts {
  /** An open preview follows what was prepared for its tile. */
  reconcilePreview(context: PromoPreparationContext): void
}

/** The server may have gone on to another choice, or needs none any more. */
function isOutdated({ revision }: PromoSelectionFact, item: PromoCoverageItem): boolean {
  // Differing revisions decide alone. For a fact of revision 2, coverage at 3 outdates it, while
  // coverage at 1 is merely older than the fact, which stands.
  if (item.binding_revision !== revision) return item.binding_revision > revision
  return item.state === 'not_applicable' || item.state === 'not_required'
}

export type CandidateTiles = ReturnType<typeof createCandidateTiles>

/** The tiles of the asset on the screen, and which of them is chosen. */
export function createCandidateTiles(
  options: PromoAssetWorkbenchOptions,
  core: AssetsCore,
  { reconcilePreview }: TilesParts,
) {
  const assets: AssetsOf<Own> = core.assets

  const coverage = computed(
    () => new Map(options.workspace()?.coverage.items.map((item) => [item.requirement_id, item]) ?? []),
  )
  const currentId = (): string => options.requirement()?.id ?? ''
  // Zero also when no asset is open or the coverage doesn't list it.
  const bindingRevision = (): number => coverage.value.get(currentId())?.binding_revision ?? 0

  /** What is chosen for each requirement, as far as the server had a say in it. */
  const choices = computed((): PromoAssetTile[] =>
    [...assets.selectionFacts].flatMap(([id, fact]) => {
      const item = coverage.value.get(id)
      if (!item || isOutdated(fact, item)) return []
      // A fact may have lost its pictures, so a listed tile with the same key and a thumbnail
      // lends its own.
      const listed = assets.tiles.find(({ key, thumbnail }) => key === fact.tile.key && thumbnail)
      if (!listed) return [fact.tile]
      return [fact.tile.result ? fillTileImages(fact.tile, listed) : carryTileImages(fact.tile, listed)]
    }),
  )
  const confirmed = computed(() => choices.value.find((tile) => tile.requirementId === currentId()) ?? null)

  function setFact(id: string, fact: PromoSelectionFact): void {
    assets.selectionFacts = new Map([...assets.selectionFacts, [id, fact]])
  }

  // Takes a selection only if its revision is the one in the coverage. The former fact can still
  // be ahead: with a fact of 3 and coverage and selection both at 2, the fact stays.
  function noteSelected(id: string, selected: PromoAssetTile | null): void {
    const revision = selected?.selection?.binding_revision
    const former = assets.selectionFacts.get(id)
    if (!selected || revision === undefined || revision !== bindingRevision()) return
    if (former && former.revision > revision) return
    const tile = carryTileImages(selected, former?.tile)
    const listed = tile.thumbnail ? undefined : assets.tiles.find((one) => one.thumbnail && sameTileMedia(one, tile))
    setFact(id, { tile: listed ? fillTileImages(tile, listed) : tile, revision })
  }

  function apply(): void {
    const id = currentId()
    const context = id ? options.prepared()?.context(id) : null
    if (!context) return
    const { state, tiles, selected, more, moreState } = context.displayState
    // The tiles must be set before `noteSelected` runs, as it searches them for a picture when the
    // selected tile has none.
    assets.tiles = tiles
    assets.listState = state
    // Merely a marker that there is more; `refresh` doesn't pass it on.
    assets.cursor = more ? 'prepared-more' : null
    assets.moreState = moreState
    noteSelected(id, selected)
    const { preview, isPending } = assets
    // A preview of another asset, a read-only one, or one with something pending is left as it is,
    // so it doesn't change under a running confirmation.
    if (preview?.requirement.id === id && !preview.readOnly && !isPending) reconcilePreview(context)
  }

  return {
    choices,
    confirmed,
    coverage,
    bindingRevision,
    setFact,
    apply,

    /** What stands for the asset now: a choice that is still on this phone is newer than the server's. */
    chosenTile: (): PromoAssetTile | null => options.stagedTile() ?? confirmed.value,
    // Keys can differ for the same picture, so an equal library version counts too, but only
    // within the same requirement.
    countsAs: (tile: PromoAssetTile, chosen: PromoAssetTile | null | undefined): boolean =>
      chosen?.requirementId === tile.requirementId &&
      (chosen.key === tile.key || isSameVersion(tileLibraryVersion(chosen), tileLibraryVersion(tile))),
    /** What is drawn may be kept in the library. */
    canSave(): boolean {
      // A requirement with an age stage depends on its own capability. A missing workspace or
      // capability gives false.
      const { confirm_character_age: ofAge, confirm_new_and_save: any } = options.workspace()?.capabilities ?? {}
      return (requirementAgeStage(options.requirement()?.native) === null ? any : ofAge) === true
    },
    canUseByItself: (): boolean => options.workspace()?.capabilities.generated_asset_auto_use === true,

    // `more` wins over `retry`; with neither, what is already prepared is applied. `apply` looks
    // up the current asset again after the wait, so a switch in between doesn't show the former
    // asset's tiles.
    async refresh(more = false, retry = false): Promise<void> {
      const prepared = options.prepared()
      const id = currentId()
      if (!prepared || !id) return
      if (more) await prepared.more(id)
      else if (retry) await prepared.retry(id)
      apply()
    },
    // The facts stay, so the confirmed choice outlives an emptied list.
    empty(): void {
      assets.tiles = []
      assets.listState = 'loading'
      assets.moreState = null
      assets.cursor = null
    },
    forgetFacts: (): void => void (assets.selectionFacts = new Map()),
    /** Pictures are heavy, and the page isn't seen. */
    dropFactImages(): void {
      // Tile and revision are kept, so the choice still counts; only its pictures have to be found
      // again.
      const facts = [...assets.selectionFacts].map(
        ([id, { tile, revision }]) =>
          [id, { revision, tile: { ...tile, thumbnail: '', displayImage: undefined } }] as const,
      )
      assets.selectionFacts = new Map(facts)
    },
  }
}
