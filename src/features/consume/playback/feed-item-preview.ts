import type { FeedItem } from '../content/feed-item'

/** The picture that stands for a preview that can't be played. Hidden and withdrawn works show none. */
export function previewPosterUrlOf(item: FeedItem): string | null {
  if (item.itemType !== 'content' || item.previewAvailability === 'available') return null
  const { availability, lifecycle, accessPolicy, coverUrl } = item.publicContentCard
  if (availability !== 'available' || lifecycle !== 'published' || accessPolicy === 'private') return null
  return item.previewPlayback?.posterUrl || item.previewPosterUrl || coverUrl || null
}

export function previewEpisodeIdOf(item: FeedItem): string | null {
  if (item.itemType !== 'content') return null
  return item.previewPlayback?.episodeId || item.previewEpisode?.episodeId || null
}
