import { ownDramas } from './resources/own-dramas'
import { ownPremieres } from './resources/own-premieres'
import { ownProfile } from './resources/own-profile'
import { ownPromos } from './resources/own-promos'
import { ownStories } from './resources/own-stories'
import type { MineResource, MineWorkResource, WorkOf } from './resources/mine-resource'

/** The lists of one's own works, in the order of their tabs. */
export const MINE_WORK_RESOURCES = { novels: ownStories, promos: ownPromos, dramas: ownDramas, premieres: ownPremieres }
export type WorksTab = keyof typeof MINE_WORK_RESOURCES
export const WORKS_TABS = Object.keys(MINE_WORK_RESOURCES) as WorksTab[]

/** What the me tab shows of the signed-in person. */
export const MINE_RESOURCES = { profile: ownProfile, ...MINE_WORK_RESOURCES }
export type MineResourceKind = keyof typeof MINE_RESOURCES
export const MINE_RESOURCE_KINDS = Object.keys(MINE_RESOURCES) as MineResourceKind[]

type DataOf<Resource> = Resource extends MineResource<infer Data> ? Data : never
export type MineResources = { [Kind in MineResourceKind]: DataOf<(typeof MINE_RESOURCES)[Kind]> }

export type MineWorkLists = { readonly [Tab in WorksTab]: readonly WorkOf<MineResources[Tab]>[] }

/** The works that have been read, without what else their list tells. */
export const worksIn = <Tab extends WorksTab>(data: MineResources[Tab] | undefined) =>
  (data && 'items' in data ? data.items : data) as MineWorkLists[Tab] | undefined

export const workResourceOf = <Tab extends WorksTab>(tab: Tab) =>
  MINE_WORK_RESOURCES[tab] as MineWorkResource<MineResources[Tab]>
