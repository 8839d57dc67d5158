import type { ConsumerProfile } from '@/features/account/consumer-profile'
import type { MyPremiereItem } from '@/features/launch/apply/my-premieres'
import type { MineStoriesPage } from '../mine-stories'
import type { WorkItem } from '../work-item'
import type { PromoVideoListItem } from '../work-lists'

/** What the me tab shows of the signed-in person. */
export interface MineResources {
  profile: ConsumerProfile
  novels: MineStoriesPage
  promos: PromoVideoListItem[]
  dramas: WorkItem[]
  premieres: MyPremiereItem[]
}

export const WORKS_TABS = ['novels', 'promos', 'dramas', 'premieres'] as const
export type WorksTab = (typeof WORKS_TABS)[number]

export const MINE_RESOURCE_KINDS = ['profile', ...WORKS_TABS] as const
export type MineResourceKind = (typeof MINE_RESOURCE_KINDS)[number]

export interface MineResourceState<Data> {
  data?: Data
  loaded: boolean
  pending: boolean
  /** There is nothing to show, and the last load has failed. */
  error: boolean
}

/** Where the cache gets everything from. All of them throw when they fail. */
export interface MineResourceSource {
  load<Kind extends MineResourceKind>(kind: Kind, signal: AbortSignal, cursor?: string): Promise<MineResources[Kind]>
  /** Whether one of the named works has moved on since its list was read. */
  checkStatuses<Tab extends WorksTab>(
    tab: Tab,
    ids: readonly string[],
    data: MineResources[Tab],
    signal: AbortSignal,
  ): Promise<boolean>
  /** Whether a copy that the phone kept can be shown. */
  validate(kind: MineResourceKind, data: unknown): boolean
}
