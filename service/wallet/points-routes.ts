import { samplePeople } from '../people'
import { success } from '../replies'
import { signedIn, type Routes } from '../router'
import { accountOf, pointsOf } from './points-account'
import { totalOf, type Posting } from './postings'

const PACKAGES = [
  { packageId: 'points-3000', pointsGranted: 3000, priceCnyMinor: 26_800 },
  { packageId: 'points-60', pointsGranted: 60, priceCnyMinor: 600 },
  { packageId: 'points-300', pointsGranted: 300, priceCnyMinor: 2800 },
  { packageId: 'points-1200', pointsGranted: 1200, priceCnyMinor: 10_800 },
]

const CATEGORIES: Record<Posting['categoryCode'], string> = {
  purchased: '增购积分',
  activity: '活动积分',
  consumed: '积分消耗',
  refunded: '积分退款',
  reset: '积分重置',
}
const INCREASES = ['purchased', 'activity']

/** The newest first. A page begins after the line that the cursor names, whatever has come since. */
function answerLedger({ postings }: { postings: readonly Posting[] }, { searchParams }: URL): Response {
  const [isIncrease, category] = [searchParams.get('kind') === 'increase', searchParams.get('category') ?? 'all']
  const lines = postings
    .filter(({ categoryCode }) => INCREASES.includes(categoryCode) === isIncrease)
    .filter(({ categoryCode }) => category === 'all' || category === categoryCode)
    .map((posting) => ({ ...posting, category: CATEGORIES[posting.categoryCode] }))
    .reverse()
  const start = lines.findIndex(({ postingId }) => postingId === searchParams.get('cursor')) + 1
  const items = lines.slice(start, start + Number(searchParams.get('pageSize') ?? 20))
  const hasMore = start + items.length < lines.length
  return success({ items, hasMore, nextCursor: hasMore ? items.at(-1)?.postingId : null, openReservations: [] })
}

export const pointsRoutes: Routes = {
  'GET /api/v1/points/balance': signedIn(({ world, account }) => {
    const purse = accountOf(world.points, account.userId)
    const { activity: activityMinor, purchased: purchasedMinor } = purse.points
    const sources = { activityMinor, purchasedMinor }
    const total = totalOf(purse)
    return success({ postedMinor: total, pendingMinor: 0, availableMinor: total, sourceStatus: 'ready', sources })
  }),
  'GET /api/v1/points/ledger': signedIn(({ world, account, url }) =>
    answerLedger(accountOf(world.points, account.userId), url),
  ),
  'GET /api/v1/point-packages': signedIn(() => success({ items: PACKAGES })),
}

/** What the sample people have; `/dev/interviewer` changes it. */
export const pointsTools: Routes = {
  'GET /dev/points': ({ world }) =>
    success(Object.fromEntries(samplePeople.map((one) => [one.signInName, pointsOf(world.points, one.userId)]))),
}
