import { withQuery } from '@/lib/query'
import { createStoryInboxApi } from '../../stories/inbox/story-inbox-api'
import { fetchNovelDraft } from '../../stories/novel/novel-client'

/**
 * Where a story is edited: an adopted one in the editor of its details, a first version where it is adopted, and one from
 * before there were first versions in the editor for those. Null when the server doesn't tell, or nobody waits any more.
 */
export async function findNovelEditor(assetId: string, isCurrent: () => boolean): Promise<string | null> {
  const confirmation = await createStoryInboxApi().getConfirmation(assetId)
  if (!isCurrent()) return null
  if (confirmation.ok && confirmation.data.state === 'confirmed') {
    return withQuery('/pages/create/story-info-editor', { assetId })
  }
  const draft = await fetchNovelDraft(assetId)
  const sourceKind = draft.ok ? draft.data.sourceKind : null
  if (!isCurrent() || !sourceKind) return null
  const isTold = sourceKind === 'dsh' || sourceKind === 'platform_ai'
  return isTold
    ? withQuery('/pages/create/my-stories', { assetId })
    : withQuery('/pages/create/novel-editor', { novelId: assetId })
}
