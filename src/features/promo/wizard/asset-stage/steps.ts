import {
  ASSET_TABS,
  assetItemsOfTab,
  assetSteps,
  type PromoStageRequirement,
} from '../../workbench/tiles/stage-requirement'

/** An asset on its tab. */
export interface StagePlace {
  tab: number
  itemRef: string
}

export const TABS = [...ASSET_TABS.keys()]

type Items = readonly PromoStageRequirement[]

const stepsOf = (items: Items, tab: number): StagePlace[] =>
  assetSteps(assetItemsOfTab(items, tab), null).steps.map(({ itemRef }) => ({ tab, itemRef }))

interface CurrentPlace {
  tab: number
  itemRef: string | null
}

/** The steps before and after the current one. On a tab without any, those of its neighbours are next to it. */
function around(items: Items, { tab, itemRef }: CurrentPlace): { before: StagePlace[]; after: StagePlace[] } {
  const own = stepsOf(items, tab)
  const { index } = assetSteps(assetItemsOfTab(items, tab), itemRef)
  const others = (tabs: number[]) => tabs.flatMap((one) => stepsOf(items, one))
  return {
    before: [...others(TABS.slice(0, tab)), ...own.slice(0, Math.max(0, index))],
    after: [...own.slice(index + 1), ...others(TABS.slice(tab + 1))],
  }
}

export const nextPlace = (items: Items, current: CurrentPlace): StagePlace | null =>
  around(items, current).after[0] ?? null

export const previousPlace = (items: Items, current: CurrentPlace): StagePlace | null =>
  around(items, current).before.at(-1) ?? null

/** Stands for the asset in the history: all ages of one character are one step. */
export function currentPlace(items: Items, { tab, itemRef }: CurrentPlace): StagePlace | null {
  const { steps, index } = assetSteps(assetItemsOfTab(items, tab), itemRef)
  const ref = steps[index]?.itemRef ?? itemRef
  return ref === null ? null : { tab, itemRef: ref }
}

const firstPlaceOfTab = (items: Items, tab: number): StagePlace | null => stepsOf(items, tab)[0] ?? null

export const lastPlace = (items: Items): StagePlace | null => TABS.flatMap((tab) => stepsOf(items, tab)).at(-1) ?? null

interface Wish {
  /** The look that a link asked for. */
  requirementId?: string | null
  /** A link asked for the characters. */
  characters?: boolean
}

/** Where to be once other assets are to be seen. A wish that was fulfilled is over. */
export function settlePlace(items: Items, current: CurrentPlace, { requirementId, characters }: Wish) {
  const wanted = items.find((item) => requirementId && item.id === requirementId)
  if (wanted) return { place: { tab: 0, itemRef: wanted.itemRef }, fulfills: true }
  const firstCharacter = characters ? firstPlaceOfTab(items, 0) : null
  if (firstCharacter) return { place: firstCharacter, fulfills: true }
  const isVisible = items.some((item) => item.itemRef === current.itemRef)
  if (isVisible) return { place: current, fulfills: false }
  const all = TABS.flatMap((tab) => stepsOf(items, tab))
  const place = all.find((step) => step.tab >= current.tab) ?? all[0] ?? { tab: current.tab, itemRef: null }
  return { place, fulfills: false }
}
