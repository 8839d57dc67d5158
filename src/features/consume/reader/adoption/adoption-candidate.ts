import { fetchNovelDraft } from '@/features/create/stories/novel/novel-client'
import { getStoryInboxStore } from '@/features/create/stories/inbox/story-inbox-store'
import type { AdoptionTarget } from './use-story-adoption'

/** Whether a version can still be adopted: it is the newest that the AI has written, and nobody has said yes yet. */
export async function isAdoptable({ assetId, draftSequence }: AdoptionTarget): Promise<boolean> {
  const [draft, confirmation] = await Promise.all([
    fetchNovelDraft(assetId),
    getStoryInboxStore().getConfirmation(assetId),
  ])
  const isNewest = draft.ok && draft.data.sourceKind === 'platform_ai' && draft.data.draftSequence === draftSequence
  return isNewest && confirmation.ok && confirmation.data.state === 'unconfirmed'
}

export const adoptVersion = (assetId: string, expectedDraftSequence: number) =>
  getStoryInboxStore().confirm({ assetId, expectedDraftSequence })
