import { shallowRef, watch } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { pageChatApi } from '../../test-scenarios/test-scenario-state'
import type { InboxStory } from '../inbox/story-inbox-records'

/**
 * Finds the stories that are a new version of another one, by their ids. The list doesn't tell, so the server is asked: only about
 * those that have their title in common, which somebody would take for one another.
 */
export function useNewVersions(stories: () => readonly InboxStory[]) {
  const newVersions = shallowRef<ReadonlySet<string>>(new Set())
  const known = new Set<string>()

  async function ask(storyId: string): Promise<void> {
    known.add(storyId)
    const isCurrent = captureSessionCurrency()
    try {
      const project = await pageChatApi.fetchCreationProject(storyId)
      if (project?.rewriteOf && isCurrent()) newVersions.value = new Set([...newVersions.value, storyId])
    } catch {
      // It is asked about again with the next news of the list.
      known.delete(storyId)
    }
  }

  watch(
    stories,
    (listed) => {
      const titles = listed.map(({ title }) => title)
      const hasTwin = ({ title }: InboxStory): boolean => titles.indexOf(title) !== titles.lastIndexOf(title)
      for (const story of listed) if (hasTwin(story) && !known.has(story.storyId)) void ask(story.storyId)
    },
    { immediate: true },
  )
  return newVersions
}
