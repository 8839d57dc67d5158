import { ref } from 'vue'
import { createFriendList, type FriendOperations } from './friend-list'
import { createOwnIdentity, type IdentityOperations } from './own-identity'
import { createPeopleSearch, type SearchOperations } from './people-search'

export type AddFriendMode = 'add' | 'friends'

export interface AddFriendOperations extends IdentityOperations, SearchOperations, FriendOperations {
  /** Who is signed in; empty when nobody is. */
  actorId(): string
}

/** Finds people, asks them, and shows the friends that one has. All of it belongs to the person who has opened the page. */
export function createAddFriendController(operations: AddFriendOperations) {
  const actor = ref('')
  const mode = ref<AddFriendMode>('add')
  const statusMessage = ref('')
  /** What the message tells has worked. */
  const isWell = ref(false)
  let isAlive = true
  let epoch = 0

  const context = {
    actor,
    /** Empty as soon as somebody else is signed in. What began under another one counts no more. */
    owner: (): string =>
      isAlive && actor.value && operations.actorId() === actor.value ? `${actor.value} ${epoch}` : '',
    say(message: string, hasWorked = false): void {
      statusMessage.value = message
      isWell.value = hasWorked
    },
  }
  const identity = createOwnIdentity(context, operations)
  const people = createPeopleSearch(context, operations)
  const friends = createFriendList(context, operations)

  function forget(): void {
    epoch += 1
    actor.value = ''
    statusMessage.value = ''
    identity.reset()
    people.reset()
    friends.reset()
  }

  async function initialize(wanted: AddFriendMode = mode.value): Promise<void> {
    if (!isAlive) return
    const id = operations.actorId()
    if (id !== actor.value) forget()
    actor.value = id
    selectMode(wanted)
    await identity.load()
  }

  function selectMode(wanted: AddFriendMode): void {
    mode.value = wanted
    statusMessage.value = ''
    if (wanted === 'friends' && friends.friendsState.value === 'idle') void friends.loadFriends()
  }

  return {
    actor,
    mode,
    statusMessage,
    isWell,
    say: context.say,
    initialize,
    selectMode,
    forget,
    isCurrent: () => context.owner() !== '',
    owner: identity.card,
    ownerState: identity.ownerState,
    refreshQr: identity.refreshQr,
    qrImageSrc: identity.qrImageSrc,
    qrState: identity.qrState,
    query: people.query,
    searchState: people.searchState,
    searchItems: people.searchItems,
    nextCursor: people.nextCursor,
    search: people.search,
    add: people.add,
    friendsQuery: friends.friendsQuery,
    friends: friends.friends,
    friendsState: friends.friendsState,
    friendsTotal: friends.friendsTotal,
    friendsHasMore: friends.friendsHasMore,
    loadFriends: friends.loadFriends,
    dispose(): void {
      forget()
      isAlive = false
    },
  }
}

export type AddFriendController = ReturnType<typeof createAddFriendController>
