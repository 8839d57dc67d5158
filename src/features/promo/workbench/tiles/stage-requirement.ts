import { firstOfEach } from '@/lib/first-of-each'
import type { PromoRequirement } from '../records/promo-workspace'
import { requirementAgeStage } from '../requirement-rules'

/** The tabs of the asset stage, in their order. */
export const ASSET_TABS = ['character', 'prop', 'scene'] as const
export type PromoAssetKind = (typeof ASSET_TABS)[number]

/** One asset that the creator confirms: a prop, a scene, or a character at one age. */
export interface PromoStageRequirement {
  itemRef: string
  /** The requirement whose choice counts for it. */
  id: string
  entityRef: string
  kind: PromoAssetKind
  name: string
  description: string
  /** The age of a character, else empty. */
  variant: string
  /** Null while nobody knows. */
  required: boolean | null
  /** It gets a picture of its own. */
  separate: boolean
  native: PromoRequirement | null
  /** The looks that one choice serves. Empty for props and scenes. */
  sourceIds: readonly string[]
}

const hasAge = ({ native }: PromoStageRequirement): boolean =>
  native?.kind === 'character_look' && requirementAgeStage(native) !== null

export const assetItemsOfTab = (items: readonly PromoStageRequirement[], tab: number): PromoStageRequirement[] =>
  items.filter((item) => item.kind === ASSET_TABS[tab] && (item.kind !== 'character' || hasAge(item)))

/** All ages of one character are one step. */
export function assetSteps(
  items: readonly PromoStageRequirement[],
  itemRef: string | null | undefined,
): { steps: PromoStageRequirement[]; index: number } {
  const current = items.find((item) => item.itemRef === itemRef)
  const isByEntity = items[0]?.kind === 'character'
  const steps = isByEntity ? firstOfEach(items, ({ entityRef }) => entityRef) : [...items]
  const isCurrent = (step: PromoStageRequirement) =>
    isByEntity ? step.entityRef === current?.entityRef : step.itemRef === itemRef
  return { steps, index: current ? steps.findIndex(isCurrent) : -1 }
}

export function assetItemDescription({ kind, native, name, description }: PromoStageRequirement): string {
  const intro = kind === 'character' ? native?.character_intro : undefined
  return intro === undefined ? description : (intro ?? name)
}
