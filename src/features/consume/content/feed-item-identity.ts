import type { FeedContentItem, FeedItem } from './feed-item'

/** Whether a newer version of an entry plays the very same thing. Titles, counts and addresses may differ. */
export function isSameContentItem(one: FeedItem | undefined, other: FeedItem | undefined): boolean {
  if (one?.itemType !== 'content' || other?.itemType !== 'content') return false
  return one.releaseId === other.releaseId && previewBindingOf(one) === previewBindingOf(other)
}

function previewBindingOf({ publicContentCard: card, previewAvailability, previewPlayback: preview }: FeedContentItem) {
  const work = [card.contentKind, card.availability, card.accessPolicy, card.lifecycle, previewAvailability]
  return JSON.stringify([...work, preview && [preview.mediaId, preview.generation, preview.episodeId, preview.purpose]])
}

/** Whether anybody may watch the entry's preview. */
export function isPreviewable({ publicContentCard: card, previewAvailability }: FeedContentItem): boolean {
  const isPublic =
    card.availability === 'available' && card.lifecycle === 'published' && card.accessPolicy !== 'private'
  return isPublic && previewAvailability === 'available'
}
