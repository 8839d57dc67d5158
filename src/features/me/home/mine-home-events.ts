import type { MineActivityItem } from '@/features/me/activity/panel-rows'
import type { MineStoryItem } from '@/features/create/works/mine-stories'
import type { MineResourceKind, WorksTab } from '@/features/create/works/mine/mine-resource-kinds'
import type { WorkItem } from '@/features/create/works/work-item'
import type { PromoVideoListItem } from '@/features/create/works/work-lists'
import type { PremiereActionKind } from './cards/premiere-card'

/** What somebody can want in the me tab. Its page does it. */
export interface MineHomeEvents {
  'open-add-friend': []
  'open-scan': []
  'open-my-qr': []
  'open-profile-edit': [field?: 'cover' | 'tags']
  'open-relationships': [list: 'following' | 'fans']
  'open-points-tasks': []
  'open-earnings': []
  'open-points': []
  'open-orders': []
  'open-my-assets': []
  'open-my-cast-roles': []
  'open-my-interviews': []
  'open-history': []
  'open-my-comments': []
  'open-settings': []
  'open-help': []
  'open-promo-record': [kind: 'want' | 'sponsor' | 'endorse']
  'open-activity-resource': [item: MineActivityItem]
  'select-works-tab': [tab: WorksTab]
  'open-create': []
  'open-work': [work: MineStoryItem | WorkItem]
  'read-story': [story: MineStoryItem]
  'promo-story': [story: MineStoryItem]
  'production-story': [story: MineStoryItem]
  'hot-work': [video: WorkItem]
  'watch-drama': [video: WorkItem]
  'open-promo': [promo: PromoVideoListItem]
  'play-promo': [promo: PromoVideoListItem]
  'share-promo': [promo: PromoVideoListItem]
  'open-premiere': [premiereId: string]
  'premiere-action': [wish: { premiereId: string; action: PremiereActionKind }]
  'retry-region': [resource: MineResourceKind]
  'load-more-stories': []
  /** The works in sight that are still under review. */
  'visible-pending': [assetIds: string[]]
  'scroll-change': [offset: number]
  'first-screen-stable': []
}

/** Hands a wish on from the parts of the screen to its page. */
export type TellMineHome = <Event extends keyof MineHomeEvents>(event: Event, ...details: MineHomeEvents[Event]) => void
