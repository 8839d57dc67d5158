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

const rowOf = ({ commentId: id, ...review }: Review, isOwn: boolean): ReviewRow => {
  const { authorLabel, authorAvatarUrl, rating, body, createdAt } = review
  return { id, authorLabel, authorAvatarUrl, rating, body, createdAt, isOwn }
}

/** "今天 09:05", "昨天 21:30", "3月5日"; empty for a time that can't be read. */
export function formatReviewDate(instant: string, now = new Date()): string {
  const date = new Date(instant)
  if (Number.isNaN(date.getTime())) return ''
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1)
  const time = [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':')
  if (date.toDateString() === now.toDateString()) return `今天 ${time}`
  if (date.toDateString() === yesterday.toDateString()) return `昨天 ${time}`
  return `${date.getMonth() + 1}月${date.getDate()}日`
}
