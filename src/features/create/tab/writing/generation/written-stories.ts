import { novelReadRoute } from '@/features/consume/detail/work-routes'
import { navigateRequiringSession } from '@/features/account/session-guard'
import { openPage } from '@/platform/page-host'
import type { InboxView } from './inbox-view'
import type { StoryGeneration } from './story-generation'

interface WrittenStory {
  storyId: string
  assetId: string
  releaseId?: string | null
}

export type WrittenStories = ReturnType<typeof createWrittenStories>

export const openMyStories = (): void => void navigateRequiringSession('/pages/create/my-stories')

/** Which stories are there to be read, and which are on their way. */
export function createWrittenStories(
  inbox: InboxView,
  { followed, state }: Pick<StoryGeneration, 'followed' | 'state'>,
  shownStory: () => WrittenStory | null,
) {
  function find(storyId: string): WrittenStory | undefined {
    const listed = [shownStory(), ...inbox.stories.value].find((story) => story?.storyId === storyId)
    const assetId = inbox.novelIdOf(storyId)
    return listed ?? (assetId ? { storyId, assetId } : undefined)
  }
  /** The inbox lists a story a moment after it was begun. Nobody may begin it twice meanwhile. */
  const isJustBegun = (storyId: string): boolean =>
    followed.value?.storyId === storyId && Boolean(followed.value.taskId) && state.value === 'running'

  return {
    /** False while they can't be read. */
    isKnown: (): boolean => inbox.store.getState().status === 'ready',
    isGenerated: (storyId: string): boolean => find(storyId) !== undefined,
    isBeingWritten: (storyId: string): boolean =>
      isJustBegun(storyId) || (inbox.snapshot.value?.activeTasks.some((task) => task.storyId === storyId) ?? false),
    openGenerated(storyId: string): void {
      const story = find(storyId)
      const route =
        story && novelReadRoute({ kind: 'novel', assetId: story.assetId, publishedReleaseId: story.releaseId })
      if (route) void openPage(route)
      else openMyStories()
    },
  }
}
