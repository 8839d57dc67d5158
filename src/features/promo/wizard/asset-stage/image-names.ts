import type { PromoOperation } from '../../workbench/records/operation'
import { objectNameStem } from '../../workbench/tiles/asset-names'
import { mediaContentKey, mediaVersionKey, resultTileKey } from '../../workbench/tiles/asset-tile'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'

/** By a tile's key, by its picture's version, or by what is in the picture. Empty where two would share a name. */
export type PromoObjectImageNames = Readonly<Record<string, string | undefined>>

/** Numbers the drawn pictures of each prop and scene, so that one can talk about them. */
export function promoObjectImageNames(
  items: readonly PromoStageRequirement[],
  operations: readonly PromoOperation[],
): PromoObjectImageNames {
  const names: Record<string, string> = {}
  const file = (key: string, name: string): void => {
    names[key] = (names[key] ?? name) === name ? name : ''
  }
  for (const { kind, id, name } of items) {
    if (kind === 'character') continue
    const stem = objectNameStem(name, kind)
    const own = operations.filter((operation) => operation.requirement_id === id)
    own.forEach(({ operation_key: key, candidates }, index) => {
      candidates.forEach((candidate, at) => {
        const label = `${stem}${index + 1}${candidates.length > 1 ? `-${at + 1}` : ''}`
        const { image } = candidate.outputs
        file(resultTileKey(key, candidate), label)
        file(mediaVersionKey(image, kind), label)
        file(mediaContentKey(image, kind), label)
      })
    })
  }
  return names
}
