/*
 * Keeps pages of friends by search text and page number for one scope at a time, and lets equal
 * requests share one fetch. find gives a page until it is five minutes old and says whether it is
 * still fresh; load fetches anew unless it is. A new scope and invalidate both empty the maps and
 * raise the generation, which makes answers still under way reject instead of being stored.
 */
import { ageMs } from '@/platform/clock'
import { friendListChanges } from './friend-list-changes'

export interface ShareFriend {
  userId: string
  name: string
  avatarUrl?: string | null
}

export interface FriendPage {
  items: readonly ShareFriend[]
  page: number
  hasMore: boolean
}

export interface FriendPageRequest {
  query: string
  page: number
}

export type FetchFriends = (request: FriendPageRequest) => Promise<FriendPage>

const FRESH_MS = 60_000
const LIFE_MS = 300_000
const MAX_PAGES = 30

/** The viewer's friends, as pages that all share panels have in common. They belong to one account and session. */
export function createFriendPages() {
  const pages = new Map<string, { page: FriendPage; storedAt: number }>()
  const requests = new Map<string, Promise<FriendPage>>()
  let scope = ''
  let generation = 0

  function invalidate(): void {
    pages.clear()
    requests.clear()
    generation += 1
  }

  function enter(nextScope: string): void {
    if (nextScope === scope) return
    invalidate()
    scope = nextScope
  }

  // Trimmed, so " 林 " and "林" on page 1 share the key ["林",1].
  const keyOf = ({ query, page }: FriendPageRequest): string => JSON.stringify([query.trim(), page])

  function find(friendScope: string, request: FriendPageRequest): { page: FriendPage; isFresh: boolean } | undefined {
    enter(friendScope)
    const key = keyOf(request)
    const kept = pages.get(key)
    const age = kept ? ageMs(kept.storedAt) : 0
    if (age >= LIFE_MS) pages.delete(key)
    return kept && age < LIFE_MS ? { page: kept.page, isFresh: age < FRESH_MS } : undefined
  }

  function store(key: string, page: FriendPage): void {
    // Setting a known key would leave it in its old place. Deleting it first moves it to the end,
    // so the first key is the page stored longest ago, which goes when a 31st comes.
    pages.delete(key)
    pages.set(key, { page, storedAt: Date.now() })
    const [oldest] = pages.keys()
    if (pages.size > MAX_PAGES && oldest !== undefined) pages.delete(oldest)
  }

  async function load(friendScope: string, request: FriendPageRequest, fetch: FetchFriends): Promise<FriendPage> {
    if (!friendScope) throw new Error('share_login_required')
    const kept = find(friendScope, request)
    if (kept?.isFresh) return kept.page
    const key = keyOf(request)
    const running = requests.get(key)
    if (running) return running
    const started = generation
    const loading = fetch({ query: request.query.trim(), page: request.page }).then((page) => {
      if (started !== generation) throw new Error('share_context_changed')
      store(key, page)
      return page
    })
    requests.set(key, loading)
    // After invalidate a newer request may stand under the same key, and the end of the older one
    // must not remove it.
    const forget = (): void => void (requests.get(key) === loading && requests.delete(key))
    // Handling both outcomes keeps this side branch from becoming an unhandled rejection; callers
    // still get the failure from the promise returned below.
    loading.then(forget, forget)
    return loading
  }

  return { find, load, invalidate }
}

export const friendPages = createFriendPages()

/** New friends and blocked people must show at once. */
export const invalidateFriendListCache = friendPages.invalidate
friendListChanges.add(invalidateFriendListCache)
