/*
 * Reads on through the inbox, from the cursor where its snapshot ends, until it meets the story of
 * a finished outcome that has none yet. A watcher starts this as soon as such an outcome and a
 * cursor are there. The hit is kept together with the outcome's key, so the returned computed can
 * put the outcome's own story first and ignore a hit that belongs to another key.
 */
import { computed, shallowRef, watch } from 'vue'
import { isStory } from '../../../stories/inbox/inbox-items'
import type { InboxStory } from '../../../stories/inbox/story-inbox-records'
import { createStoryInboxApi } from '../../../stories/inbox/story-inbox-api'
import type { InboxView } from '../generation/inbox-view'
import type { GenerationOutcome } from './generation-notice'

const isOf = (outcome: GenerationOutcome, story: InboxStory): boolean =>
  story.storyId === outcome.storyId &&
  (outcome.creationTaskId ? story.creationTaskId === outcome.creationTaskId : story.assetId === outcome.assetId)

/** Finds a finished story that isn't on the first page of the inbox. */
export function createManuscriptSearch(outcome: () => GenerationOutcome | null, inbox: InboxView) {
  const found = shallowRef<{ key: string; story: InboxStory } | null>(null)

  async function search(wanted: GenerationOutcome, first: string): Promise<void> {
    const isWanted = (): boolean => outcome()?.key === wanted.key && !outcome()?.story
    // Ends the loop when a cursor comes back: after a, b, a the third page isn't asked for.
    const asked = new Set<string>()
    const api = createStoryInboxApi()
    for (let cursor: string | null = first; cursor && !asked.has(cursor);) {
      asked.add(cursor)
      const page = await api.getInbox({ cursor })
      if (!page.ok || !isWanted()) return
      const story = page.data.items.filter(isStory).find((one) => isOf(wanted, one))
      if (story) found.value = { key: wanted.key, story }
      cursor = story ? null : page.data.nextCursor
    }
  }

  const missingKey = (): string | null => {
    const now = outcome()
    return now?.state === 'done' && !now.story && inbox.snapshot.value?.nextCursor ? now.key : null
  }
  // Watches the key and not the outcome, which is a new object at each computation and would start
  // the same search again.
  watch(
    missingKey,
    () => {
      const [wanted, cursor] = [outcome(), inbox.snapshot.value?.nextCursor]
      if (missingKey() && wanted && cursor) void search(wanted, cursor)
    },
    { immediate: true },
  )

  return computed(() => {
    const now = outcome()
    return now?.story ?? (found.value && found.value.key === now?.key ? found.value.story : undefined)
  })
}
