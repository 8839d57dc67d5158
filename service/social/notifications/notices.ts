/*
 * Keeps a list of notices for each person in world.notices and appends to it. notifyOfWork and
 * notifyOfFollow put the wording together and hand it to notify, which numbers, dates and stores
 * it. Lists stay in the order of writing, and that order is what the cursors express.
 */
import type { NotificationItem } from '@/features/social/inbox/inbox-records'
import { isBlocked } from '../../relationships'
import type { World } from '../../world'
import type { Interaction, Notice } from './kept-notice'

export interface News extends Pick<NotificationItem, 'kind' | 'deepLinkKind' | 'resourceRef'> {
  title: string
  body: string
  type?: string
  interaction?: Interaction
}

export function noticesOf(world: World, userId: string): Notice[] {
  const notices = world.notices.get(userId) ?? []
  // A new list is stored at once, because callers push into the returned array and change its
  // notices in place. A copy would lose those writes.
  world.notices.set(userId, notices)
  return notices
}

/** What they can still read of it. */
export const readableNotices = (world: World, userId: string): Notice[] =>
  noticesOf(world, userId).filter(({ isWithdrawn }) => !isWithdrawn)

/** All news for a person, and of their works, are told here. Nobody hears of what they did themselves. */
export function notify(world: World, userId: string | undefined, news: News, atMs = Date.now(), isRead = false): void {
  if (!userId || news.interaction?.actorId === userId) return
  const { title, body, type, interaction, ...rest } = news
  const notices = noticesOf(world, userId)
  // Counted on from the last notice, starting at 1. Cursors follow the order of writing and not
  // createdAt, so notices with past dates should be written oldest first.
  const cursor = (notices.at(-1)?.cursor ?? 0) + 1
  const createdAt = new Date(atMs).toISOString()
  notices.push({
    notificationId: `notice-${userId.slice(-6)}-${cursor}`,
    cursor,
    createdAt,
    ...rest,
    payload: { title, body, ...(type && { type }), ...(interaction && { action: interaction.action }) },
    readAt: isRead ? createdAt : null,
    interaction,
  })
}

const TITLES = {
  like: ['收到点赞', '赞了你的作品'],
  favorite: ['收到收藏', '收藏了你的作品'],
  comment: ['收到评论', '评论了你的作品'],
  reply: ['收到回复', '回复了你的评论'],
  flower: ['收到献花', '为你的作品献了花'],
} as const

/** Somebody did something with a work. Its author hears of it, or who else is meant. */
export function notifyOfWork(
  world: World,
  action: keyof typeof TITLES,
  actorId: string,
  releaseId: string,
  comment?: Interaction['comment'],
  userId = world.authors.get(releaseId),
): void {
  // A reply has its own title but is stored with the action 'comment', since Interaction knows no
  // replies. Where no recipient is passed and the release has no known author, notify gets
  // undefined and drops the news.
  const [title, deed] = TITLES[action]
  const name = world.accounts.get(actorId)?.name ?? '有人'
  notify(world, userId, {
    kind: 'interaction',
    deepLinkKind: 'release',
    resourceRef: releaseId,
    title,
    body: comment ? `${name}：${comment.body}` : `${name}${deed}`,
    interaction: { action: action === 'reply' ? 'comment' : action, actorId, releaseId, comment },
  })
}

export function notifyOfFollow(world: World, fanId: string, userId: string, atMs?: number): void {
  // Nothing is written for a blocked pair, so no notice turns up later if the block is lifted.
  if (isBlocked(world, fanId, userId)) return
  const name = world.accounts.get(fanId)?.name ?? '有人'
  const news: News = {
    kind: 'interaction',
    deepLinkKind: 'profile',
    resourceRef: fanId,
    title: '新增关注',
    body: `${name}关注了你`,
    interaction: { action: 'follow', actorId: fanId },
  }
  notify(world, userId, news, atMs)
}
