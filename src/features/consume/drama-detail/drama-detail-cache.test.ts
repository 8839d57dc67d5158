/*
 * Writes records straight into the page cache and checks what the drama cache gives back. A record
 * that is malformed as a whole, or isn't open to everybody, must come back as null. Unreadable
 * counts and dates cost just those fields.
 */
import { afterEach, expect, it } from 'vitest'
import { getPageCache, PAGE_CACHE_TTL_MS } from '@/platform/page-cache'
import { sampleEntry } from '../../../../tests/support/home-feed'
import { DRAMA_DETAIL_CACHE_DOMAIN, DRAMA_DETAIL_CACHE_VERSION, dramaDetailCacheKey } from '../detail/detail-prefetch'
import { readKeptDramaDetail } from './drama-detail-cache'

const card = sampleEntry('rain').publicContentCard
const capability = { kind: 'drama', state: 'ready', reasonCode: null, componentIds: ['e1'], episodeCount: 1 }
const kept = {
  card,
  capability,
  playCount: 5,
  publishedAt: '2026-05-01T00:00:00Z',
  originalStory: { state: 'unbound' },
}

/**
 * Files everything under rain with the module's own domain and version, so the reader finds the
 * record and has to judge its content.
 */
const keep = (record: unknown) =>
  getPageCache().write(
    DRAMA_DETAIL_CACHE_DOMAIN,
    dramaDetailCacheKey('rain'),
    DRAMA_DETAIL_CACHE_VERSION,
    record,
    PAGE_CACHE_TTL_MS,
  )
// Without this, a record kept by one case would still be there for the next.
afterEach(() => getPageCache().removeDomain(DRAMA_DETAIL_CACHE_DOMAIN))

// Apart from the first, each record differs from a valid one in one respect, so the null can be
// put down to that.
it.each([
  ['nothing', null],
  ['another drama', { ...kept, card: { ...card, releaseId: 'snow' } }],
  ['a private drama', { ...kept, card: { ...card, accessPolicy: 'private' } }],
  ['a drama that was taken down', { ...kept, card: { ...card, availability: 'unavailable' } }],
  ['a story', { ...kept, card: { ...card, contentKind: 'novel' } }],
  ['half a card', { ...kept, card: { releaseId: 'rain' } }],
  ['something to read', { ...kept, capability: { ...capability, kind: 'novel' } }],
  ['a broken list of episodes', { ...kept, capability: { ...capability, componentIds: [1] } }],
])('shows nothing of %s that was kept', async (_name, record) => {
  await keep(record)
  expect(await readKeptDramaDetail('rain')).toBeNull()
})

it('forgets only the counts and the date that can’t be read', async () => {
  // commentCount is absent altogether and is expected as null, like the unreadable ones.
  await keep({ ...kept, likeCount: 'many', shareCount: -1, publishedAt: 'once' })
  expect(await readKeptDramaDetail('rain')).toMatchObject({
    card: { releaseId: 'rain' },
    playCount: 5,
    originalStory: { state: 'unbound' },
    likeCount: null,
    commentCount: null,
    shareCount: null,
    publishedAt: null,
  })
})
