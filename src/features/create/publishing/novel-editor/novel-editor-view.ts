import type { ReleasePreset } from '../release-presets'

/** What the editor shows. Empty texts and `undefined` stand for what isn't there. */
export interface NovelEditorView {
  title: string
  authorName: string
  tags: readonly string[]
  coverUrl: string
  coverSource: 'ai' | 'upload' | ''
  /** A cover by AI that waits for a yes or a no. */
  coverCandidateUrl: string
  candidateBusy: boolean
  coverHint: string
  conflict: boolean
  publishBlockedMessage?: string
  /** The title holds the publishing up. */
  titleUnfit?: boolean
  editingLocked: boolean
  publishing: boolean
  saving: boolean
  /** The platform is looking at the story. */
  reviewLocked: boolean
  reviewMessage: string
  generatingCover: boolean
  uploadingCover: boolean
  hydrating: boolean
  hydrateFailed: boolean
  releasePreset: ReleasePreset
  /** As the story has it. */
  receivedPreset?: ReleasePreset
}
