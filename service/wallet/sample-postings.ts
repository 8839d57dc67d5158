import { listSamplePurchases } from './sample-purchases'
import { addPoints, takePoints, type PointsAccount, type PostingReason } from './postings'

const DAY_MS = 24 * 3_600_000
const DAYS = 46

/** What an author has earned, bought and spent in some weeks: more than two pages, with a line of every kind. */
export function addSamplePostings(account: PointsAccount): void {
  const today = Date.now()
  for (let day = DAYS; day > 0; day -= 1) {
    const on = (operation: string, categoryCode: PostingReason['categoryCode'], hour: number): PostingReason => {
      const createdAt = new Date(today - day * DAY_MS - (6 - hour) * 3_600_000).toISOString()
      return { operation, categoryCode, createdAt }
    }
    if (day === DAYS) addPoints(account, 'activity', 1000, on('points.welcome_grant', 'activity', 0))
    addPoints(account, 'activity', 20, on('points.reward.watch', 'activity', 1))
    // A friend comes every other day, and every third of them makes a promo video.
    if (day % 2 === 1) addPoints(account, 'activity', 20, on('points.reward.signup', 'activity', 2))
    if (day % 6 === 1) addPoints(account, 'activity', 10, on('points.reward.promo', 'activity', 2))
    for (const { pointsGranted } of listSamplePurchases(day)) {
      addPoints(account, 'purchased', pointsGranted, on('points.purchase', 'purchased', 3))
    }
    if (day % 3 === 0) takePoints(account, 30, on('ai.cover.generate', 'consumed', 4))
    if (day === 12) takePoints(account, 60, on('points.refund', 'refunded', 5))
    if (day === 6) takePoints(account, 15, on('points.reset', 'reset', 6))
  }
}
