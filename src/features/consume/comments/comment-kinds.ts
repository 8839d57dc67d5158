interface CommentKindRow {
  /** One to five stars may come with it. */
  isRated: boolean
  /** Where it is read when it was said of a drama. */
  dramaPage: string
}

/** What can be said of a work. */
export const COMMENT_KINDS = {
  basic: { isRated: false, dramaPage: '/pages/consume/player' },
  drama_review: { isRated: true, dramaPage: '/pages/consume/reviews-list' },
} as const satisfies Record<string, CommentKindRow>

export type CommentKind = keyof typeof COMMENT_KINDS
export const COMMENT_KIND_NAMES = Object.keys(COMMENT_KINDS) as CommentKind[]
