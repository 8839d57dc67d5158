/*
 * Turns the numbers of a RewardsProgress into texts for the rewards pages. Three describers make
 * one task each, or null where the rules pay nothing, and describeTasks keeps the rest in a fixed
 * order. The watch offer and the referral sentences are worked out from the same progress on their
 * own. Nothing here keeps state or asks the server.
 */
import type { CandidateIconName } from '@/components/icon/candidate-icon-paths'
import { formatPointCount } from '../payments/money-texts'
import type { RewardsProgress } from './rewards-api'

/** Something that pays points. */
export interface PointsTask {
  id: 'watch' | 'invite' | 'views'
  icon: CandidateIconName
  title: string
  detail: string
  earned: boolean
  /** What it has brought. */
  credited: string
  creditLabel: string
  action: string
}

const n = formatPointCount
const MINUTE_MS = 60_000

function describeWatching({ watchPoints, watchMinutes, watchMs, watchGranted }: RewardsProgress): PointsTask | null {
  // Zero minutes or zero points mean that watching isn't rewarded, so there is no task to show.
  if (!watchPoints || !watchMinutes) return null
  // Whole minutes, never more than asked for: 90,000 ms read as 1, and 50 minutes of a 30 minute
  // task as 30.
  const watched = Math.min(watchMinutes, Math.floor(watchMs / MINUTE_MS))
  return {
    id: 'watch',
    icon: 'play',
    title: `每日观看${n(watchMinutes)}分钟`,
    earned: watchGranted,
    detail: `累计观看满${n(watchMinutes)}分钟得${n(watchPoints)}积分。当前${n(watched)}分钟`,
    credited: n(watchGranted ? watchPoints : 0),
    creditLabel: '今日已领取',
    action: '前往观看',
  }
}

function describeInviting({ signupPoints, promoPoints, inviteEarnedPoints }: RewardsProgress): PointsTask | null {
  if (!signupPoints && !promoPoints) return null
  // An empty string marks a reward that isn't paid, and filter(Boolean) drops it before the join,
  // so no stray comma is left. The "再" makes sense only after a registration reward.
  const parts = [
    signupPoints ? `每位好友注册奖${n(signupPoints)}积分` : '',
    promoPoints ? `好友首次生成宣发${signupPoints ? '再' : ''}奖${n(promoPoints)}积分` : '',
  ]
  // The total is optional in the answer. A missing one counts as not earned, but goes to the
  // formatter as it is, which the tests expect to show "—" and not "0".
  return {
    id: 'invite',
    icon: 'users',
    title: signupPoints ? '邀请好友注册' : '邀请好友奖励',
    detail: `${parts.filter(Boolean).join('，')}。`,
    earned: (inviteEarnedPoints ?? 0) > 0,
    credited: n(inviteEarnedPoints),
    creditLabel: '已领取',
    action: '前往邀请',
  }
}

function describeViews(progress: RewardsProgress): PointsTask | null {
  const { viewThreshold, viewFirst, viewEach, viewCap, viewEarnedPoints } = progress
  // Without a cap nothing can be paid, whatever the other numbers say.
  if (!viewCap || (!viewFirst && !viewEach)) return null
  // A first view pays already where no number is asked for.
  const threshold = Math.max(1, viewThreshold)
  // Raising a threshold of 0 to 1 means that the first view also earns the points per view: with
  // viewFirst 5 and viewEach 1 it pays 5 + (1 - 0) * 1 = 6. From a threshold of 1 on, nothing is
  // added. The cap limits the sum.
  const first = Math.min(viewCap, viewFirst + (threshold - viewThreshold) * viewEach)
  const parts = [
    `发布的视频满${n(threshold)}次浏览${first ? `得${n(first)}积分` : '后开始计奖'}`,
    viewEach && first < viewCap ? `每新增1次浏览加${n(viewEach)}分` : '',
  ]
  return {
    id: 'views',
    icon: 'eye',
    title: '视频浏览奖励',
    detail: `${parts.filter(Boolean).join('，')}。按日发放，每部最多领取${n(viewCap)}积分。`,
    earned: (viewEarnedPoints ?? 0) > 0,
    credited: n(viewEarnedPoints),
    creditLabel: '已领取',
    action: '前往分享我的视频',
  }
}

export const describeTasks = (progress: RewardsProgress): PointsTask[] =>
  [describeWatching(progress), describeInviting(progress), describeViews(progress)].filter((task) => task !== null)

/** What somebody can still earn by watching today. */
export const watchOfferOf = ({ watchPoints, watchMinutes, watchGranted }: RewardsProgress): number =>
  watchMinutes && !watchGranted ? watchPoints : 0

/** What friends bring, in sentences. */
export function describeReferralRules({ signupPoints, promoPoints }: RewardsProgress): string[] {
  const rules = [
    signupPoints ? `每位通过邀请链接首次注册的好友，奖励 ${n(signupPoints)} 积分。` : '',
    promoPoints ? `该好友首次生成宣发视频，再奖励 ${n(promoPoints)} 积分。` : '',
  ].filter(Boolean)
  // The closing sentence about where points arrive is added only when a reward exists.
  return rules.length > 0 ? [...rules, '积分到账后可在积分中心查看。'] : ['当前暂无邀请奖励。']
}
