/*
 * Checks what becomes of a feed entry when newer rows of its release come in. Each case gives the
 * changes to the entry, the rows, and the fields expected afterwards. A row of another release is
 * mixed in each time and must have no effect. At the end the result is reconciled with the same
 * rows again and must come back as the same object.
 */
import { expect, it } from 'vitest'
import { sampleEntry, samplePreview } from '../../../../tests/support/home-feed'
import type { FeedContentItem } from './feed-item'
import { reconcileDuplicateReleaseItems } from './reconcile-release-items'

/**
 * Rows have a feedItemId of their own, so 'feed-a' in a result proves that the entry has kept its
 * place.
 */
const row = (changes: Partial<FeedContentItem> = {}) => sampleEntry('a', { feedItemId: 'later', ...changes })
/**
 * The same release with another generation of its preview, which is enough to count as different
 * content.
 */
const recut = { previewPlayback: { ...samplePreview('a'), generation: 2 } }
const private_ = { publicContentCard: { ...sampleEntry('a').publicContentCard, accessPolicy: 'private' } }
const danmaku = { videoDanmaku: { releaseId: 'a', mediaId: 'a' } }
const NO_PREVIEW = { previewAvailability: 'unavailable', previewPlayback: null }

// In the last case the rows say 3 and 4 episodes, so the entry keeps its own 9. They also differ
// on the next episode, which is dropped, and on the danmaku, which the entry keeps because it
// shows the same content.
it.each<[string, Partial<FeedContentItem>, FeedContentItem[], object]>([
  ['takes over a new cut in its old place', {}, [row(recut)], { ...recut, feedItemId: 'feed-a' }],
  ['hides what any row hides', danmaku, [row(), row(private_)], { ...NO_PREVIEW, ...private_, videoDanmaku: null }],
  ['shows no preview when the rows play different things', { nextEpisodeId: 'e2' }, [row(), row(recut)], NO_PREVIEW],
  ['learns what comes next', {}, [row({ nextEpisodeId: 'e2' })], { nextEpisodeId: 'e2', feedItemId: 'feed-a' }],
  [
    'claims nothing that the rows contradict',
    { episodeCount: 9, ...danmaku },
    [row({ nextEpisodeId: 'e2', episodeCount: 3 }), row({ nextEpisodeId: 'e3', episodeCount: 4, ...danmaku })],
    { episodeCount: 9, nextEpisodeId: undefined, ...danmaku },
  ],
])('%s', (_name, changes, rows, expected) => {
  const item = sampleEntry('a', changes)
  const reconciled = reconcileDuplicateReleaseItems(item, [sampleEntry('b'), ...rows])
  // toMatchObject wants an expected key to exist even if its value is undefined, so the key is put
  // in first and the spread overwrites it where there is one.
  expect({ nextEpisodeId: undefined, ...reconciled }).toMatchObject(expected)
  // Nothing is drawn again for what is known already.
  expect(reconcileDuplicateReleaseItems(reconciled, rows)).toBe(reconciled)
})
