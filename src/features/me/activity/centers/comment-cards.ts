/*
 * Turns a decoded comment into the texts and flags that its card shows. The state of the comment
 * and that of its work are combined here, and missing values get a replacement text, so the card
 * itself has no cases to tell apart.
 */
import { formatLocalTime } from '@/lib/date-time'
import type { ActivityTarget } from '../activity-item'
import type { MyCommentEntry } from '../my-comments'
import { describeWork } from './activity-card'

export interface CommentCard {
  id: string
  releaseId: string
  /**
   * Null when the work is gone.
   */
  resourceKind: ActivityTarget['kind']
  available: boolean
  body: string
  workTitle: string
  dateLabel: string
  /** What kind of comment it is. */
  context: string
  /** What a tap on the work does. */
  actionLabel: string
  /**
   * Depends on the category alone, so a comment on a novel gets 'player' too. resourceKind tells
   * the two apart.
   */
  target: 'reviews' | 'player'
}

/**
 * The category is looked at first: a review stays a review even if it has a parent.
 */
function wordsFor({ category, parentId }: MyCommentEntry): { context: string; actionLabel: string } {
  if (category === 'review') return { context: '剧评', actionLabel: '查看剧评详情' }
  return parentId ? { context: '我的回复', actionLabel: '查看' } : { context: '我的评论', actionLabel: '查看作品' }
}

export function commentCardOf(entry: MyCommentEntry): CommentCard {
  const { commentId: id, releaseId, body, createdAt, category, resource } = entry
  const { kind, title, available: isWorkThere } = describeWork(resource)
  // Both have to be there. A visible comment on a deleted work can't be opened either.
  const available = entry.state === 'visible' && isWorkThere
  const { context, actionLabel } = wordsFor(entry)
  return {
    id,
    releaseId,
    resourceKind: kind,
    available,
    context,
    body: body ?? '该评论已不可见',
    workTitle: title,
    dateLabel: formatLocalTime(createdAt) ?? '',
    actionLabel: available ? actionLabel : '内容暂不可用',
    target: category === 'review' ? 'reviews' : 'player',
  }
}
