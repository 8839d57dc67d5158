import type { CommentKind } from '@/features/consume/comments/comment-kinds'

/** How far somebody has come in an episode or a chapter. */
export interface ReadingProgress {
  userId: string
  releaseId: string
  componentId: string
  lastPosition: number
  updatedAt: string
  clientSequence: number
  /** Grows with every report. */
  revision: number
}

/** Something that was said of a release. */
export interface KeptComment {
  commentId: string
  releaseId: string
  authorId: string
  kind: CommentKind
  body: string
  rating: number | null
  /** For a reply: what it answers, and what its thread began with. */
  parentId?: string
  rootId?: string
  createdAt: string
  state: 'visible' | 'hidden' | 'deleted'
}
