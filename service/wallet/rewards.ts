/*
 * Grants the daily reward for watching and sums up what a user has earned so far. Both rest on the
 * postings of the points account: a posting made today under the watching operation is the only
 * sign that today's reward was given, so there is no separate flag to keep in step. Watched time
 * is worked out afresh from world.watchedIntervals on each call.
 */
import type { RewardsProgress } from '@/features/wallet/rewards/rewards-api'
import type { World } from '../world'
import { accountOf } from './points-account'
import { addPoints, type Posting } from './postings'

/**
 * These go into the answer of describeRewards as they are, so a key added here reaches the client
 * too.
 */
const RULES = {
  watchMinutes: 20,
  loginPoints: 10,
  watchPoints: 20,
  signupPoints: 20,
  promoPoints: 10,
  viewThreshold: 100,
  viewFirst: 10,
  viewEach: 1,
  viewCap: 500,
}
const WATCHING = 'points.reward.watch'

/** Rewards are counted by days in China. */
const dayOf = (atMs: number): string => new Date(atMs + 8 * 3_600_000).toISOString().slice(0, 10)

/** What was watched twice at the same time counts once. */
function watchedTodayMs({ watchedIntervals }: World, userId: string): number {
  // A span belongs to the day on which it starts, even if it ends after midnight.
  const today = dayOf(Date.now())
  const spans = watchedIntervals
    .filter((watched) => watched.userId === userId && dayOf(watched.interval[0]) === today)
    .map(({ interval: [startMs, endMs] }) => ({ startMs, endMs }))
    .sort((one, other) => one.startMs - other.startMs)
  let [totalMs, countedUntilMs] = [0, 0]
  for (const { startMs, endMs } of spans) {
    // Needs spans sorted by start. Minutes 0 to 10 and 5 to 15 give 10, then 15 - 10 = 5, so 15 in
    // all; a span inside an earlier one would come out negative and adds 0.
    totalMs += Math.max(0, endMs - Math.max(startMs, countedUntilMs))
    countedUntilMs = Math.max(countedUntilMs, endMs)
  }
  return totalMs
}

const isOfToday = ({ createdAt }: Posting): boolean => dayOf(Date.parse(createdAt)) === dayOf(Date.now())

const wasRewardedToday = ({ points }: World, userId: string): boolean =>
  accountOf(points, userId).postings.some((posting) => posting.operation === WATCHING && isOfToday(posting))

/** Once a day, as soon as somebody has watched for long enough. */
export function rewardWatching(world: World, userId: string): void {
  // Exactly 20 minutes, or 1,200,000 ms, is enough.
  if (wasRewardedToday(world, userId) || watchedTodayMs(world, userId) < RULES.watchMinutes * 60_000) return
  const reason = { operation: WATCHING, categoryCode: 'activity' } as const
  addPoints(accountOf(world.points, userId), 'activity', RULES.watchPoints, reason)
}

export function describeRewards(world: World, userId: string): RewardsProgress {
  const { postings } = accountOf(world.points, userId)
  // Matches by the start of the operation, so an empty name takes in every points.reward posting
  // but not points.welcome_grant. The sums cover all days, not just today.
  const earnedBy = (...operations: string[]): number =>
    postings
      .filter(({ operation }) => operations.some((name) => operation.startsWith(`points.reward.${name}`)))
      .reduce((sum, { signedAmountMinor }) => sum + signedAmountMinor, 0)
  return {
    ...RULES,
    day: dayOf(Date.now()),
    earnedPoints: earnedBy(''),
    watchMs: watchedTodayMs(world, userId),
    newcomer: world.welcomeRewards.has(userId),
    loginGranted: false,
    watchGranted: wasRewardedToday(world, userId),
    watchEarnedPoints: earnedBy('watch'),
    inviteEarnedPoints: earnedBy('signup', 'promo'),
    viewEarnedPoints: earnedBy('views'),
  }
}
