import { novelReadRoute } from '@/features/consume/detail/work-routes'
import { navigateRequiringSession } from '@/features/account/session-guard'
import { openPage } from '@/platform/page-host'
import type { InboxView } from './inbox-view'

interface WrittenStory {
  storyId: string
  assetId: string
  releaseId: string | null
}

export type WrittenStories = ReturnType<typeof createWrittenStories>

export const openMyStories = (): void => void navigateRequiringSession('/pages/create/my-stories')

/** Which stories are there to be read, and which are on their way. */
export function createWrittenStories(inbox: InboxView, shownStory: () => WrittenStory | null) {
  const find = (storyId: string): WrittenStory | undefined =>
    [shownStory(), ...inbox.stories.value].find((story) => story?.storyId === storyId) ?? undefined

  return {
    isGenerated: (storyId: string): boolean => find(storyId) !== undefined,
    isBeingWritten: (storyId: string): boolean =>
      inbox.snapshot.value?.activeTasks.some((task) => task.storyId === storyId) ?? false,
    openGenerated(storyId: string): void {
      const story = find(storyId)
      const route =
        story && novelReadRoute({ kind: 'novel', assetId: story.assetId, publishedReleaseId: story.releaseId })
      if (route) void openPage(route)
      else openMyStories()
    },
  }
}
