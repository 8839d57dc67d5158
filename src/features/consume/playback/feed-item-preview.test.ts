/*
 * Pins down which picture replaces a preview that can't play, and which episode a preview belongs
 * to. Both answers depend on the item alone, so every check builds an item and compares one
 * result.
 */
import { expect, it } from 'vitest'
import { sampleAd, sampleEntry, samplePreview } from '../../../../tests/support/home-feed'
import type { PublicContentCard } from '../content/public-content-card'
import { previewEpisodeIdOf, previewPosterUrlOf } from './feed-item-preview'

/**
 * Without playback data the picture has to come from the entry or its card, so a changed card
 * field shows in the result.
 */
const withCard = (changes: Partial<PublicContentCard>) => {
  const { publicContentCard } = sampleEntry('rain')
  return sampleEntry('rain', {
    publicContentCard: { ...publicContentCard, coverUrl: 'cover', ...changes },
    previewPlayback: null,
  })
}

// The private, delisted and deleted rows still carry a cover, so their null proves that the state
// outranks the picture.
it.each([
  ['the cover', withCard({}), 'cover'],
  ['the poster', { ...withCard({}), previewPosterUrl: 'poster' }, 'poster'],
  ['nothing without a picture', withCard({ coverUrl: '' }), null],
  ['nothing of a private work', withCard({ accessPolicy: 'private' }), null],
  ['nothing of a withdrawn work', withCard({ lifecycle: 'delisted' }), null],
  ['nothing of a deleted work', withCard({ availability: 'deleted' }), null],
  ['nothing where the video plays', sampleEntry('rain', { previewPosterUrl: 'poster' }), null],
  ['nothing of an ad', sampleAd, null],
])('shows %s in place of a preview', (_name, item, expected) => {
  expect(previewPosterUrlOf(item)).toBe(expected)
})

it('knows the episode of a preview, also when the preview itself does not say', () => {
  // The preview's own episode wins over `e3`, which steps in only when the preview names none.
  const previewEpisode = { episodeId: 'e3', episodeNumber: 3, title: '雨夜', summary: '' }
  const unnamed = { ...samplePreview('rain'), episodeId: null }
  expect(previewEpisodeIdOf(sampleEntry('rain', { previewEpisode }))).toBe('rain-episode')
  expect(previewEpisodeIdOf(sampleEntry('rain', { previewEpisode, previewPlayback: unnamed }))).toBe('e3')
  expect(previewEpisodeIdOf(sampleEntry('rain', { previewPlayback: unnamed }))).toBeNull()
})
