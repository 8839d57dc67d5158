import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { productionOrderUrl } from '@/features/wallet/production/story-production'
import type { FilmOf } from '@/features/wallet/production/use-story-films'
import { withQuery } from '@/lib/query'
import { CREATE_TAB } from '@/lib/routes/root-tabs'
import { openPage, switchTab } from '@/platform/page-host'
import { saveScenarioSelection } from '../../test-scenarios/scenario-selection'
import { productionPurchaseUrl, productionSourceVersionIdOf } from '../../works/production-source'
import type { InboxGeneration, InboxStory } from '../inbox/story-inbox-records'
import { saveStoryInboxConversation } from '../inbox/story-inbox-pointer'
import { storyReaderRoute } from '../inbox/story-reader-route'

/** Work on a batch that testers have ordered. */
const TEST_BATCH = 'scenario-'

export const readStory = (story: InboxStory): void => void openPage(storyReaderRoute(story))

/** A published story has a page of its own; any other has only what its teller says of it. */
export function openStoryInfo({ reviewState, releaseId, assetId, storyId }: InboxStory): void {
  const isPublished = reviewState === 'published' && releaseId !== null
  const route = isPublished
    ? withQuery('/pages/consume/novel-detail', { releaseId, fromStoryInbox: 1 })
    : withQuery('/pages/create/story-info-editor', { assetId, storyId })
  void openPage(route)
}

/** A story that is being filmed leads to its order. */
export function orderDrama(story: InboxStory, filmOf: FilmOf): void {
  const versionId = productionSourceVersionIdOf(story)
  const film = filmOf(story.assetId, versionId)
  const url = film ? productionOrderUrl(film.orderId) : productionPurchaseUrl(versionId)
  if (url) void openPage(url)
}

/** The create tab says why the work has stopped, and what can be done. */
export function goOnInChat({ storyId, creationTaskId, taskId }: InboxGeneration): void {
  if (!creationTaskId && taskId?.startsWith(TEST_BATCH)) {
    saveScenarioSelection({ ownerId: getConsumerLoginIdentity()?.userId ?? '', batchId: taskId })
  } else {
    const reason = creationTaskId ? 'generation-progress' : 'generation-failed'
    saveStoryInboxConversation({ reason, storyId, creationTaskId, taskId: taskId ?? undefined })
  }
  void switchTab(CREATE_TAB)
}
