import type { PromoRequirement } from '../records/workspace'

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
