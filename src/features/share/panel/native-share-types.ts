import type { QuickFriend } from '../quick-friend'
import type { SharedCover } from '../share-connections'
import type { ShareKindLabel } from '../share-kinds'

/** What a page shares, as the panel gets it. */
export interface NativeShareProps {
  visible: boolean
  /** Grows with every press on back that its owner has taken. */
  backRequest?: number
  releaseId?: string
  /** Opens a release that isn't public. */
  capabilityToken?: string
  ownerUserId?: string | null
  title: string
  subtitle?: string
  /** The public link as the page has built it. */
  shareUrl: string
  kindLabel?: ShareKindLabel
  /** Tried first as the picture of a WeChat card. */
  posterSource?: string
  shareCover?: SharedCover
  alternateCovers?: readonly SharedCover[]
  /** Asked only when the covers above gave nothing. */
  loadShareCovers?: () => Promise<readonly SharedCover[]>
  premiereId?: string
  /** The page makes the picture itself. */
  posterAction?: (action: 'save' | 'share') => Promise<void>
  quickFriends?: readonly QuickFriend[]
  /** Where a guest comes back to after signing in; the open page when nothing is said. */
  signInReturn?: string
  trackStoryShares?: boolean
  trackDramaShares?: boolean
}
