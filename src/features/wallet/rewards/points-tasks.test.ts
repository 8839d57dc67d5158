/*
 * Checks the Chinese sentences that the reward tasks are told in. The table feeds partial progress
 * through describeTasks and compares title, detail and credited points. The last test covers what
 * is left out when a reward pays nothing.
 */
import { expect, test } from 'vitest'
import { describeReferralRules, describeTasks, watchOfferOf } from './points-tasks'
import type { RewardsProgress } from './rewards-api'

const nothing: RewardsProgress = {
  day: '2026-12-24',
  earnedPoints: 0,
  newcomer: false,
  loginGranted: false,
  watchGranted: false,
  watchMs: 0,
  watchMinutes: 0,
  loginPoints: 0,
  watchPoints: 0,
  signupPoints: 0,
  promoPoints: 0,
  viewThreshold: 0,
  viewFirst: 0,
  viewEach: 0,
  viewCap: 0,
}
/**
 * The given fields are laid over a progress full of zeros, so a case yields just the tasks that
 * its own numbers switch on.
 */
const shown = (given: Partial<RewardsProgress>) =>
  describeTasks({ ...nothing, ...given }).map(({ title, detail, credited }) => [title, detail, credited])

// In the first row 3,000,000 ms are 50 minutes, yet the text stops at 30. In the last, a first
// reward of 90 is cut to the cap of 50, which also drops the sentence about further views.
test.each([
  [
    { watchPoints: 10, watchMinutes: 30, watchMs: 3_000_000 },
    ['每日观看30分钟', '累计观看满30分钟得10积分。当前30分钟', '0'],
  ],
  [{ promoPoints: 50 }, ['邀请好友奖励', '好友首次生成宣发奖50积分。', '—']],
  [
    { signupPoints: 20, promoPoints: 50, inviteEarnedPoints: 1020 },
    ['邀请好友注册', '每位好友注册奖20积分，好友首次生成宣发再奖50积分。', '1,020'],
  ],
  [
    { viewFirst: 5, viewEach: 1, viewCap: 100 },
    ['视频浏览奖励', '发布的视频满1次浏览得6积分，每新增1次浏览加1分。按日发放，每部最多领取100积分。', '—'],
  ],
  [
    { viewThreshold: 10, viewEach: 2, viewCap: 50 },
    ['视频浏览奖励', '发布的视频满10次浏览后开始计奖，每新增1次浏览加2分。按日发放，每部最多领取50积分。', '—'],
  ],
  [
    { viewThreshold: 10, viewFirst: 90, viewEach: 2, viewCap: 50 },
    ['视频浏览奖励', '发布的视频满10次浏览得50积分。按日发放，每部最多领取50积分。', '—'],
  ],
])('tells what %o pays', (given, task) => expect(shown(given)).toEqual([task]))

test('leaves out what pays nothing', () => {
  // Minutes without points, and points per view without a cap, make no task.
  expect(shown({ watchMinutes: 30, viewEach: 1 })).toEqual([])
  expect(describeReferralRules(nothing)).toEqual(['当前暂无邀请奖励。'])
  expect(watchOfferOf({ ...nothing, watchPoints: 10, watchMinutes: 30, watchGranted: true })).toBe(0)
})
