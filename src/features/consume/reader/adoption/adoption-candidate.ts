import { fetchNovelDraft } from '@/features/create/stories/novel/novel-client'
import { getStoryInboxStore } from '@/features/create/stories/inbox/story-inbox-store'
import type { AdoptionTarget } from './use-story-adoption'

/** A version that its teller came to look at. Some pages know only which story it belongs to: then the newest one is meant. */
export type OfferedVersion = Pick<AdoptionTarget, 'assetId'> & Partial<AdoptionTarget>

/** The version, if it can still be adopted: it is the newest that the AI has written, and nobody has said yes yet. */
export async function findAdoptable({ assetId, ...named }: OfferedVersion): Promise<AdoptionTarget | undefined> {
  const [draft, confirmation] = await Promise.all([
    fetchNovelDraft(assetId),
    getStoryInboxStore().getConfirmation(assetId),
  ])
  if (!draft.ok || draft.data.sourceKind !== 'platform_ai') return undefined
  const { draftSequence, storyId } = { ...draft.data, ...named }
  const isOpen = confirmation.ok && confirmation.data.state === 'unconfirmed'
  return isOpen && storyId && draftSequence === draft.data.draftSequence
    ? { assetId, storyId, draftSequence }
    : undefined
}

export const adoptVersion = (assetId: string, expectedDraftSequence: number) =>
  getStoryInboxStore().confirm({ assetId, expectedDraftSequence })
