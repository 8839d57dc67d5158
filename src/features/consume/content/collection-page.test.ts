/*
 * Checks how raw collection pages are decoded and how decoded pages are joined to a list. Small
 * builders make a valid row and a valid page, and each case overrides only what it is about.
 * Decoding and joining are tested apart: the pages for joining are built by hand and never pass
 * through the decoder.
 */
import { expect, it } from 'vitest'
import { appendCollectionPage, createCollectionList } from './collection-list'
import { decodeCollectionPage, type CollectionItem, type CollectionPage } from './collection-page'

const resource = { availability: 'available', contentKind: 'drama', title: '雨夜归人', subtitle: '', coverUrl: null }
const row = (name: string, changes: object = {}) => ({
  interactionId: name,
  releaseId: `r-${name}`,
  state: 'enabled',
  resource,
  ...changes,
})
const pageOf = (items: unknown[], changes: object = {}) => ({
  items,
  nextCursor: 'c2',
  asOf: '2026-11-02T08:00:00Z',
  total: 2,
  ...changes,
})

it('reads a page, also with works that are gone', () => {
  // This row has no kind, subtitle or cover, and is still accepted because those are only checked
  // for an available work. The title that was sent along must not come through.
  const gone = row('b', { resource: { availability: 'deleted', title: 'secret' } })
  const page = decodeCollectionPage(pageOf([row('a'), gone]))
  // The resource itself names no release, so r-a and r-b are taken from the rows around it.
  expect(page).toMatchObject({
    ok: true,
    data: {
      nextCursor: 'c2',
      items: [
        { interactionId: 'a', resource: { releaseId: 'r-a', title: '雨夜归人', coverMediaId: null } },
        { interactionId: 'b', resource: { releaseId: 'r-b', availability: 'deleted', title: null } },
      ],
    },
  })
})

it.each<[string, unknown, string]>([
  ['without rows', {}, 'collection_page_missing_items'],
  ['without a next cursor', pageOf([], { nextCursor: undefined }), 'collection_page_invalid_cursor_or_as_of'],
  ['that leads back to itself', pageOf([], { nextCursor: 'c1' }), 'collection_page_cursor_not_advanced'],
  ['with the row of somebody else', pageOf([row('a', { userId: 'u2' })]), 'collection_page_invalid_item'],
  ['with a row twice', pageOf([row('a'), row('a')]), 'collection_page_invalid_item'],
  [
    'with a promo video',
    pageOf([row('a', { resource: { ...resource, contentKind: 'promo_video' } })]),
    'collection_resource_missing_content_kind',
  ],
  [
    'with a work that tells no cover',
    pageOf([row('a', { resource: { ...resource, coverUrl: undefined } })]),
    'collection_resource_invalid_cover',
  ],
])('refuses a page %s', (_name, value, message) => {
  // The pages are asked for with c1 and lead to c2 by default, so only the case that sets c1 again
  // fails for not advancing.
  expect(decodeCollectionPage(value, 'c1')).toEqual({ ok: false, message })
})

it('joins pages and refuses those that turn in circles or contradict the list', () => {
  // The cast is enough because joining looks only at the interactionId and the JSON text of a row.
  const page = (names: string[], nextCursor: string | null, state = 'enabled'): CollectionPage => ({
    items: names.map((name) => ({ ...row(name), state }) as unknown as CollectionItem),
    nextCursor,
    asOf: '',
    total: 3,
  })
  const first = appendCollectionPage(createCollectionList('u1'), page(['a', 'b'], 'c2'))
  if (!first.ok) throw new Error(first.message)
  // Row b comes a second time but unchanged, so it is dropped without a refusal. The cursor c2 is
  // taken from the list and noted as used.
  const second = appendCollectionPage(first.data, page(['b', 'c'], 'c3'))
  if (!second.ok) throw new Error(second.message)
  expect(second.data.items.map(({ interactionId }) => interactionId)).toEqual(['a', 'b', 'c'])

  const refusal = (next: CollectionPage, cursor?: string) => appendCollectionPage(second.data, next, cursor)
  // The cursor is checked before the rows, so the new row d doesn't help.
  expect(refusal(page(['d'], null), 'c2')).toEqual({ ok: false, message: 'collection_cursor_replay' })
  // Without a cursor the list's own c3 is used, which is still fresh. The refusal comes from c
  // being known already.
  expect(refusal(page(['c'], null))).toEqual({ ok: false, message: 'collection_page_replay' })
  // One changed row refuses the whole page, although d would be new.
  expect(refusal(page(['c', 'd'], null, 'disabled'))).toEqual({ ok: false, message: 'collection_item_mutated' })
})
