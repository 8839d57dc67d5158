/**
 * Lists the services that the me tab's drawer offers, as plain data. Each entry names an action,
 * which followMenu in menu-events.ts turns into an event for the page. An action added here
 * doesn't compile there until it has an event, unless it is handled as a promo record. Thirteen
 * actions stand in titled groups, which shownServices filters, and the other three are shortcuts.
 */
export type MineServiceAction =
  | 'friend'
  | 'qr'
  | 'assets'
  | 'cast'
  | 'interviews'
  | 'history'
  | 'comments'
  | 'want'
  | 'sponsor'
  | 'endorse'
  | 'earnings'
  | 'points'
  | 'orders'
  | 'scan'
  | 'help'
  | 'settings'

export interface MineService {
  readonly action: MineServiceAction
  readonly label: string
  readonly icon: string
}

export interface MineServiceGroup {
  readonly title: string
  readonly items: readonly MineService[]
}

/**
 * The order here is kept by shownServices, and the drawer's test expects it for 账户服务. Without
 * earnings that group goes from three entries to two; the constant itself isn't changed. The
 * compiler refuses a misspelt action but doesn't notice one that is listed nowhere.
 */
const MINE_SERVICE_GROUPS: readonly MineServiceGroup[] = [
  {
    title: '好友',
    items: [
      { action: 'friend', label: '添加好友', icon: 'users' },
      { action: 'qr', label: '我的二维码', icon: 'qrcode' },
    ],
  },
  {
    title: '创作资产',
    items: [
      { action: 'assets', label: '资产库', icon: 'assets' },
      { action: 'cast', label: '角色', icon: 'castRole' },
      { action: 'interviews', label: '采访', icon: 'interview' },
    ],
  },
  {
    title: '我的记录',
    items: [
      { action: 'history', label: '浏览记录', icon: 'history' },
      { action: 'comments', label: '我的评论', icon: 'message' },
    ],
  },
  {
    title: '宣发互动',
    items: [
      { action: 'want', label: '我想看记录', icon: 'promoWant' },
      { action: 'sponsor', label: '我赞助记录', icon: 'promoSponsor' },
      { action: 'endorse', label: '我代言记录', icon: 'promoEndorse' },
    ],
  },
  {
    title: '账户服务',
    items: [
      { action: 'earnings', label: '我的收益', icon: 'wallet' },
      { action: 'points', label: '积分中心', icon: 'coins' },
      { action: 'orders', label: '我的订单', icon: 'orders' },
    ],
  },
]

/**
 * These don't pass through shownServices, so showEarnings has no effect on them.
 */
export const MINE_SERVICE_SHORTCUTS: readonly MineService[] = [
  { action: 'scan', label: '扫一扫', icon: 'scan' },
  { action: 'help', label: '帮助与反馈', icon: 'help' },
  { action: 'settings', label: '设置', icon: 'settings' },
]

/** Only creators earn. */
export const shownServices = ({ showEarnings }: { showEarnings: boolean }): readonly MineServiceGroup[] =>
  MINE_SERVICE_GROUPS.map(({ title, items }) => ({
    title,
    items: items.filter(({ action }) => action !== 'earnings' || showEarnings),
  }))
