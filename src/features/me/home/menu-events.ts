import type { MineServiceAction } from './drawer/service-groups'
import type { TellMineHome } from './mine-home-events'

const EVENTS = {
  friend: 'open-add-friend',
  qr: 'open-my-qr',
  assets: 'open-my-assets',
  cast: 'open-my-cast-roles',
  interviews: 'open-my-interviews',
  history: 'open-history',
  comments: 'open-my-comments',
  earnings: 'open-earnings',
  points: 'open-points',
  orders: 'open-orders',
  scan: 'open-scan',
  help: 'open-help',
  settings: 'open-settings',
} as const

/** Records of promo videos lead back to the tab itself, all other pages to the open drawer. */
export function followMenu(action: MineServiceAction, tell: TellMineHome, markMenuForReturn: () => void): void {
  if (action === 'want' || action === 'sponsor' || action === 'endorse') return tell('open-promo-record', action)
  markMenuForReturn()
  return tell(EVENTS[action])
}
