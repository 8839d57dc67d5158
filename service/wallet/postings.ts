import { randomUUID } from 'node:crypto'

/** Points that people were given, and points that they have bought. */
export type PointsSource = 'activity' | 'purchased'

export interface Posting {
  postingId: string
  operation: string
  categoryCode: 'purchased' | 'activity' | 'consumed' | 'refunded' | 'reset'
  signedAmountMinor: number
  balanceAfterMinor: number
  createdAt: string
}

export interface PointsAccount {
  points: Record<PointsSource, number>
  /** In the order in which they came. */
  postings: Posting[]
}

export type PostingReason = Pick<Posting, 'operation' | 'categoryCode'> & Partial<Pick<Posting, 'createdAt'>>

export const totalOf = ({ points }: PointsAccount): number => points.activity + points.purchased

/** Each change of an account is one line in it. */
function post(account: PointsAccount, points: number, reason: PostingReason): void {
  account.postings.push({
    postingId: randomUUID(),
    createdAt: new Date().toISOString(),
    ...reason,
    signedAmountMinor: points,
    balanceAfterMinor: totalOf(account),
  })
}

export function addPoints(account: PointsAccount, source: PointsSource, points: number, reason: PostingReason): void {
  account.points[source] += points
  post(account, points, reason)
}

/** What was given is spent first. */
export function takePoints(account: PointsAccount, points: number, reason: PostingReason): void {
  const given = Math.min(points, Math.max(0, account.points.activity))
  account.points.activity -= given
  account.points.purchased -= points - given
  post(account, -points, reason)
}
