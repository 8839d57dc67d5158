/*
 * Keeps the state of a search with four result tabs outside the user interface, as one snapshot
 * that is replaced on a change and announced to listeners. Setting a term empties the tabs and
 * doesn't fetch; load, started by choosing an idle tab or by an explicit call, fills one tab
 * through the given fetchers. Answers arrive later than the state they were asked for, so load
 * compares generation numbers before it stores anything. Rows and cursor of a tab belong together:
 * the cursor continues exactly those rows.
 */
import { readRows } from '@/components/list/read-rows'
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
  /**
   * Null both before the first answer and after the last page; phase tells the two apart.
   */
  readonly nextCursor: string | null
  readonly phase: 'idle' | 'loading' | 'loading-more' | 'ready' | 'empty' | 'error'
  readonly error: string | null
  /**
   * Number of the request last begun for this tab. An answer that carries another number is
   * dropped.
   */
  readonly requestGeneration: number
}

/** One of the two, or nothing. `typed` is what stands in the field. */
export interface SearchTerm {
  /**
   * Trimmed, and empty when a tag is searched for. load does nothing when this is empty and tag is
   * null.
   */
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

interface SearchFailure {
  ok: false
  message: string
  status?: number | null
}
type SearchAnswer<Item> = { ok: true; items: readonly Item[]; nextCursor: string | null } | SearchFailure
type ResultPage = Pick<SearchTabState, 'items' | 'nextCursor'>

export interface SearchFetchers {
  fetchContent: (request: SearchRequest) => Promise<SearchAnswer<FeedItem>>
  fetchProfiles: (request: SearchRequest) => Promise<SearchAnswer<ProfileSearchItem>>
}

const PAGE_SIZE = 20
const CONTENT_KINDS: readonly string[] = ['drama', 'novel']

export const isProfile = (item: SearchResultItem): item is ProfileSearchItem => 'publicUserId' in item
export const isWork = (item: SearchResultItem): item is PublicContentCard => !isProfile(item)
/**
 * readRows gets this as its key for a row. People and works use different ids, which don't meet
 * because a tab of people holds no works.
 */
export const keyOfResult = (item: SearchResultItem): string => (isProfile(item) ? item.userId : item.releaseId)

/** A page without rows that names a next one isn't an empty list. */
const isEmpty = ({ items, nextCursor }: ResultPage): boolean => items.length === 0 && nextCursor === null

/** Four lists for one search. Each is asked for when somebody first looks at it. */
export function createSearchStore({ fetchContent, fetchProfiles }: SearchFetchers) {
  const listeners = createListeners()
  let termGeneration = 0
  let snapshot: SearchSnapshot = {
    activeTab: 'story',
    term: { query: '', tag: null, typed: '' },
    tabs: emptyTabs(0),
  }

  // The old snapshot object stays as it was, so a holder can compare by identity. Listeners are
  // told after the swap and so read the new state.
  function change(changes: Partial<SearchSnapshot>): void {
    snapshot = { ...snapshot, ...changes }
    listeners.tell()
  }

  function changeTab(key: SearchTabKey, changes: Partial<SearchTabState>): void {
    change({ tabs: { ...snapshot.tabs, [key]: { ...snapshot.tabs[key], ...changes } } })
  }

  // Raising the generation also disowns requests still under way, even when the term is the same
  // one again. resetViewer and loadAgain rely on that. The active tab stays chosen.
  function setTerm(term: SearchTerm): void {
    termGeneration += 1
    change({ term, tabs: emptyTabs(termGeneration) })
  }

  // Loads the first rows of a tab, or with isMore the next ones. With isQuiet a failure leaves the
  // tab ready with its old rows, and shows no error.
  async function load(key: SearchTabKey, { isMore = false, isQuiet = false } = {}): Promise<void> {
    const { query, tag } = snapshot.term
    const { items, phase, nextCursor, requestGeneration } = snapshot.tabs[key]
    if ((!tag && !query) || (isMore && !nextCursor) || phase === 'loading' || phase === 'loading-more') return
    const own = { term: termGeneration, request: requestGeneration + 1 }
    // The request number alone isn't enough. At term 5 a tab starts with request 5 and its load
    // takes 6; a new term then makes the term 6 and fills the tabs with 6 as well. The late answer
    // would match on 6, and only the term, 5 against 6, gives it away.
    const isCurrent = () => own.term === termGeneration && snapshot.tabs[key].requestGeneration === own.request
    // Set before anything is awaited, so a second call finds the tab busy and returns. The rows
    // stay visible meanwhile.
    changeTab(key, { phase: isMore ? 'loading-more' : 'loading', error: null, requestGeneration: own.request })
    const request = { ...(tag ? { tag } : { query }), limit: PAGE_SIZE }
    // rowCount passes on how many rows are listed already, and above the rows and cursor that a
    // further page continues. isWanted lets the reading be tied to the same check as the storing
    // below.
    const answer = await readRows<ResultPage, SearchFailure>(
      { keyOf: keyOfResult, read: ({ cursor }) => ask(key, { ...request, ...(cursor && { cursor }) }) },
      {
        rowCount: items.length,
        above: isMore ? { items, nextCursor } : undefined,
        isWanted: isCurrent,
      },
    )
    if (!isCurrent()) return
    if (answer.ok) changeTab(key, { ...answer.data, phase: isEmpty(answer.data) ? 'empty' : 'ready' })
    else changeTab(key, isQuiet ? { phase: 'ready' } : { phase: 'error', error: answer.message })
  }

  /** What was found stays until all of it has been found again: nobody loses their place. */
  async function loadAgain(): Promise<void> {
    const key = snapshot.activeTab
    // Has to be read before setTerm, which empties the tabs.
    const tab = snapshot.tabs[key]
    setTerm(snapshot.term)
    if (tab.phase === 'idle') return
    // Puts the old rows back under the new term. The phase becomes ready even if the tab was
    // loading, because load would otherwise refuse to start. The other tabs stay idle and are
    // fetched when looked at.
    changeTab(key, { ...tab, phase: 'ready', error: null })
    await load(key, { isQuiet: tab.items.length > 0 })
  }

  async function ask(
    key: SearchTabKey,
    request: SearchRequest,
  ): Promise<{ ok: true; data: ResultPage } | SearchFailure> {
    if (key === 'user') {
      const people = await fetchProfiles(request)
      return people.ok ? { ok: true, data: people } : people
    }
    const works = await fetchContent({ ...request, ...(key !== 'story' && { contentKind: key }) })
    // Entries that worksOf drops may leave a page without rows while its cursor is kept, so such a
    // page still leads on to the next.
    return works.ok ? { ok: true, data: { ...works, items: works.items.flatMap(worksOf) } } : works
  }

  const active = (): SearchTabState => snapshot.tabs[snapshot.activeTab]

  return {
    getSnapshot: () => snapshot,
    subscribe: (listener: (next: SearchSnapshot) => void) => listeners.add(() => listener(snapshot)),
    setQuery: (typed: string) => setTerm({ query: typed.trim(), tag: null, typed }),
    // A tag of blanks becomes null, which leaves nothing to search for.
    setTag: (text: string) => setTerm({ query: '', tag: text.trim() || null, typed: text.trim() }),
    /** Another viewer may find other things. */
    resetViewer: () => setTerm(snapshot.term),
    setActiveTab(key: SearchTabKey): void {
      if (!(key in snapshot.tabs)) return
      // Choosing the active tab again announces nothing, but still starts a load if that tab is
      // idle.
      if (key !== snapshot.activeTab) change({ activeTab: key })
      if (active().phase === 'idle') void load(key)
    },
    /** For a guest who becomes known. */
    loadAgain,
    loadActive: () => load(snapshot.activeTab),
    loadMore: () => load(snapshot.activeTab, { isMore: true }),
    // Rows with a cursor mean that a further page is what failed: two rows and cursor '2' ask for
    // '2' again. With no rows the first page is asked for.
    retry: () => load(snapshot.activeTab, { isMore: active().items.length > 0 && active().nextCursor !== null }),
    destinationFor(item: SearchResultItem): string {
      if (isProfile(item)) return `/pages/consume/user-profile?userId=${encodeURIComponent(item.userId)}`
      const page = item.contentKind === 'novel' ? 'novel-detail' : 'drama-detail'
      return `/pages/consume/${page}?releaseId=${encodeURIComponent(item.releaseId)}`
    },
  }
}

function emptyTabs(requestGeneration: number): SearchSnapshot['tabs'] {
  // One object can serve the four tabs because changeTab copies a tab instead of writing to it.
  const fresh: SearchTabState = { items: [], nextCursor: null, phase: 'idle', error: null, requestGeneration }
  return { story: fresh, drama: fresh, novel: fresh, user: fresh }
}

/** Promo videos are part of the feed, but no answer to a search. */
function worksOf(item: FeedItem): PublicContentCard[] {
  if (item.itemType !== 'content' || !CONTENT_KINDS.includes(item.publicContentCard.contentKind)) return []
  return [item.publicContentCard]
}
