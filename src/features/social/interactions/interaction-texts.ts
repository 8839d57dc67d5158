/*
 * Turns an interaction row into what the page shows and where it leads: its sentence, the label
 * for the relation, and the addresses of the work and of the comment.
 */
import { COMMENT_KINDS } from '@/features/consume/comments/comment-kinds'
import { withQuery } from '@/lib/query'
import { titleInMarks } from '@/lib/work-title'
import type { InteractionItem } from './interaction-records'

/** What somebody has done. */
export function interactionText({ action, body, comment, content }: InteractionItem): string {
  // A comment's own words come before everything else. Without a work there is no title to name,
  // so the row's body has to do.
  if (comment) return comment.body
  if (!content) return body
  const title = titleInMarks(content.title)
  if (action === 'like') return `赞了你的${content.kind === 'novel' ? '故事' : '视频'} ${title}`
  if (action === 'favorite') return `收藏了 ${title}`
  return action === 'flower' ? `向 ${title} 献花` : body
}

export function relationLabel({ actor }: InteractionItem): string {
  if (actor?.relationship === 'mutual') return '互相关注'
  if (actor?.relationship === 'following') return '你的关注'
  // Reached only when the reader doesn't follow the actor. A missing actor gives an empty label
  // too.
  return actor?.followsViewer ? '粉丝' : ''
}

const WORK_PAGES = {
  drama: '/pages/consume/player',
  novel: '/pages/consume/novel-detail',
  promo_video: '/pages/consume/promo-video-detail',
} as const

export function workAddress({ releaseId, kind }: NonNullable<InteractionItem['content']>): string {
  return withQuery(WORK_PAGES[kind], { releaseId, play: kind === 'promo_video' && '1' })
}

/** The comment in its place. */
export function commentAddress({ content, comment }: InteractionItem): string {
  if (!content || !comment) return ''
  // For a drama the page depends on the kind of comment; the other works show comments on their
  // own page.
  const path = content.kind === 'drama' ? COMMENT_KINDS[comment.kind].dramaPage : WORK_PAGES[content.kind]
  return withQuery(path, { releaseId: content.releaseId, commentId: comment.commentId })
}
