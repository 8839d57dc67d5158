/*
 * Derives how the server's own use of a result stands for each requirement, and which tile to show
 * for the one on the screen. Operations from the workspace, noted uses and the states last heard
 * of are joined by requirement and operation key. `stateOf` decides, and the flags and the shown
 * choice build on it; nothing is written here.
 */
import { computed } from 'vue'
import type { PromoOperation } from '../../workbench/records/operation'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { generationTiles } from '../../workbench/tiles/build-tiles'
import type { AssetsCore } from './assets-core'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import type { CandidateTiles } from './candidate-tiles'

/** How far a choice is that the server makes by itself. Null when there is nothing to tell. */
export type PromoCardState = 'pending' | 'blocked' | 'retry' | null

/**
 * In these states of coverage a card has nothing more to tell about its automatic use.
 */
const SETTLED = ['registered_bindable', 'not_applicable', 'not_required']

export type AssetCards = ReturnType<typeof createAssetCards>

/** Assets whose first picture becomes the choice show that instead of their candidates. */
export function createAssetCards(options: PromoAssetWorkbenchOptions, { assets }: AssetsCore, tiles: CandidateTiles) {
  /** The newest operation of each requirement, where its result is used by itself. */
  const automatic = computed((): ReadonlyMap<string, PromoOperation> => {
    // Filled first and filtered afterwards on purpose. If an operation with `use_on_success` is
    // followed by one without, the later replaces it and then drops out; filtering first would
    // bring the outdated one back.
    const newest = new Map<string, PromoOperation>()
    if (!tiles.canUseByItself()) return newest
    for (const operation of options.workspace()?.operations ?? []) newest.set(operation.requirement_id, operation)
    return new Map([...newest].filter(([, operation]) => operation.use_on_success))
  })
  const entries = computed(() => new Map(assets.assetUses.map((entry) => [entry.requirementId, entry])))
  const currentId = (): string => options.requirement()?.id ?? ''

  function stateOf(requirementId: string): PromoCardState {
    if (!tiles.canUseByItself()) return null
    const entry = entries.value.get(requirementId)
    const operation = automatic.value.get(requirementId)
    // A noted use of another operation, or one without any automatic operation beside it, decides
    // alone, and its state is given unchanged.
    if (entry && entry.intent.command.operation_key !== operation?.operation_key) return entry.state
    if (operation?.state !== 'awaiting_confirmation' || operation.use_state === 'unbound') return null
    const item = tiles.coverage.value.get(requirementId)
    const known = assets.useStates.get(operation.operation_key)
    if (!item || SETTLED.includes(item.state) || known === 'completed' || known === 'unbound') return null
    // The use is done, but the coverage isn't settled yet: a single candidate stays pending, while
    // none or several give null.
    if (operation.use_state === 'completed') return operation.candidates.length === 1 ? 'pending' : null
    // The noted use goes before the state last heard of, and that before the workspace. An entry
    // in `retry` gives `retry` even if `blocked` was heard.
    const state = entry?.state ?? known ?? operation.use_state
    if (state === 'blocked' || state === 'retry') return state
    return operation.candidates.length > 0 ? 'pending' : null
  }

  const states = computed(
    () => new Map(options.workspace()?.requirements.map(({ requirement_id: id }) => [id, stateOf(id)]) ?? []),
  )

  const isOwn = ({ result, generation }: PromoAssetTile, { operation_key: key }: PromoOperation): boolean =>
    result !== undefined && generation?.operation_key === key

  return {
    automatic,
    stateOf,
    current: computed(() => stateOf(currentId())),
    hasWork: computed(() => assets.assetUses.length > 0 || [...states.value.values()].some((state) => state !== null)),
    isAnyPending: computed(() => [...states.value.values()].includes('pending')),
    choice: computed((): PromoAssetTile | null => {
      const requirement = options.requirement()
      const operation = automatic.value.get(currentId())
      const entry = entries.value.get(currentId())
      if (!requirement || operation?.candidates.length !== 1 || stateOf(requirement.id) === null) return null
      // The state may come from a use of another operation, and then this operation's picture
      // would be the wrong one to show.
      if (entry && entry.intent.command.operation_key !== operation.operation_key) return null
      return assets.tiles.find((tile) => isOwn(tile, operation)) ?? generationTiles([operation], requirement)[0] ?? null
    }),
  }
}
