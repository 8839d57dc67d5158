import { firstOfEach } from '@/lib/first-of-each'
import { createListeners } from '@/lib/listeners'
import type { FeedItem } from '../content/feed-item'
import type { ProfileSearchItem } from '../content/profile-search'
import type { PublicContentCard } from '../content/public-content-card'

export const SEARCH_TABS = [
  { key: 'story', label: '全部' },
  { key: 'drama', label: '视频' },
  { key: 'novel', label: '故事' },
  { key: 'user', label: '用户' },
] as const

export type SearchTabKey = (typeof SEARCH_TABS)[number]['key']
export type SearchResultItem = PublicContentCard | ProfileSearchItem

export interface SearchTabState {
  readonly items: readonly SearchResultItem[]
  readonly nextCursor: string | null
  readonly phase: 'idle' | 'loading' | 'loading-more' | 'ready' | 'empty' | 'error'
  readonly error: string | null
  readonly requestGeneration: number
}

/** One of the two, or nothing. `typed` is what stands in the field. */
export interface SearchTerm {
  readonly query: string
  readonly tag: string | null
  readonly typed: string
}

export interface SearchSnapshot {
  readonly activeTab: SearchTabKey
  readonly term: SearchTerm
  readonly tabs: Readonly<Record<SearchTabKey, SearchTabState>>
}

export interface SearchRequest {
  query?: string
  tag?: string
  cursor?: string
  limit: number
  contentKind?: 'drama' | 'novel'
}

type SearchAnswer<Item> =
  | { ok: true; items: readonly Item[]; nextCursor: string | null }
  | { ok: false; message: string; status?: number | null }

export interface SearchFetchers {
  fetchContent: (request: SearchRequest) => Promise<SearchAnswer<FeedItem>>
  fetchProfiles: (request: SearchRequest) => Promise<SearchAnswer<ProfileSearchItem>>
}

const PAGE_SIZE = 20
/** What the server says to a place in the list that it doesn't know any more. */
const DEAD_CURSOR_STATUSES: readonly unknown[] = [400, 404, 409, 410, 422]
const CONTENT_KINDS: readonly string[] = ['drama', 'novel']

export const isProfile = (item: SearchResultItem): item is ProfileSearchItem => 'publicUserId' in item
export const isWork = (item: SearchResultItem): item is PublicContentCard => !isProfile(item)
export const keyOfResult = (item: SearchResultItem): string => (isProfile(item) ? item.userId : item.releaseId)

/** Four lists for one search. Each is asked for when somebody first looks at it. */
export function createSearchStore({ fetchContent, fetchProfiles }: SearchFetchers) {
  const listeners = createListeners()
  let termGeneration = 0
  let snapshot: SearchSnapshot = {
    activeTab: 'story',
    term: { query: '', tag: null, typed: '' },
    tabs: emptyTabs(0),
  }

  function change(changes: Partial<SearchSnapshot>): void {
    snapshot = { ...snapshot, ...changes }
    listeners.tell()
  }

  function changeTab(key: SearchTabKey, changes: Partial<SearchTabState>): void {
    change({ tabs: { ...snapshot.tabs, [key]: { ...snapshot.tabs[key], ...changes } } })
  }

  function setTerm(term: SearchTerm): void {
    termGeneration += 1
    change({ term, tabs: emptyTabs(termGeneration) })
  }

  const termOf = ({ query, tag }: SearchTerm): SearchRequest => ({ ...(tag ? { tag } : { query }), limit: PAGE_SIZE })

  async function load(key: SearchTabKey, isMore = false): Promise<void> {
    const { query, tag } = snapshot.term
    const { phase, nextCursor, requestGeneration } = snapshot.tabs[key]
    if ((!tag && !query) || (isMore && !nextCursor) || phase === 'loading' || phase === 'loading-more') return
    const own = { term: termGeneration, request: requestGeneration + 1 }
    changeTab(key, { phase: isMore ? 'loading-more' : 'loading', error: null, requestGeneration: own.request })
    const answer = await ask(key, { ...termOf(snapshot.term), ...(isMore && nextCursor && { cursor: nextCursor }) })
    if (own.term !== termGeneration || snapshot.tabs[key].requestGeneration !== own.request) return
    if (!answer.ok) {
      // Without the old place, the next try begins anew.
      const isDead = isMore && DEAD_CURSOR_STATUSES.includes(answer.status)
      return changeTab(key, { phase: 'error', error: answer.message, nextCursor: isDead ? null : nextCursor })
    }
    show(key, [...(isMore ? snapshot.tabs[key].items : []), ...answer.items], answer.nextCursor)
  }

  function show(key: SearchTabKey, found: readonly SearchResultItem[], nextCursor: string | null): void {
    const items = firstOfEach(found, keyOfResult)
    changeTab(key, { items, nextCursor, phase: items.length === 0 ? 'empty' : 'ready', error: null })
  }

  /** What was found stays until all of it has been found again: nobody loses their place. */
  async function loadAgain(): Promise<void> {
    const key = snapshot.activeTab
    const tab = snapshot.tabs[key]
    setTerm(snapshot.term)
    if (tab.phase === 'idle') return
    if (tab.items.length === 0) return load(key)
    const own = termGeneration
    changeTab(key, { ...tab, phase: 'loading', error: null })
    const request = termOf(snapshot.term)
    const found: SearchResultItem[] = []
    let cursor: string | null = null
    do {
      const answer = await ask(key, { ...request, ...(cursor && { cursor }) })
      if (own !== termGeneration) return
      if (!answer.ok) return changeTab(key, { phase: 'ready' })
      found.push(...answer.items)
      cursor = answer.nextCursor
    } while (cursor && found.length < tab.items.length)
    show(key, found, cursor)
  }

  async function ask(key: SearchTabKey, request: SearchRequest): Promise<SearchAnswer<SearchResultItem>> {
    if (key === 'user') return fetchProfiles(request)
    const answer = await fetchContent({ ...request, ...(key !== 'story' && { contentKind: key }) })
    return answer.ok ? { ...answer, items: answer.items.flatMap(worksOf) } : answer
  }

  const active = (): SearchTabState => snapshot.tabs[snapshot.activeTab]

  return {
    getSnapshot: () => snapshot,
    subscribe: (listener: (next: SearchSnapshot) => void) => listeners.add(() => listener(snapshot)),
    setQuery: (typed: string) => setTerm({ query: typed.trim(), tag: null, typed }),
    setTag: (text: string) => setTerm({ query: '', tag: text.trim() || null, typed: text.trim() }),
    /** Another viewer may find other things. */
    resetViewer: () => setTerm(snapshot.term),
    setActiveTab(key: SearchTabKey): void {
      if (!(key in snapshot.tabs)) return
      if (key !== snapshot.activeTab) change({ activeTab: key })
      if (active().phase === 'idle') void load(key)
    },
    /** For a guest who becomes known. */
    loadAgain,
    loadActive: () => load(snapshot.activeTab),
    loadMore: () => load(snapshot.activeTab, true),
    retry: () => load(snapshot.activeTab, active().items.length > 0 && active().nextCursor !== null),
    destinationFor(item: SearchResultItem): string {
      if (isProfile(item)) return `/pages/consume/user-profile?userId=${encodeURIComponent(item.userId)}`
      const page = item.contentKind === 'novel' ? 'novel-detail' : 'drama-detail'
      return `/pages/consume/${page}?releaseId=${encodeURIComponent(item.releaseId)}`
    },
  }
}

function emptyTabs(requestGeneration: number): SearchSnapshot['tabs'] {
  const fresh: SearchTabState = { items: [], nextCursor: null, phase: 'idle', error: null, requestGeneration }
  return { story: fresh, drama: fresh, novel: fresh, user: fresh }
}

/** Promo videos are part of the feed, but no answer to a search. */
function worksOf(item: FeedItem): PublicContentCard[] {
  if (item.itemType !== 'content' || !CONTENT_KINDS.includes(item.publicContentCard.contentKind)) return []
  return [item.publicContentCard]
}
