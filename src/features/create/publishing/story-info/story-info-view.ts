import type { TextSuggestion } from '../../stories/novel/request-text-suggestions'

export type SuggestedText = Pick<TextSuggestion, 'text' | 'reason'>

/** What the editor of a story's details shows. */
export interface StoryInfoView {
  title: string
  intro: string
  authorName: string
  /** Why there is no author yet, say. */
  authorNameHint?: string
  tags: readonly string[]
  /** The proposed cover where there is one, else the saved one. */
  coverUrl?: string
  /** "ai", "upload", or nothing that is known. */
  coverSource?: string
  /** A cover is being uploaded, drawn or looked for. */
  candidateBusy?: boolean
  /** A cover is still being drawn, while everything else can be done. */
  coverAwaited?: boolean
  saving?: boolean
  submitting?: boolean
  titleSuggestions?: readonly SuggestedText[]
  introSuggestions?: readonly SuggestedText[]
  titleGenerating?: boolean
  introGenerating?: boolean
  /** "unsubmitted", "reviewing", "rejected", "published", or one that the app doesn't know. */
  reviewState?: string
  reviewReason?: string
  loading?: boolean
  loadError?: string
}
