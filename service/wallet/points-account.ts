import { findSamplePerson } from '../people'
import { Refusal } from '../replies'
import { addPoints, takePoints, totalOf, type PointsAccount } from './postings'
import { addSamplePostings } from './sample-postings'

/** Everybody's points, for all that earns or costs some. */
export interface PointsBook {
  /** What everybody begins with. */
  openingPoints: number
  accounts: Map<string, PointsAccount>
}

export const createPointsBook = (): PointsBook => ({ openingPoints: 5000, accounts: new Map() })

/** An account is opened when somebody first asks for it. 林晚 has had hers for some weeks. */
export function accountOf(book: PointsBook, userId: string): PointsAccount {
  const known = book.accounts.get(userId)
  if (known) return known
  const account: PointsAccount = { points: { activity: 0, purchased: 0 }, postings: [] }
  book.accounts.set(userId, account)
  if (userId === findSamplePerson('linwan')?.userId) addSamplePostings(account)
  setPoints(account, book.openingPoints)
  return account
}

export const pointsOf = (book: PointsBook, userId: string): number => totalOf(accountOf(book, userId))

export function requireAvailable(book: PointsBook, userId: string, points: number, message = '可用积分不足'): void {
  if (pointsOf(book, userId) < points) throw new Refusal(422, 'insufficient_available', message)
}

export const spendPoints = (book: PointsBook, userId: string, points: number, operation: string): void =>
  takePoints(accountOf(book, userId), points, { operation, categoryCode: 'consumed' })

function setPoints(account: PointsAccount, points: number): void {
  const missing = points - totalOf(account)
  if (missing > 0)
    addPoints(account, 'activity', missing, { operation: 'points.admin_adjust', categoryCode: 'activity' })
  if (missing < 0) takePoints(account, -missing, { operation: 'points.reset', categoryCode: 'reset' })
}

/** People who come later have as many, too. */
export function setEverybodysPoints(book: PointsBook, points: number): void {
  book.openingPoints = points
  for (const account of book.accounts.values()) setPoints(account, points)
}
