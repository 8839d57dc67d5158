/*
 * Describes what a profile shows and derives its relation buttons from plain flags. The functions
 * here keep no state: describeRelation gives labels and stops for the two changing buttons, and
 * answerTap decides what a tap leads to. Both treat one's own profile and a draft as explanatory,
 * so taps there must get through, whereas previewOnly alone silences them.
 */
import type { ProfileWork } from '@/features/consume/content/profile-page'
import type { PublicPremiereListState } from './public-premieres'

export interface ProfileIdentity {
  displayName: string
  publicUserId?: string
  avatarUrl?: string | null
  bio?: string
  tags?: readonly string[]
  region?: string
  coverUrl?: string | null
  followingCount?: number
  followerCount?: number
  likeCount?: number
  favoriteCount?: number
  /** The counts aren't known yet. */
  statsPending?: boolean
  gender?: string
  /** The number and the counts lead on. */
  profileLinks?: boolean
}

export interface ProfileRelation {
  followPending?: boolean
  followed?: boolean
  friendPending?: boolean
  friendRequested?: boolean
  isFriend?: boolean
  messagePending?: boolean
  /**
   * Tells which removal is under way; the button concerned then shows progress instead of its
   * settled state.
   */
  removingRelation?: 'follow' | 'friend' | null
  /** Neither may be changed, since nobody knows how things stand. */
  relationshipLocked?: boolean
  relationshipKnown?: boolean
  relationshipRecovery?: string
  relationshipRecoveryBusy?: boolean
  mutualFriendCount?: number
  isSelf?: boolean
  /** The viewer has blocked them. */
  isBlocked?: boolean
  isUnblocking?: boolean
  /** How others see it: nothing can be done. */
  previewOnly?: boolean
  /** The same before it is saved. */
  draftPreview?: boolean
}

export interface ProfileWorksView {
  cards: readonly ProfileWork[]
  premieres?: PublicPremiereListState
  worksState?: 'loading' | 'error' | 'ready'
  worksMessage?: string
}

/** "广东省/深圳市/南山区" is 深圳 to people. */
export function regionLabel(region: string): string {
  const parts = region
    .split('/')
    .map((part) => part.trim())
    .filter(Boolean)
  // The first part ending in 市 wins, else the first part at all. "广东省/深圳市/南山区" gives 深圳市 and then
  // 深圳; "浙江省" has no city and gives 浙江. Only one final character is cut off.
  const place = parts.find((part) => part.endsWith('市')) ?? parts[0] ?? ''
  return place.replace(/[省市]$/, '')
}

export type RelationButton = 'follow' | 'friend' | 'common' | 'message'

const TO_ONESELF: Record<RelationButton, string> = {
  follow: '这是你自己的主页，无需关注自己',
  friend: '这是你自己的主页，无需添加自己为好友',
  common: '共同好友会在你访问他人主页时显示',
  message: '这是你自己的主页，无法给自己发私信',
}

/** What a tap does: something is said, asked for, or nothing. */
export function answerTap(
  button: RelationButton,
  { draftPreview, isSelf, previewOnly, relationshipLocked }: ProfileRelation,
): { says: string } | { asks: Exclude<RelationButton, 'common'> } | null {
  // Comes before the previewOnly check, so a draft or one's own profile still explains itself when
  // previewOnly is set too.
  if (draftPreview || isSelf) return { says: TO_ONESELF[button] }
  if (previewOnly) return null
  if (button === 'common') return { says: '功能升级中' }
  // The lock holds back follow and friend only; a message can still be asked for.
  return relationshipLocked && button !== 'message' ? null : { asks: button }
}

function followLabel(relation: ProfileRelation): string {
  const { isSelf, draftPreview, previewOnly, removingRelation, followPending, followed, relationshipKnown } = relation
  // Real flags are ignored here: one's own profile says 加关注 even if followed is set.
  if (isSelf || draftPreview || previewOnly) return '加关注'
  // What is under way comes before what is settled, since followed may still be true while the
  // follow is being removed.
  if (removingRelation === 'follow') return '取消中…'
  if (followPending) return '关注中…'
  if (followed) return '已关注'
  // The plain 关注 stands for a relationship that isn't known yet.
  return relationshipKnown ? '加关注' : '关注'
}

function friendLabel(relation: ProfileRelation): string {
  const { isSelf, draftPreview, previewOnly, removingRelation, friendPending, isFriend, friendRequested } = relation
  // Follows the same order as followLabel: display only, then under way, then settled. Friendship
  // comes before a request, so with both flags set the label is 已成好友.
  if (isSelf || draftPreview || previewOnly) return '加好友'
  if (removingRelation === 'friend') return '撤回中…'
  if (friendPending) return '申请中…'
  if (isFriend) return '已成好友'
  if (friendRequested) return '已申请'
  return relation.relationshipKnown ? '加好友' : '好友申请'
}

/** The two buttons that change something. `disabled` stops a tap; `ariaDisabled` also tells that one only explains. */
export function describeRelation(relation: ProfileRelation) {
  const { isSelf, draftPreview, previewOnly, relationshipLocked, isFriend, friendRequested, followed } = relation
  const isShownOnly = Boolean(isSelf || draftPreview)
  // One action under way stops both buttons, so a follow and a friend request can't overlap from
  // here.
  const isBusy = Boolean(relation.followPending || relation.friendPending || relation.removingRelation)
  const isStopped = Boolean(previewOnly || relationshipLocked || isBusy)
  // With isSelf and a lock, disabled is false and ariaDisabled true: the tap arrives and answerTap
  // explains. On somebody else's locked profile both are true.
  const stoppedWhen = (isStoppedHere: boolean) => ({
    disabled: !isShownOnly && isStoppedHere,
    ariaDisabled: isShownOnly || isStoppedHere,
  })
  // A followed person's button stays usable, as it is also the way to unfollow. Friendship, in
  // contrast, stops the friend button for good.
  return {
    follow: { label: followLabel(relation), isSet: Boolean(followed), ...stoppedWhen(isStopped) },
    friend: {
      label: friendLabel(relation),
      isSet: Boolean(isFriend || friendRequested),
      ...stoppedWhen(isStopped || Boolean(isFriend)),
    },
  }
}
