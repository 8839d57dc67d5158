/*
 * Holds one module-wide snapshot of the feed's list, tab, position and error. Its methods replace
 * the snapshot through change and notify nobody, so readers see news only when they ask again.
 * Cards are worked out from the items whenever the list changes, which keeps the two in step.
 */
import type { FeedDecodeIssue, FeedEnvelope } from '../../content/feed-envelope'
import type { FeedItem } from '../../content/feed-item'
import type { PublicContentCard } from '../../content/public-content-card'
import type { FeedTab } from './home-feed-page'

export type FeedMode = 'loading' | 'ready' | 'empty' | 'degraded' | 'error'

export interface HomeFeedSnapshot {
  mode: FeedMode
  feedTab: FeedTab
  feedIndex: number
  items: FeedItem[]
  /** The card of every work in the list, in its order. */
  cards: PublicContentCard[]
  decodeIssues: FeedDecodeIssue[]
  errorMessage: string | null
}

/** Keeps what the home feed shows, so that other pages have a work's card before their own answer comes. */
function createHomeFeedStore() {
  let snapshot: HomeFeedSnapshot = {
    mode: 'loading',
    feedTab: 'recommend',
    feedIndex: 0,
    items: [],
    cards: [],
    decodeIssues: [],
    errorMessage: null,
  }

  function change(changes: Partial<HomeFeedSnapshot>): void {
    snapshot = { ...snapshot, ...changes }
  }

  return {
    getSnapshot(): HomeFeedSnapshot {
      // Lists and issues are copied, so a caller may reorder them without touching the store; the
      // items and cards inside are shared.
      const { items, cards, decodeIssues } = snapshot
      return {
        ...snapshot,
        items: [...items],
        cards: [...cards],
        decodeIssues: decodeIssues.map((issue) => ({ ...issue })),
      }
    },
    setFeedTab: (feedTab: FeedTab) => change({ feedTab, feedIndex: 0 }),
    // Only the lower bound is kept: -1 becomes 0, but an index beyond the list passes.
    setFeedIndex: (index: number) => change({ feedIndex: Math.max(0, index) }),
    applyFeedPage({ items, decodeIssues, envelope }: FeedEnvelope): void {
      // With 3 source items and none left the page is degraded, with 0 source items it is empty,
      // and with 3 and one left it is ready.
      const isDegraded = items.length === 0 && envelope.sourceItemCount > 0
      change({
        items: [...items],
        cards: cardsOf(items),
        decodeIssues: [...decodeIssues],
        mode: isDegraded ? 'degraded' : envelope.sourceItemCount === 0 ? 'empty' : 'ready',
        errorMessage: isDegraded ? '内容暂时无法展示，请稍后重试' : null,
      })
    },
    // Mode, index and decode issues stay as they were, and repeated items are not filtered out.
    appendFeedItems(items: readonly FeedItem[]): void {
      change({ items: [...snapshot.items, ...items], cards: [...snapshot.cards, ...cardsOf(items)] })
    },
    applySamples(items: FeedItem[]): void {
      change({ mode: 'ready', items, cards: cardsOf(items), decodeIssues: [], errorMessage: null })
    },
    applyFeedError(errorMessage: string): void {
      change({ mode: 'error', items: [], cards: [], decodeIssues: [], errorMessage })
    },
  }
}

/**
 * Items of other types have no card, so positions can differ: in content, ad, content the last
 * item is at 2 and its card at 1.
 */
const cardsOf = (items: readonly FeedItem[]): PublicContentCard[] =>
  items.flatMap((item) => (item.itemType === 'content' ? [item.publicContentCard] : []))

const homeFeedStore = createHomeFeedStore()

export const getHomeFeedStore = (): ReturnType<typeof createHomeFeedStore> => homeFeedStore
