/*
 * Searches people page by page and sends friend requests to those found. Each row's label is
 * computed from three sources: the actor, the set of friend ids and the actions taken so far.
 * search() fills the list and, with its first page, renews the friend ids; add() moves one
 * person's action through its phases, and the label follows. reset() empties all of it for the
 * next user.
 */
import { computed, ref, shallowRef } from 'vue'
import { createPagedList } from '@/components/list/paged-list'
import type { searchProfiles } from '@/features/consume/content/profile-search'
import { whileSame } from '@/lib/while-same'
import { askToBeFriends, type AskingOperations } from '../relations/friend-asking'
import { leaveOutBlocked } from '../relations/people-page'
import {
  beginRelationAction,
  describeRelationFailure,
  initialRelationAction,
  type RelationAction,
  type RelationPhase,
} from '../relations/relation-action'
import { loadStateOf, type AddFriendContext } from './add-friend-context'

export interface SearchOperations extends AskingOperations {
  search(text: string, cursor: string | null): ReturnType<typeof searchProfiles>
  /** Throws when they can't be read. */
  friendIds(): Promise<ReadonlySet<string>>
}

/** Somebody who was found, and whether they can be asked. */
export interface PersonFound {
  userId: string
  publicUserId: string
  name: string
  description: string
  avatarUrl: string | null
  action: 'add-friend'
  requestLabel: string
  requestDisabled: boolean
}

const MAX_LENGTH = 100
const SENT = '好友申请已发送，等待对方确认'

/**
 * A phase that is missing here, such as idle, gives no label, and the row then offers 加朋友 and can
 * be tapped.
 */
const LABELS: Partial<Record<RelationPhase, string>> = {
  submitting: '发送中',
  pending: '已申请',
  accepted: '已申请',
  unknown: '待确认',
  blocked: '已处理',
}

/** Finds people by name or number, and asks them to be friends. */
export function createPeopleSearch({ actor, owner, say }: AddFriendContext, operations: SearchOperations) {
  const query = ref('')
  /** By user. They outlive a search: who is found again keeps the label. */
  const actions = shallowRef<ReadonlyMap<string, RelationAction>>(new Map())
  const friendIds = shallowRef<ReadonlySet<string>>(new Set())
  const list = createPagedList({
    read({ cursor, query: text }: { cursor: string | null; query: string }) {
      // Once per search, with the first page. It isn't awaited, so the rows may appear before the
      // friend labels do.
      if (cursor === null) void findFriends()
      return operations.search(text, cursor)
    },
    keyOf: ({ userId }) => userId,
    owner,
    query: () => query.value.trim(),
  })
  leaveOutBlocked(list)

  /** The search itself doesn't say who is a friend already. */
  async function findFriends(): Promise<void> {
    const isSameUser = whileSame(owner)
    // A failed read keeps the earlier set instead of emptying it, and the search itself goes on.
    const found = await operations.friendIds().catch(() => null)
    if (found && isSameUser()) friendIds.value = found
  }

  const searchItems = computed(() =>
    list.state.value.items.map((person): PersonFound => {
      const { userId, publicUserId, displayName: name, bio, avatarUrl } = person
      // One value decides both label and button: whoever has a label can't be asked.
      const known = labelOf(userId)
      return {
        userId,
        publicUserId,
        name,
        avatarUrl,
        action: 'add-friend',
        description: bio || `Tavlo号：${publicUserId}`,
        requestLabel: known ?? '加朋友',
        requestDisabled: known !== undefined,
      }
    }),
  )

  function labelOf(userId: string): string | undefined {
    if (userId === actor.value) return '本人'
    // Friendship comes before the action: somebody with a pending request who is now in the set
    // shows 已成好友, not 已申请.
    return friendIds.value.has(userId) ? '已成好友' : LABELS[actions.value.get(userId)?.phase ?? 'idle']
  }

  function reset(): void {
    query.value = ''
    friendIds.value = new Set()
    actions.value = new Map()
    list.clear()
  }

  async function search(more = false): Promise<void> {
    const text = query.value.trim()
    if (!owner()) return
    if (!text) return say('请输入用户名或Tavlo号')
    // Counts UTF-16 units after trimming: 100 pass and 101 don't, and an emoji takes at least two
    // in most cases.
    if (text.length > MAX_LENGTH) return say('搜索内容过长')
    const { running, nextCursor, failed } = list.state.value
    if (more && (running || nextCursor === null)) return
    say('')
    // A further page that failed is read again below the rows that are there.
    const isAgain = failed?.load === 'more'
    // Takes the old rows away before the first page of a new search is read. Rows stay when a
    // further page is added or repeated.
    if (!more && !isAgain) list.clear()
    await (isAgain ? list.retry() : more ? list.loadMore() : list.refresh())
  }

  // Copies the map, because the shallowRef only notices a new one.
  const put = (action: RelationAction): void =>
    void (actions.value = new Map(actions.value).set(action.subjectId, action))

  async function add({ userId }: { userId: string }): Promise<void> {
    // Only somebody in the present rows can be asked, since the name for the request is taken from
    // the row.
    const found = list.state.value.items.find((person) => person.userId === userId)
    if (!owner() || userId === actor.value || friendIds.value.has(userId) || !found) return
    const known = actions.value.get(userId) ?? initialRelationAction({ kind: 'friend-request', subjectId: userId })
    if (known.phase === 'blocked') return
    // The first request may have arrived, so no second one is sent and the message is repeated.
    if (known.phase === 'unknown') return say(describeRelationFailure(known))
    // The second of two quick taps is turned away here: put() below stores the begun phase before
    // the first await.
    const begun = beginRelationAction(known)
    if (!begun.ok) return
    const isSameUser = whileSame(owner)
    put(begun.state)
    const settled = await askToBeFriends(begun.state, found.displayName, operations)
    // The actions may belong to another user by now, and this result must not give them a label.
    if (!isSameUser()) return
    put(settled)
    const isSent = settled.phase === 'pending'
    // Only 'pending' is told as a success; any other outcome gets its description.
    say(isSent ? SENT : describeRelationFailure(settled), isSent)
  }

  return {
    query,
    searchItems,
    reset,
    search,
    add,
    searchState: computed(() => loadStateOf(list.state.value)),
    nextCursor: computed(() => list.state.value.nextCursor),
  }
}
