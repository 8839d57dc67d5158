import { ref, shallowRef, type Ref } from 'vue'
import { createStoryInboxApi } from '@/features/create/stories/inbox/story-inbox-api'
import type { StoryInboxItem } from '@/features/create/stories/inbox/inbox-records'
import { listRelationships } from '@/features/social/relations/relationship-page'
import type { CastSession } from '../cast-session'
import {
  listInvitablePromoVideos,
  mergeOptions,
  type InviteFriendOption,
  type InvitePhase,
  type InvitePromoOption,
  type InviteStoryOption,
} from './invite-options'

/** Asks for a list once at a time. What was there stays when it can't be read. */
export async function loadList<Answer>(
  session: CastSession,
  phase: Ref<InvitePhase>,
  fetch: () => Promise<Answer>,
  apply: (answer: Answer) => void,
): Promise<boolean> {
  if (phase.value === 'loading' || !session.isOpen()) return false
  const isCurrent = session.capture()
  phase.value = 'loading'
  try {
    const answer = await fetch()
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
  const promos = shallowRef<InvitePromoOption[]>([])
  const promoPhase = ref<InvitePhase>('idle')
  return {
    promos,
    promoPhase,
    load: () =>
      loadList(
        ...([session, promoPhase] as const),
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
  if (item.kind !== 'story') return []
  const { assetId, versionId, title, coverUrl, coverMediaId, chapterCount, reviewState, releaseId } = item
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

export function useStoryOptions(session: CastSession) {
  const stories = shallowRef<InviteStoryOption[]>([])
  const storyPhase = ref<InvitePhase>('idle')
  const storyCursor = ref<string | null>(null)

  async function load(more = false): Promise<void> {
    if (more && !storyCursor.value) return
    const fetch = async () => {
      const result = await createStoryInboxApi().getInbox({ limit: 20, cursor: more ? storyCursor.value : null })
      if (!result.ok) throw new Error(result.message)
      return result.data
    }
    await loadList(session, storyPhase, fetch, ({ items, nextCursor }) => {
      stories.value = mergeOptions(more ? stories.value : [], items.flatMap(storyOptionsOf), ({ assetId }) => assetId)
      storyCursor.value = nextCursor
    })
  }

  function reset(): void {
    stories.value = []
    storyPhase.value = 'idle'
    storyCursor.value = null
  }
  return { stories, storyPhase, storyCursor, load, reset }
}

export function useFriendOptions(session: CastSession) {
  const friends = shallowRef<InviteFriendOption[]>([])
  const friendPhase = ref<InvitePhase>('idle')
  const hasMoreFriends = ref(false)
  let lastPage = 0

  async function load(more = false): Promise<void> {
    if (more && !hasMoreFriends.value) return
    const page = more ? lastPage + 1 : 1
    const fetch = () => listRelationships({ tab: 'friends', page, pageSize: 20 })
    await loadList(session, friendPhase, fetch, ({ items, hasMore }) => {
      const options = items.map(({ userId: friendId, name, description, avatarUrl }) => ({
        friendId,
        name,
        description,
        avatarUrl,
      }))
      friends.value = mergeOptions(more ? friends.value : [], options, ({ friendId }) => friendId)
      hasMoreFriends.value = hasMore
      lastPage = page
    })
  }

  function reset(): void {
    friends.value = []
    friendPhase.value = 'idle'
    hasMoreFriends.value = false
    lastPage = 0
  }
  return { friends, friendPhase, hasMoreFriends, load, reset }
}
