/*
 * Pins how a feed page is decoded: which faults cost the page, which cost one entry and which cost
 * a single field. The first tests go through the whole envelope, the later ones through the
 * content item decoder alone. All of them start from the same valid sample and change a little of
 * it, so a failure points at the changed field.
 */
import { expect, it } from 'vitest'
import { sampleAd, sampleEntry, samplePreview } from '../../../../tests/support/home-feed'
import { decodeFeedEnvelope } from './feed-envelope'
import { decodeFeedContentItem, type FeedContentItem } from './feed-item'

/**
 * The total of 9 differs on purpose from the 8 entries sent below, so the two counts can't be
 * confused unnoticed.
 */
const page = { items: [], nextCursor: null, asOf: '2026-12-01T08:00:00Z', total: 9 }
const rain = sampleEntry('rain')
const preview = samplePreview('rain')
/**
 * Puts the same changes on each source of the preview, so no untouched source is left to play.
 */
const withSource = (name: string, changes: object) => {
  const sources = preview.sources.map((source) => ({ ...source, ...changes }))
  return sampleEntry(name, { previewPlayback: { ...preview, sources } })
}

it('keeps every entry that can be read, and notes what is wrong with the others', () => {
  // The plain http address spoils the preview but not the entry, which is expected back with a
  // null preview.
  const plain = withSource('plain', { url: 'http://media.tavlo.test/plain.mp4' })
  const { items, decodeIssues, envelope } = decodeFeedEnvelope({
    ...page,
    items: [
      rain,
      plain,
      withSource('flat', { width: 0 }),
      { ...sampleEntry('night'), feedItemId: 'feed-rain' },
      null,
      { ...sampleEntry('poll'), itemType: 'poll' },
      { ...sampleAd, releaseId: 'rain' },
      sampleAd,
    ],
  })
  // All 8 entries count here, although 3 are kept.
  expect(envelope).toEqual({ nextCursor: null, asOf: page.asOf, total: 9, sourceItemCount: 8 })
  // Three kept entries and six issues add up to nine for eight entries, because "plain" is both
  // kept and reported.
  expect(items).toEqual([rain, sampleEntry('plain', { previewPlayback: null }), sampleAd])
  expect(decodeIssues[0]).toEqual({
    index: 1,
    path: 'items[1]',
    code: 'invalid_playback_descriptor',
    itemType: 'content',
    feedItemId: 'feed-plain',
    message: 'playback descriptor is unavailable',
  })
  // Entry 3 is readable but repeats the id of entry 0: the first holder of an id wins. The order
  // of the issues follows the order of the entries.
  expect(decodeIssues.map(({ index, code }) => `${index} ${code}`)).toEqual([
    '1 invalid_playback_descriptor',
    '2 invalid_content_item',
    '3 duplicate_feed_item_id',
    '4 invalid_feed_item',
    '5 unknown_item_type',
    '6 invalid_ad_item',
  ])
})

// An array doesn't pass for the page object, and neither a missing nor an empty cursor passes for
// the null that marks the last page.
it.each([
  [[], 'feed envelope must be an object'],
  [{ ...page, items: {} }, 'feed envelope items must be an array'],
  [{ ...page, nextCursor: undefined }, 'feed envelope nextCursor must be a string or null'],
  [{ ...page, nextCursor: '' }, 'feed envelope nextCursor must be a string or null'],
  [{ ...page, asOf: '2026-12-01T08:00:00' }, 'feed envelope asOf must include a timezone'],
  [{ ...page, total: -1 }, 'feed envelope total must be a non-negative integer'],
])('refuses the page %o as a whole', (value, message) => {
  expect(() => decodeFeedEnvelope(value)).toThrow(message)
})

/**
 * Lays the changes over a valid entry and ignores the report of an unusable preview, which the
 * envelope test covers.
 */
const decode = (changes: object): FeedContentItem => decodeFeedContentItem({ ...rain, ...changes }, () => undefined)
/**
 * The id equals the one in the sample preview, so the cases below can break the match from either
 * side. Number 3 is what makes an episode count of 2 too small.
 */
const previewEpisode = { episodeId: 'rain-episode', episodeNumber: 3, title: '雨夜', summary: '' }
const timeline = { bindingId: 'b', bindingRevision: 1, releaseId: 'rain', episodeId: 'rain-episode', episodeStartMs: 0 }
const video = { releaseId: 'rain', mediaId: 'rain' }

// The preview with a null episode id gets past the early check on the raw value and is refused
// after decoding. In the row where `mediaId` is undefined and there is no preview, two absent ids
// must not count as a match.
it.each([
  [{ feedItemId: '-rain' }, 'feedItemId must be an opaque identifier'],
  [{ campaignId: 'c1' }, 'content campaignId must be null'],
  [{ releaseId: 'night' }, 'content release identity mismatch'],
  [{ episodeCount: 1.5 }, 'episodeCount must be a non-negative integer or null'],
  [{ episodeCount: 2, previewEpisode }, 'episodeCount cannot be less than previewEpisode.episodeNumber'],
  [{ previewEpisode: { ...previewEpisode, title: '' } }, 'previewEpisode.title must be a non-empty string'],
  [{ previewEpisode: { ...previewEpisode, episodeId: 'e1' } }, 'preview episode identity mismatch'],
  [{ previewEpisode, previewPlayback: { ...preview, episodeId: null } }, 'preview episode identity mismatch'],
  [{ danmakuTimeline: { bindingId: 'b' } }, 'danmakuTimeline.bindingRevision is missing'],
  [{ danmakuTimeline: { ...timeline, releaseId: 'night' } }, 'danmakuTimeline release identity mismatch'],
  [{ danmakuTimeline: { ...timeline, episodeId: 'e1' } }, 'danmakuTimeline episode identity mismatch'],
  [{ videoDanmaku: { ...video, mediaId: 'night' } }, 'video danmaku identity mismatch'],
  [
    { videoDanmaku: { releaseId: 'rain', mediaId: undefined }, previewPlayback: null },
    'video danmaku identity mismatch',
  ],
  [{ videoDanmaku: video, danmakuTimeline: timeline }, 'video danmaku identity mismatch'],
  [{ viewerLiked: 1 }, 'viewerLiked must be a boolean'],
])('refuses the entry with %o', (changes, message) => {
  expect(() => decode(changes)).toThrow(message)
})

// The right side lists just what differs from the sample, so `{}` means that the sent field was
// dropped without costing the entry. A resume position of 0 goes this way, while 42 000 stays.
it.each([
  [
    { danmakuTimeline: timeline, previewEpisode },
    { danmakuTimeline: timeline, previewEpisode },
  ],
  [{ videoDanmaku: video }, { videoDanmaku: video }],
  [
    { likeCount: -1, commentCount: '7' },
    { likeCount: null, commentCount: null },
  ],
  [{ homePreviewSource: 'promo_2' }, { homePreviewSource: 'promo_2' }],
  [{ homePreviewSource: 'Promo' }, {}],
  [{ nextEpisodeId: 'e4' }, { nextEpisodeId: 'e4' }],
  [{ nextEpisodeId: 'rain-episode' }, {}],
  [{ resumeEpisodePositionMs: 42_000 }, { resumeEpisodePositionMs: 42_000 }],
  [{ resumeEpisodePositionMs: 0 }, {}],
  [
    { episodeCount: 1, fullEpisodeDurationSeconds: 61.5 },
    { episodeCount: 1, fullEpisodeDurationSeconds: 61.5 },
  ],
  [{ episodeCount: 2, fullEpisodeDurationSeconds: 61.5 }, { episodeCount: 2 }],
  [
    { independentPreviewSummary: '', showAiLabel: true },
    { independentPreviewSummary: '', showAiLabel: true },
  ],
  [{ independentPreviewSummary: null, showAiLabel: 1 }, {}],
])('of %o keeps %o', (sent, kept) => {
  expect(decode(sent)).toEqual({ ...rain, ...kept })
})

// With no sources the preview can't be played, yet its poster is still used if it is a full web
// address. The bare "rain.jpg" isn't one, so the cover takes its place.
it('shows the picture of a preview that can not be played, else the cover', () => {
  const posterUrl = 'https://media.tavlo.test/rain.jpg'
  const publicContentCard = { ...rain.publicContentCard, coverUrl: 'cover' }
  const posterOf = (poster: string) =>
    decode({ publicContentCard, previewPlayback: { ...preview, posterUrl: poster, sources: [] } }).previewPosterUrl
  expect([posterOf(posterUrl), posterOf('rain.jpg')]).toEqual([posterUrl, 'cover'])
})
