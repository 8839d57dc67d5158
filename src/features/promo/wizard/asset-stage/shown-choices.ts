import type { PromoLocalConfirmation } from '../../workbench/commands/local-confirmation'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'

/** By the ids of the requirements. */
export type StageChoices = Readonly<Record<string, PromoAssetTile | undefined>>

interface ChoiceFacts {
  items: readonly PromoStageRequirement[]
  /** Chosen on this phone, and not sent yet. */
  staged: readonly PromoLocalConfirmation[]
  /** Their pictures, read again, by the keys of the confirmations: those of persons also by requirement. */
  restoredTiles: ReadonlyMap<string, PromoAssetTile>
  restoredPersons: ReadonlyMap<string, Readonly<Record<string, string>>>
  /** What the server has. */
  objects: StageChoices
  persons: StageChoices
}

const restoredTile = (tile: Pick<PromoAssetTile, 'key' | 'requirementId' | 'name' | 'thumbnail'>): PromoAssetTile => ({
  ...tile,
  origin: 'restored',
  state: 'ready',
  media: [],
})

/** What stands for each asset now. A choice that is still on this phone is newer than the server's. */
export function shownChoices(facts: ChoiceFacts): StageChoices {
  const { items, staged, restoredTiles, restoredPersons, objects, persons } = facts

  function objectOf({ id }: PromoStageRequirement): PromoAssetTile | undefined {
    const own = staged.find((one) => one.kind !== 'person' && one.requirementId === id)
    if (own?.kind === 'person' || !own) return objects[id]
    const { operationKey, tileKey, name } = own
    return restoredTiles.get(operationKey) ?? restoredTile({ key: tileKey, requirementId: id, name, thumbnail: '' })
  }

  function personOf({ id, entityRef, sourceIds }: PromoStageRequirement): PromoAssetTile | undefined {
    const own = staged.find((one) => one.kind === 'person' && one.roleId === entityRef)
    if (own?.kind !== 'person') return persons[id]
    const images = restoredPersons.get(own.operationKey) ?? {}
    const thumbnail = sourceIds.map((source) => images[source]).find(Boolean) ?? ''
    return restoredTile({ key: `person-${own.personId}`, requirementId: id, name: own.name, thumbnail })
  }

  return Object.fromEntries(items.map((item) => [item.id, item.kind === 'character' ? personOf(item) : objectOf(item)]))
}
