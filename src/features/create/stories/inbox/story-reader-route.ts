import { withQuery } from '@/lib/query'
import type { InboxStory } from './story-inbox-records'

const READER = '/pages/consume/novel-read-content'

type ReadStory = Pick<InboxStory, 'assetId'> &
  Partial<Pick<InboxStory, 'confirmationState' | 'releaseId' | 'storyId' | 'draftSequence'>>

/** A published story opens as everybody reads it, a draft as its teller left it. Without a version, the newest one does. */
export function storyReaderRoute({ confirmationState, releaseId, assetId, storyId, draftSequence }: ReadStory): string {
  if (confirmationState === 'confirmed' && releaseId) return withQuery(READER, { releaseId })
  return withQuery(READER, { novelId: assetId, storyPreview: '1', storyId, draftSequence })
}
