/*
 * Keeps the lists that an invitation is picked from: promo videos, the user's stories and friends.
 * Videos are read in one go through loadList, which ties the answer to the cast session and
 * records progress in a phase ref. Stories and friends are read page by page from a paged list,
 * whose state pagedOptions translates into the same phases. A screen can therefore treat all three
 * alike: items, a phase, a load and a reset.
 */
import { computed, ref, shallowRef, type Ref } from 'vue'
import { createPagedList, type PagedList } from '@/components/list/paged-list'
import { readSessionOwner } from '@/features/account/session-currency'
import { createStoryInboxApi } from '@/features/create/stories/inbox/story-inbox-api'
import type { StoryInboxItem } from '@/features/create/stories/inbox/story-inbox-records'
import { hasMoved, readPeople } from '@/features/social/relations/people-page'
import { listRelationships } from '@/features/social/relations/relationship-page'
import type { CastSession } from '../cast-session'
import {
  friendOptionOf,
  listInvitablePromoVideos,
  type InvitePhase,
  type InvitePromoOption,
  type InviteStoryOption,
} from './invite-options'

/** Asks for a list once at a time. What was there stays when it can't be read. */
async function loadList<Answer>(
  session: CastSession,
  phase: Ref<InvitePhase>,
  fetch: () => Promise<Answer>,
  apply: (answer: Answer) => void,
): Promise<boolean> {
  // The phase doubles as the lock: a call made while another is loading returns false without
  // fetching. False thus means that this call didn't fill the list, not necessarily that the read
  // failed.
  if (phase.value === 'loading' || !session.isOpen()) return false
  const isCurrent = session.capture()
  phase.value = 'loading'
  try {
    const answer = await fetch()
    // A late answer is dropped without touching the phase, so it can't overwrite what a reset has
    // set since.
    if (!isCurrent()) return false
    apply(answer)
    phase.value = 'ready'
    return true
  } catch {
    if (isCurrent()) phase.value = 'error'
    return false
  }
}

export function usePromoOptions(session: CastSession) {
  // A shallowRef is enough because the array is always replaced as a whole, never changed in
  // place.
  const promos = shallowRef<InvitePromoOption[]>([])
  const promoPhase = ref<InvitePhase>('idle')
  return {
    promos,
    promoPhase,
    load: () =>
      loadList(
        session,
        promoPhase,
        () => listInvitablePromoVideos(session.userId()),
        (videos) => void (promos.value = videos),
      ),
    reset(): void {
      promos.value = []
      promoPhase.value = 'idle'
    },
  }
}

/** Only a story that can be read can have a video. */
function storyOptionsOf(item: StoryInboxItem): InviteStoryOption[] {
  // The empty array makes flatMap drop the item, so a page of 20 inbox items may give fewer than
  // 20 options.
  if (item.kind !== 'story') return []
  const { assetId, versionId, title, coverUrl, coverMediaId, chapterCount, reviewState, releaseId } = item
  // All three must hold for a story to be left out. With chapterCount 0 and reviewState
  // 'published' it is still offered, and so is one that has a releaseId.
  if (chapterCount === 0 && reviewState !== 'published' && !releaseId) return []
  return [
    {
      assetId,
      title: title || '我的故事',
      coverUrl: coverUrl || null,
      ...(versionId && { versionId }),
      ...(coverMediaId && { coverMediaId }),
    },
  ]
}

/** How a list stands, and the one call that its screen makes: for the first page, for more, or again after a failure. */
function pagedOptions<Page extends { items: readonly unknown[]; nextCursor: unknown }>(list: PagedList<Page>) {
  const phase = computed((): InvitePhase => {
    // Running is tested first, so a retry shows as loading even if the earlier failure is still
    // recorded.
    const { running, failed, page } = list.state.value
    if (running) return 'loading'
    if (failed) return 'error'
    return page ? 'ready' : 'idle'
  })
  const load = async (more = false): Promise<void> => {
    // After a failure `more` is ignored: the failed read is retried, whichever kind of load the
    // screen asked for.
    if (phase.value === 'error') await list.retry()
    else if (more) await list.loadMore()
    else await list.ensure()
  }
  return { phase, load }
}

export function useStoryOptions() {
  const list = createPagedList({
    async read({ cursor }: { cursor: string | null }) {
      const result = await createStoryInboxApi().getInbox({ limit: 20, cursor })
      return result.ok
        ? { ...result, data: { ...result.data, items: result.data.items.flatMap(storyOptionsOf) } }
        : result
    },
    keyOf: ({ assetId }) => assetId,
    owner: readSessionOwner,
  })
  const { phase: storyPhase, load } = pagedOptions(list)
  const stories = computed(() => list.state.value.items)
  const storyCursor = computed(() => list.state.value.nextCursor)
  return { stories, storyPhase, storyCursor, load, reset: list.clear }
}

export function useFriendOptions() {
  const list = createPagedList({
    // Friends are paged by number. There is no cursor for the first read, and null then stands for
    // page 1.
    read: ({ cursor }: { cursor: number | null }) =>
      readPeople(listRelationships({ tab: 'friends', page: cursor ?? 1, pageSize: 20 })),
    keyOf: ({ userId }) => userId,
    owner: readSessionOwner,
    hasMoved,
  })
  const { phase: friendPhase, load } = pagedOptions(list)
  const friends = computed(() => list.state.value.items.map(friendOptionOf))
  const hasMoreFriends = computed(() => list.state.value.nextCursor !== null)
  return { friends, friendPhase, hasMoreFriends, load, reset: list.clear }
}
