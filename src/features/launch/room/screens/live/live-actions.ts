/*
 * Names what can be asked for on the live screen and lays out the rail of buttons for viewers and
 * creators. An entry's key is the action it stands for. Some actions, such as 'moved' and
 * 'switch-view', have no entry in the rail.
 */
import type { CandidateIconName } from '@/components/icon/candidate-icon-paths'

/** What somebody wants while the film runs. */
export type LiveAction =
  | 'switch-view'
  | 'flower'
  | 'danmaku-unavailable'
  | 'applause'
  | 'comment'
  | 'invite'
  | 'dominate'
  | 'data'
  | 'moved'

/**
 * An entry has a picture or an icon; the type demands neither.
 */
interface RailEntry {
  readonly key: LiveAction
  readonly label: string
  readonly picture?: string
  readonly icon?: CandidateIconName
}

/**
 * The const assertion keeps the key a literal; as a plain string it wouldn't fit LiveAction.
 */
const FLOWER = { key: 'flower', label: '献花', picture: '/static/launch/premiere-screening-flower.svg' } as const
const APPLAUSE = { key: 'applause', label: '鼓掌', picture: '/static/launch/premiere-screening-applause.svg' } as const
const COMMENT = { key: 'comment', label: '评论', picture: '/static/home-ui/home-icon-10.svg' } as const
const INVITE = { key: 'invite', label: '邀请', picture: '/static/home-ui/home-icon-12.svg' } as const
const DOMINATE = { key: 'dominate', label: '霸屏', icon: 'megaphoneBroadcast' } as const
const DATA = { key: 'data', label: '数据', icon: 'chart' } as const

/** Before the way to a danmaku, and after it. */
export const RAIL_ENTRIES: Readonly<Record<'viewer' | 'creator', Record<'above' | 'below', readonly RailEntry[]>>> = {
  viewer: { above: [FLOWER], below: [APPLAUSE, COMMENT, INVITE] },
  creator: { above: [], below: [COMMENT, DOMINATE, DATA, INVITE] },
}
