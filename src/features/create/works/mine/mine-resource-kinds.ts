import { ownDramas } from './resources/own-dramas'
import { ownPremieres } from './resources/own-premieres'
import { ownProfile } from './resources/own-profile'
import { ownPromos } from './resources/own-promos'
import { ownStories } from './resources/own-stories'
import type { MineResource, MineWorkList, WorkOf } from './resources/mine-resource'

/** The lists of one's own works, in the order of their tabs. */
export const WORK_LISTS = { novels: ownStories, promos: ownPromos, dramas: ownDramas, premieres: ownPremieres }
export type WorksTab = keyof typeof WORK_LISTS
export const WORKS_TABS = Object.keys(WORK_LISTS) as WorksTab[]

/** What the me tab shows of the signed-in person. */
export const MINE_RESOURCES = { profile: ownProfile, ...WORK_LISTS }
export type MineResourceKind = keyof typeof MINE_RESOURCES
export const MINE_RESOURCE_KINDS = Object.keys(MINE_RESOURCES) as MineResourceKind[]

type DataOf<Resource> = Resource extends MineResource<infer Data> ? Data : never
export type MineResources = { [Kind in MineResourceKind]: DataOf<(typeof MINE_RESOURCES)[Kind]> }

export type MineWorkLists = { readonly [Tab in WorksTab]: readonly WorkOf<MineResources[Tab]>[] }

/** The works that have been read, without what else their list tells. */
export const worksIn = <Tab extends WorksTab>(data: MineResources[Tab] | undefined) =>
  (data && 'items' in data ? data.items : data) as MineWorkLists[Tab] | undefined

export const workListOf = <Tab extends WorksTab>(tab: Tab) => WORK_LISTS[tab] as MineWorkList<MineResources[Tab]>
