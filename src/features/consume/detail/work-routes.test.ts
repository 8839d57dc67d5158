/*
 * Checks which page a novel or drama card leads to, and how the cover shown in a list travels to
 * the page that opens. Route cases compare finished URLs, including encoding and the seed suffix.
 * Cover cases store a cover, directly or by asking for a route, and then take it out by release
 * id. That store is shared by the tests here, so each one has to leave it empty.
 */
import { expect, it } from 'vitest'
import {
  coverReplacementCandidates,
  DETAIL_PREFETCH,
  mergeRememberedCover,
  takeDetailPrefetch,
} from './detail-prefetch'
import { assetCardRoute, dramaPlayerRoute, novelPromoRoute, novelReadRoute, type WorkCard } from './work-routes'

/**
 * The space in the id shows up as %201 in the expected URLs, which proves that ids are encoded.
 */
const novel: WorkCard = { kind: 'novel', assetId: 'n 1' }
const PROMO = '/pages/trailer/promo-creation?workId=n%201&novelVersionId='

// A productionVersionId that is present but blank gives null, even beside a confirmed version.
// Without that key the route carries v1, or an empty version when the card has none.
it.each<[string, string | null, unknown]>([
  [
    'a published novel',
    novelReadRoute({ ...novel, publishedReleaseId: 'r1' }),
    '/pages/consume/novel-read-content?releaseId=r1',
  ],
  [
    'a novel with a blank release',
    novelReadRoute({ ...novel, publishedReleaseId: '  ' }, true),
    '/pages/consume/novel-read-content?novelId=n%201&visualSeed=1',
  ],
  ['a novel is no video', dramaPlayerRoute({ ...novel, publishedReleaseId: 'r1' }), null],
  ['a drama that is not out yet', dramaPlayerRoute({ kind: 'drama', assetId: 'd1' }), null],
  ['a novel without versions', novelPromoRoute(novel), `${PROMO}&source=mine`],
  [
    'a novel with a blank production version',
    novelPromoRoute({ ...novel, productionVersionId: ' ', confirmedVersionId: 'v1' }),
    null,
  ],
  [
    'a confirmed novel',
    novelPromoRoute({ ...novel, confirmedVersionId: 'v1' }),
    expect.stringMatching(/novelVersionId=v1&source=mine&newCreationKey=.{36}$/),
  ],
])('leads from %s to its page', (_name, route, expected) => {
  // toEqual accepts the stringMatching pattern of the last case, whose creation key is random, so
  // its length of 36 is checked instead of its value.
  expect(route).toEqual(expected)
})

it('hands a cover over once', () => {
  DETAIL_PREFETCH.set('r1', { coverUrl: 'https://media.tavlo.test/a.jpg' })
  expect(takeDetailPrefetch(' r1 ')).toEqual({ coverUrl: 'https://media.tavlo.test/a.jpg' })
  expect(takeDetailPrefetch('r1')).toBeNull()
})

// Two different media ids rule a cover out although the addresses agree. Equal ids suffice when
// one side has no address, and equal addresses suffice when one side has no id.
it.each([
  [{ coverMediaId: 'm1', coverUrl: 'u' }, { coverMediaId: 'm2', coverUrl: 'u' }, 0],
  [{ coverMediaId: 'm1' }, { coverMediaId: 'm1', coverUrl: 'u' }, 1],
  [{ coverUrl: 'u' }, { coverMediaId: 'm1', coverUrl: 'u' }, 1],
  [null, { coverUrl: 'u' }, 0],
])('offers for %o the cover %o only when it is the same: %i', (shared, alternate, count) => {
  expect(coverReplacementCandidates(shared, alternate)).toHaveLength(count)
})

it.each([
  ['a drama', 'drama', 'r1', '/pages/me/drama-publish-detail?dramaId=a%201', null],
  [
    'a published story',
    'novel',
    ' r1 ',
    '/pages/consume/novel-detail?releaseId=r1',
    { coverMediaId: 'm1', coverUrl: null },
  ],
  ['a story that is not out yet', 'novel', ' ', '/pages/create/novel-editor?novelId=a%201', null],
])('opens %s from its creator’s list, with the cover shown there', (_name, kind, publishedReleaseId, route, cover) => {
  const card = { kind, assetId: 'a 1', publishedReleaseId, coverMediaId: ' m1 ', coverUrl: ' ' }
  // Asking for the route of a published story also stores its cover, so this has to come before
  // the take below. The drama case has release r1 too, but leaves no cover.
  expect(assetCardRoute(card)).toBe(route)
  expect(takeDetailPrefetch('r1')).toEqual(cover)
  expect(assetCardRoute(card, true)).toBe(`${route}&visualSeed=1`)
  // The seeded call above stored the story's cover again; left there, it would turn up in the next
  // case, which expects null.
  DETAIL_PREFETCH.clear()
})

const WEB = 'https://media.tavlo.test/own.jpg'
const LENT = 'https://media.tavlo.test/lent.jpg'

// A web address on the card wins and the id is dropped. Otherwise a lent address replaces both
// /a.jpg and m1, since m1 belongs to the old picture. With no address on either side, the card's
// own id goes before the lent one.
it.each([
  ['its own cover', { coverUrl: WEB, coverMediaId: null }, { coverUrl: LENT, coverMediaId: 'm2' }, WEB, null],
  ['the lent cover, not with the old id', { coverUrl: '/a.jpg', coverMediaId: 'm1' }, { coverUrl: LENT }, LENT, null],
  ['its own id when no address was lent', { coverUrl: null, coverMediaId: 'm1' }, { coverMediaId: 'm2' }, null, 'm1'],
  ['a lent id alone', { coverUrl: null, coverMediaId: ' ' }, { coverMediaId: ' m2 ' }, null, 'm2'],
])('shows on a card %s', (_name, card, remembered, coverUrl, coverMediaId) => {
  expect(mergeRememberedCover(card, remembered)).toEqual({ coverUrl, coverMediaId })
})
