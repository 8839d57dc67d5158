/*
 * Answers requests for a person's balance and for the ledger behind it, and lists the sample
 * people's balances for development. Accounts are reached through `accountOf` or `pointsOf`, so
 * even a first read opens one with its opening points. A ledger request filters the postings by
 * direction and category, adds failed orders if asked to, sorts the lines and cuts out one page.
 */
import { samplePeople } from '../people'
import { success } from '../replies'
import { signedIn, type Routes } from '../router'
import type { World } from '../world'
import { accountOf, pointsOf } from './points-account'
import { totalOf, type PointsAccount, type Posting } from './postings'

const CATEGORIES: Record<Posting['categoryCode'], string> = {
  purchased: '增购积分',
  activity: '活动积分',
  consumed: '积分消耗',
  refunded: '积分退款',
  reset: '积分重置',
}
/**
 * Whatever isn't listed here counts as consumption, so refunds and resets appear on that side.
 */
const INCREASES = ['purchased', 'activity']

function listPostings({ postings }: PointsAccount, isIncrease: boolean, category: string) {
  return postings
    .filter(({ categoryCode }) => INCREASES.includes(categoryCode) === isIncrease)
    .filter(({ categoryCode }) => category === 'all' || category === categoryCode)
    .map((posting) => ({ ...posting, id: posting.postingId, category: CATEGORIES[posting.categoryCode] }))
}

/**
 * Failed orders credited nothing and so have no posting. The stored state is read without
 * settling, so a failure shows once something else has settled the order.
 */
const listFailures = ({ finance }: World, userId: string) =>
  finance.orders
    .filter(({ ownerId, state }) => ownerId === userId && state === 'failed')
    .map(({ orderId, createdAtMs }) => {
      const createdAt = new Date(createdAtMs).toISOString()
      return { id: orderId, recordType: 'failedPurchase', orderId, createdAt }
    })

/** The newest first. A page begins after the line that the cursor names, also if newer ones have come since. */
function answerLedger(world: World, userId: string, { searchParams }: URL): Response {
  const [isIncrease, category] = [searchParams.get('kind') === 'increase', searchParams.get('category') ?? 'all']
  const failures = searchParams.get('includeFailedPurchases') === 'true' ? listFailures(world, userId) : []
  const postings = listPostings(accountOf(world.points, userId), isIncrease, category)
  // The sort is stable, so reversing first puts the later entry on top when two lines have the
  // same time.
  const lines = [...postings, ...failures]
    .reverse()
    .sort((one, other) => Date.parse(other.createdAt) - Date.parse(one.createdAt))
  // A cursor at index 19 starts the page at 20. One that matches no line gives -1 + 1, the first
  // page.
  const start = lines.findIndex(({ id }) => id === searchParams.get('cursor')) + 1
  const items = lines.slice(start, start + Number(searchParams.get('pageSize') ?? 20))
  // With 45 lines in pages of 20, the third starts at 40 and holds 5; 45 is not less than 45, so
  // the cursor ends.
  const hasMore = start + items.length < lines.length
  return success({ items, hasMore, nextCursor: hasMore ? items.at(-1)?.id : null, openReservations: [] })
}

export const pointsRoutes: Routes = {
  'GET /api/v1/points/balance': signedIn(({ world, account }) => {
    // Nothing is ever pending here, so the posted and the available points are the same total.
    const purse = accountOf(world.points, account.userId)
    const { activity: activityMinor, purchased: purchasedMinor } = purse.points
    const sources = { activityMinor, purchasedMinor }
    const total = totalOf(purse)
    return success({ postedMinor: total, pendingMinor: 0, availableMinor: total, sourceStatus: 'ready', sources })
  }),
  'GET /api/v1/points/ledger': signedIn(({ world, account, url }) => answerLedger(world, account.userId, url)),
}

/** What the sample people have; `/dev/interviewer` changes it. */
export const pointsTools: Routes = {
  'GET /dev/points': ({ world }) =>
    success(Object.fromEntries(samplePeople.map((one) => [one.signInName, pointsOf(world.points, one.userId)]))),
}
