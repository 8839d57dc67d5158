import { withQuery } from '@/lib/query'
import type { InboxStory } from './story-inbox-records'

const READER = '/pages/consume/novel-read-content'

/** A published story opens as everybody reads it, a draft as its teller left it. */
export function storyReaderRoute({
  confirmationState,
  releaseId,
  assetId,
  storyId,
  draftSequence,
}: Pick<InboxStory, 'confirmationState' | 'releaseId' | 'assetId' | 'storyId' | 'draftSequence'>): string {
  if (confirmationState === 'confirmed' && releaseId) return withQuery(READER, { releaseId })
  return withQuery(READER, { novelId: assetId, storyPreview: '1', storyId, draftSequence })
}
