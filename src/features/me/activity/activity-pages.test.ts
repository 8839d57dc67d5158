/*
 * Feeds raw server pages to the decoders of the history and of the user's own comments. Good pages
 * must come out in one uniform shape, with the words and titles that may no longer be seen
 * replaced by null. A bad page is refused as a whole with a message that names the reason, even if
 * just one row is wrong. The builders below make valid rows, and a test spoils one thing at a
 * time.
 */
import { expect, it } from 'vitest'
import { decodeHistoryPage } from './history'
import { decodeMyCommentsPage } from './my-comments'

/**
 * Carries no releaseId: the decoder has to take it from the row. A null cover is valid, while a
 * missing one is refused further down.
 */
const resource = { availability: 'available', contentKind: 'novel', title: '月亮发烧了', subtitle: '', coverUrl: null }
const envelope = { nextCursor: 'c2', asOf: '2026-11-02T08:00:00Z', total: 9 }
const pageOf = (...items: object[]) => ({ ...envelope, items })

/**
 * The changes are spread last, so an explicit undefined blanks out a default field.
 */
const watched = (changes: object = {}) => ({
  releaseId: 'r1',
  componentId: 'novel',
  lastPosition: 3,
  updatedAt: '2026-11-01T08:00:00Z',
  cursor: 'h1',
  resource,
  ...changes,
})
const said = (changes: object = {}) => ({
  commentId: 'k1',
  releaseId: 'r1',
  state: 'visible',
  kind: 'basic',
  category: 'comment',
  body: ' 看哭了 ',
  createdAt: '2026-11-01T08:00:00Z',
  resource,
  ...changes,
})

it('reads the history, also with works that are gone and with the card that everybody sees', () => {
  // The row says that the work is deleted, so the title that was sent along must not get through.
  const gone = watched({ cursor: 'h2', availability: 'deleted', resource: { title: 'secret' } })
  // Without a resource, the decoder falls back to the public card inside the content.
  const card = watched({ cursor: 'h3', resource: undefined, content: { publicContentCard: resource } })
  const page = decodeHistoryPage(pageOf(watched(), gone, card), 'c1')
  expect(page).toMatchObject({
    ok: true,
    data: {
      ...envelope,
      items: [
        { cursor: 'h1', lastPosition: 3, resource: { releaseId: 'r1', title: '月亮发烧了', coverMediaId: null } },
        { cursor: 'h2', resource: { availability: 'deleted', title: null, contentKind: null } },
        { cursor: 'h3', resource: { availability: 'available', title: '月亮发烧了' } },
      ],
    },
  })
})

// The decoder's second argument is the cursor that the page was asked with. A page whose
// nextCursor is 'c1' again would make the reader loop, so it is refused. The row that comes twice
// is recognised although its fields are all valid.
it.each<[string, unknown, string]>([
  ['without rows', envelope, 'history_page_missing_items'],
  ['without a total', { ...pageOf(), total: '9' }, 'history_page_invalid_cursor_or_as_of'],
  ['that leads back to itself', { ...pageOf(), nextCursor: 'c1' }, 'history_page_cursor_not_advanced'],
  ['with somebody’s id', pageOf(watched({ userId: 'u1' })), 'history_page_invalid_item'],
  ['with a row twice', pageOf(watched(), watched()), 'history_page_invalid_item'],
  ['with half a second', pageOf(watched({ lastPosition: 1.5 })), 'history_page_invalid_item'],
  ['with a work in an unknown state', pageOf(watched({ resource: {} })), 'history_page_invalid_item'],
  [
    'that tells no cover',
    pageOf(watched({ resource: { ...resource, coverUrl: undefined } })),
    'history_resource_invalid_cover',
  ],
  [
    'with a promo video',
    pageOf(watched({ resource: { ...resource, contentKind: 'promo_video' } })),
    'history_resource_missing_content_kind',
  ],
])('refuses a history page %s', (_name, value, message) => {
  expect(decodeHistoryPage(value, 'c1')).toEqual({ ok: false, message })
})

it('reads what somebody has said, without the words that others can’t see any more', () => {
  // The server still sends the words of a hidden review, and the decoder must turn them into null.
  const hidden = said({ commentId: 'k2', state: 'hidden', category: 'review', body: 'secret' })
  const reply = said({ commentId: 'k3', category: 'reply', parentId: 'k1' })
  // No cursor is passed here, as for a first page.
  const page = decodeMyCommentsPage(pageOf(said(), hidden, reply))
  expect(page).toMatchObject({
    data: {
      items: [
        { body: ' 看哭了 ', parentId: null, authorLabel: '我' },
        { body: null, authorLabel: '匿名用户' },
        { parentId: 'k1', authorLabel: '匿名用户' },
      ],
    },
  })
})

// A blank body counts as missing in a visible comment, yet the spaces around ' 看哭了 ' are kept in
// the test above.
it.each<[string, object, string]>([
  ['nothing in a comment that can be seen', { body: ' ' }, 'comments_visible_body_missing'],
  ['an unknown kind of comment', { category: 'other' }, 'comments_page_invalid_item'],
  ['a work in an unknown state', { resource: {} }, 'comments_resource_invalid'],
  [
    'a work without its cover',
    { resource: { ...resource, coverUrl: undefined } },
    'comments_resource_missing_public_fields',
  ],
])('refuses comments with %s', (_name, changes, message) => {
  expect(decodeMyCommentsPage(pageOf(said(changes)))).toEqual({ ok: false, message })
})
