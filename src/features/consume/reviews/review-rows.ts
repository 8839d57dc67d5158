/*
 * Turns reviews into the rows that a list shows, and their times into short labels. The viewer's
 * own review and those of the paged list have different types, but both pass through `rowOf` and
 * come out alike.
 */
import { clockTime, recentDayName } from '@/lib/date-time'
import type { CommentItem } from '../comments/comment-records'
import type { OwnReview } from './own-review'

export interface ReviewRow {
  id: string
  authorLabel: string
  authorAvatarUrl: string | null
  rating: number | null
  body: string
  createdAt: string
  isOwn: boolean
}

/** The viewer's own review comes first, and only once. */
export function listReviewRows(own: OwnReview | null, reviews: readonly CommentItem[]): ReviewRow[] {
  const others = reviews.filter(({ commentId }) => commentId !== own?.commentId).map((review) => rowOf(review, false))
  return own ? [rowOf({ ...own, authorLabel: '我' }, true), ...others] : others
}

type Review = Pick<CommentItem, 'commentId' | 'authorLabel' | 'authorAvatarUrl' | 'rating' | 'body' | 'createdAt'>

/**
 * Names each field, so that whatever else a comment carries stays out of the row.
 */
const rowOf = ({ commentId: id, ...review }: Review, isOwn: boolean): ReviewRow => {
  const { authorLabel, authorAvatarUrl, rating, body, createdAt } = review
  return { id, authorLabel, authorAvatarUrl, rating, body, createdAt, isOwn }
}

/** "今天 09:05", "昨天 21:30", "3月5日"; empty for a time that can't be read. */
export function formatReviewDate(instant: string, now = new Date()): string {
  const date = new Date(instant)
  if (Number.isNaN(date.getTime())) return ''
  const day = recentDayName(date, now)
  // Without a day name only the date is left, with no time or year. `getMonth` counts from 0, so
  // March gives 2 + 1 = 3.
  return day ? `${day} ${clockTime(date)}` : `${date.getMonth() + 1}月${date.getDate()}日`
}
