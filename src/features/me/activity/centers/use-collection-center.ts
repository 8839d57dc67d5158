/*
 * Gives the viewer's favourites as cards, one list for each tab. The tabbed list does the paging
 * and remembers the tab; a tab is turned into a content kind only when a page is fetched. The
 * cards are computed from the items of the chosen tab, so they follow each page and each switch.
 */
import { computed } from 'vue'
import { appendCollectionPage } from '@/features/consume/content/collection-list'
import type { CollectionItem } from '@/features/consume/content/collection-page'
import { fetchFavoritesPage } from '@/features/consume/content/fetch-collection-page'
import { createTabbedCursorList } from '../tabbed-cursor-list'
import { describeWork, WORK_KINDS, type ActivityCard } from './activity-card'
import { contentKindOf, type WorkTab } from './work-tabs'

function cardOf({ interactionId: id, releaseId, resource }: CollectionItem): ActivityCard {
  const work = describeWork(resource)
  // An available work without a kind gets the same text as one that is gone, for there is no kind
  // to look up.
  const subtitle = work.available && work.kind ? `${WORK_KINDS[work.kind]} · 已收藏` : '该内容已不可访问'
  return { ...work, id, releaseId, subtitle }
}

/** The works that somebody keeps. */
export function useCollectionCenter() {
  const list = createTabbedCursorList<WorkTab, CollectionItem>({
    initialTab: 'all',
    keyOf: ({ interactionId }) => interactionId,
    merge: appendCollectionPage,
    fetch: (tab, page) => fetchFavoritesPage({ ...page, contentKind: contentKindOf(tab) }),
  })
  return { list, works: computed(() => list.items.value.map(cardOf)) }
}
