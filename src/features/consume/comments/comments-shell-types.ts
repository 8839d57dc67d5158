import type { CommentRow, AnsweredComment } from './comment-row'

export interface CommentsShellProps {
  /** The home look and its words; the general ones when nothing is said. */
  variant?: 'home'
  /** Beside the film, with a field of its own. */
  landscape?: boolean
  /** Whether the phone's own text field may be used. */
  nativeHomeInput?: boolean
  visible: boolean
  /** Grows with every press on back that its owner has taken. */
  backRequest?: number
  title: string
  /** Each comment is followed by the replies that are shown. */
  rows: readonly CommentRow[]
  loading?: boolean
  hasMore?: boolean
  loadingMore?: boolean
  pageErrorMessage?: string | null
  errorMessage?: string | null
  canRetryLoad?: boolean
  sending: boolean
  /** Grows when a comment was sent. */
  resetRevision: number
  allowAuthorProfile?: boolean
  allowReply?: boolean
  /** Stands in the place of the composer. */
  composerUnavailableMessage?: string | null
  replyTarget?: AnsweredComment | null
  /** The row to bring into view. */
  focusCommentId?: string
  focusMessage?: string
  focusLoading?: boolean
  focusRetryable?: boolean
  /** Where the sheet begins, in px below the top of the page. */
  anchorTop?: number
}

export interface CommentsShellEvents {
  close: []
  send: [text: string]
  reply: [row: CommentRow]
  cancelReply: []
  loadMore: []
  toggleReplies: [rootId: string]
  moreReplies: [rootId: string]
  retryReplies: [rootId: string]
  retryFocus: []
  retryLoad: []
}
