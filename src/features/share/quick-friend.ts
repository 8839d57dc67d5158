/** One of the friends that the share panel offers first. */
export interface QuickFriend {
  userId: string
  displayName: string
  avatarUrl?: string | null
}
