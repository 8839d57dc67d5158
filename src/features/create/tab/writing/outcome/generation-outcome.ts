/*
 * Derives one outcome from the chat's creation task or from the followed writing, and offers the
 * actions and texts that depend on it. The outcome feeds the manuscript search, and the story
 * found there feeds the opening, the metadata and the place in the chat. Opening takes the
 * cheapest way that is left: the story itself, then a known asset id, then a question to the task,
 * and openMyStories where none of these can lead anywhere.
 */
import { computed, shallowRef } from 'vue'
import { openPage } from '@/platform/page-host'
import { showToast } from '@/platform/messages'
import { createStoryInboxApi } from '../../../stories/inbox/story-inbox-api'
import { storyReaderRoute } from '../../../stories/inbox/story-reader-route'
import { testScenarioState } from '../../../test-scenarios/test-scenario-state'
import type { ConversationRoom } from '../../conversation/conversation-room'
import type { InboxView } from '../generation/inbox-view'
import type { StoryGeneration } from '../generation/story-generation'
import { openMyStories } from '../generation/written-stories'
import type { WritingScope } from '../writing-scope'
import { metadataOf, outcomeOfFollowed, outcomeOfTask, type GenerationOutcome } from './generation-notice'
import { createManuscriptSearch } from './manuscript-search'

/** Tells in the chat how the writing of a story has ended, and leads to the story. */
export function createGenerationOutcome(
  scope: WritingScope,
  { conversation }: ConversationRoom,
  { inbox, generation }: { inbox: InboxView; generation: StoryGeneration },
) {
  const isOpening = shallowRef(false)
  const outcome = computed<GenerationOutcome | null>(() => {
    const task = conversation.creationTask.value
    const now = generation.followed.value
    const own = now && scope.isInTalk(now.chatId) ? now : null
    if (!scope.chatId() || !scope.ownerId() || testScenarioState.active) return null
    // A followed writing of this talk without a creation task id goes before the chat's task; with
    // such an id, the task tells of it.
    if (task && (!own || own.creationTaskId)) return outcomeOfTask(task, inbox)
    return own && outcomeOfFollowed(own, generation, inbox)
  })
  const story = createManuscriptSearch(() => outcome.value, inbox)

  /** Asks the task for a story that the inbox doesn't list yet. */
  async function findAsset({ key, creationTaskId = '', storyId }: GenerationOutcome): Promise<string | null> {
    // Taken before the call: an answer that comes once the scope has moved on, or once the outcome
    // has another key, opens nothing and shows no message.
    const isCurrent = scope.capture()
    isOpening.value = true
    const read = await createStoryInboxApi()
      .readCreationTask(creationTaskId)
      .finally(() => (isOpening.value = false))
    if (!isCurrent() || outcome.value?.key !== key) return null
    const isThere = read.ok && read.data.storyId === storyId && read.data.status === 'completed' && read.data.canPreview
    if (isThere && read.data.assetId) return read.data.assetId
    showToast({ text: '暂时无法打开文稿，请稍后重试' })
    return null
  }

  async function open(): Promise<void> {
    const now = outcome.value
    // While findAsset is waiting for its answer, a second tap ends here instead of asking again.
    if (!now || isOpening.value) return
    if (now.state !== 'done') return openMyStories()
    if (story.value) return void openPage(storyReaderRoute(story.value))
    // With neither id there is nothing to ask for, so findAsset is never called without a task id.
    if (!now.assetId && !now.creationTaskId) return openMyStories()
    const assetId = now.assetId ?? (await findAsset(now))
    if (assetId) void openPage(storyReaderRoute({ assetId }))
  }

  return {
    outcome,
    story,
    isOpening,
    open,
    openOutline(): void {
      const { storyId } = outcome.value ?? {}
      if (storyId) void openPage('/pages/create/outline', { storyId })
    },
    /** Where the finished story stands among the words of the chat. Until somebody has gone on talking, that is their end. */
    manuscript: computed(() => {
      const timestamp = Date.parse(story.value?.createdAt ?? '')
      const isThere = outcome.value?.state === 'done' && Number.isFinite(timestamp)
      // A message at 2000 after a story of 1000 gives the manuscript its own place; a last message
      // at 1000 or earlier, or no message, gives null.
      const isPassed = (conversation.messages.value.at(-1)?.timestamp ?? 0) > timestamp
      return isThere && isPassed ? { key: outcome.value.key, timestamp } : null
    }),
    metadata: computed(() => (story.value ? metadataOf(story.value) : '')),
  }
}
