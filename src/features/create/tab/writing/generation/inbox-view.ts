import { computed, onScopeDispose, shallowRef } from 'vue'
import { isGeneration, isStory } from '../../../stories/inbox/inbox-items'
import type { InboxGeneration, InboxStory, StoryInboxSnapshot } from '../../../stories/inbox/story-inbox-records'
import { getStoryInboxStore } from '../../../stories/inbox/story-inbox-store'
import type { WritingScope } from '../writing-scope'

export type InboxView = ReturnType<typeof createInboxView>

/** What the inbox tells of this person's stories. It is kept fresh while the page is in front. */
export function createInboxView(scope: WritingScope, finishedNovelId?: (storyId: string) => string | undefined) {
  const store = getStoryInboxStore()
  const state = shallowRef(store.getState())
  const stopListening = store.subscribe((next) => void (state.value = next))
  let isObserving = false

  function rest(): void {
    if (isObserving) store.stopObserving()
    isObserving = false
  }
  onScopeDispose(() => {
    stopListening()
    rest()
  })

  const snapshot = computed<StoryInboxSnapshot | null>(() =>
    state.value.accountId === scope.ownerId() ? state.value.snapshot : null,
  )
  const tasks = computed<InboxGeneration[]>(() => {
    const { activeTasks = [], attentionTasks = [], items = [] } = snapshot.value ?? {}
    return [...activeTasks, ...attentionTasks, ...items.filter(isGeneration)]
  })
  const stories = computed<InboxStory[]>(() => snapshot.value?.items.filter(isStory) ?? [])

  return {
    store,
    snapshot,
    tasks,
    stories,
    /** The novel that a story has become, also when it stands further down than the inbox was read. An earlier try may have failed. */
    novelIdOf(storyId: string): string | undefined {
      const isOfStory = (one: { storyId?: string | null }): boolean => one.storyId === storyId
      const isBeingWritten = snapshot.value?.activeTasks.some(isOfStory)
      return stories.value.find(isOfStory)?.assetId ?? ((!isBeingWritten && finishedNovelId?.(storyId)) || undefined)
    },
    accountId: computed(() => state.value.accountId),
    isUnread: computed(() => state.value.unread),
    begin(): void {
      store.syncSession()
      if (!isObserving) store.startObserving()
      isObserving = true
    },
    rest,
  }
}
