import { createAccountCursorList, createPageMerge, type AccountCursorList } from './account-cursor-list'
import type { CollectionItem } from './collection-page'

/** The pages of one account's likes or favourites so far. */
export type CollectionList = AccountCursorList<CollectionItem>

export const createCollectionList = createAccountCursorList<CollectionItem>

export const appendCollectionPage = createPageMerge<CollectionItem>({
  keyOf: ({ interactionId }) => interactionId,
  name: 'collection',
  changedCode: 'collection_item_mutated',
})
