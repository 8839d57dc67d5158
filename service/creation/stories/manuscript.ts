import type { OwnCover } from '../../catalogue/work'
import type { Chapter } from './asset-contents'

export type Cover = OwnCover

/** A story in its teller's hands, from the first version until long after it was published. */
export interface Manuscript {
  assetId: string
  ownerId: string
  storyId: string
  /** The work that has written it, where a talk has begun it. */
  creationTaskId?: string
  title: string
  /** The pen name; empty while none was chosen. */
  authorName: string
  tags: string[]
  intro: string
  chapters: readonly Chapter[]
  /** More chapters are still being written. */
  isPartial?: true
  /** "upload": from before stories were told to the interviewer. */
  sourceKind: 'platform_ai' | 'dsh' | 'upload'
  finishedAt: string
  /** When its teller has adopted it. */
  confirmedAt: string | null
  /** Grows with its text. */
  draftSequence: number
  /** Grows with its details: title, pen name, tags, synopsis, cover. */
  metadataRevision: number
  releasePreset: 'public' | 'friends' | 'private'
  cover: Cover | null
  /** A cover that waits for its teller's yes. */
  coverCandidate: Cover | null
  submission: { submissionId: string; decidedAtMs: number } | null
  reviewState: 'unsubmitted' | 'reviewing' | 'rejected' | 'published'
  reviewReason: string | null
  /** When it was looked at last; nothing for the samples. */
  decidedAtMs?: number
  release: Release | null
}

interface Release {
  releaseId: string
  versionId: string
  publishedAt: string
  isOnline: boolean
  /** What readers have while the story is edited further. Without one they have the story as it is. */
  edition?: Edition
}

export type Edition = Pick<Manuscript, 'title' | 'tags' | 'intro' | 'cover' | 'chapters'>

export const editionOf = ({ title, tags, intro, cover, chapters }: Manuscript): Edition => ({
  title,
  tags,
  intro,
  cover,
  chapters,
})

type Told = Pick<Manuscript, 'assetId' | 'ownerId' | 'storyId' | 'title' | 'intro' | 'finishedAt'> & {
  chapters: readonly Chapter[]
}

/** A first version, which nobody has adopted yet. */
export const newManuscript = (told: Told & Partial<Manuscript>): Manuscript => ({
  authorName: '',
  tags: ['亲情', '回忆'],
  sourceKind: 'platform_ai',
  releasePreset: 'public',
  confirmedAt: null,
  draftSequence: 1,
  metadataRevision: 1,
  cover: null,
  coverCandidate: null,
  submission: null,
  reviewState: 'unsubmitted',
  reviewReason: null,
  release: null,
  ...told,
})
