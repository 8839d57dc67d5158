import type { CommentKind } from '@/features/consume/comments/comment-kinds'
import type { NotificationItem } from '@/features/social/inbox/inbox-records'

/** What other people did, which has a list of its own. */
export interface Interaction {
  action: 'like' | 'favorite' | 'comment' | 'flower' | 'follow' | 'unknown'
  actorId?: string
  releaseId?: string
  comment?: { commentId: string; body: string; kind: CommentKind }
}

export type Notice = NotificationItem & {
  createdAt: string
  readAt: string | null
  interaction?: Interaction
  /** It tells of something that is over. */
  isWithdrawn?: boolean
}
