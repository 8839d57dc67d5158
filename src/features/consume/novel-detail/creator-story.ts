/*
 * Searches the signed-in teller's story inbox for the shown release, and gives undefined to
 * everybody else. The watcher on `ownRelease` starts `find` at each new visit; the store's
 * subscription fills `inbox`, and `story` picks the matching item out of it. The store's module is
 * loaded only when such a search begins.
 */
import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { useVisitor } from '@/features/account/use-visitor'
import type { InboxStory, StoryInboxItem } from '@/features/create/stories/inbox/story-inbox-records'
import type { StoryInboxState, StoryInboxStore } from '@/features/create/stories/inbox/story-inbox-store'

interface ShownRelease {
  releaseId: string
  ownerUserId: string
}

/** Only a story's own teller has use for it. */
const loadInbox = async (): Promise<StoryInboxStore> =>
  (await import('@/features/create/stories/inbox/story-inbox-store')).getStoryInboxStore()

/** The shown story as its teller knows it; nothing for everybody else. */
export function useCreatorStory(shown: () => ShownRelease | null) {
  const inbox = shallowRef<StoryInboxState>()
  const session = shallowRef(readSession())
  const followSession = (): void => void (session.value = readSession())
  useVisitor({ read: followSession, forget: followSession })
  const removers: (() => void)[] = []
  onScopeDispose(() => removers.forEach((remove) => remove()))

  /** Names the teller's visit to the story; empty for everybody else. */
  const ownRelease = computed(() => {
    const { releaseId, ownerUserId } = shown() ?? {}
    const { accountId, generation } = session.value
    // The generation is in the key, so a new session of the same account also starts a new search.
    return releaseId && accountId && accountId === ownerUserId ? JSON.stringify([generation, accountId, releaseId]) : ''
  })
  const story = computed(() => {
    const { accountId, sessionGeneration, snapshot } = inbox.value ?? {}
    // An inbox read under another account or session must not count as this one's, even while its
    // state is still held here.
    const isOwn = accountId === session.value.accountId && sessionGeneration === session.value.generation
    const { releaseId = '' } = shown() ?? {}
    return ownRelease.value && isOwn ? snapshot?.items.find((item) => isPublishedAs(item, releaseId)) : undefined
  })

  /** Older stories stand on later pages of the list. */
  async function find(isWanted: () => boolean): Promise<void> {
    const store = await loadInbox()
    // The import may outlast the visit. Subscribing after the scope has ended would leave a
    // subscription that nothing removes.
    if (!isWanted()) return
    if (!inbox.value) removers.push(store.subscribe((state) => (inbox.value = state)))
    if (story.value) return
    const seen = new Set<string>()
    let read: { ok: boolean } = await store.refresh({ preserveHistory: true })
    while (read.ok && isWanted() && !story.value) {
      const cursor = store.getState().snapshot?.nextCursor
      // A repeated cursor ends the search: if page "2" names "2" as its next page again, the loop
      // stops rather than reading it forever.
      if (!cursor || seen.has(cursor)) return
      seen.add(cursor)
      read = await store.loadMore()
    }
  }
  watch(
    ownRelease,
    (wanted, _before, onCleanup) => {
      // Turns true when the key changes or the scope ends, so the paging loop asks for no further
      // page.
      let isOver = false
      onCleanup(() => (isOver = true))
      if (wanted) void find(() => !isOver).catch(() => undefined)
    },
    { immediate: true },
  )

  return story
}

function readSession() {
  const account = getAccountState()
  const accountId = account.getMode() === 'authenticated' ? account.getAccountId() : null
  return { accountId, generation: account.getSessionGeneration() }
}

const isPublishedAs = (item: StoryInboxItem, releaseId: string): item is InboxStory =>
  item.kind === 'story' &&
  item.releaseId === releaseId &&
  item.reviewState === 'published' &&
  item.confirmationState === 'confirmed'
