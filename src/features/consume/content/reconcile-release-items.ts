/*
 * Works out what a feed entry should show once newer rows of its release are known.
 * reconcileDuplicateReleaseItems collects those rows and either strips the preview, when a row is
 * hidden or the rows show different content, or merges them in settle. Both ways end in takePlace,
 * which keeps the entry's position and hands back the same object if nothing has changed. The
 * entry and the rows themselves are not altered, since changes are made on shallow copies.
 */
import type { FeedContentItem, FeedItem } from './feed-item'
import { isPreviewable, isSameContentItem } from './feed-item-identity'

/**
 * What can still differ between two records of the same content. takePlace compares and replaces
 * just these, so a field of this kind that is not listed would keep its old value until the
 * content itself changes.
 */
const SETTLED_FIELDS = [
  'danmakuTimeline',
  'videoDanmaku',
  'nextEpisodeId',
  'resumeEpisodePositionMs',
  'episodeCount',
  'fullEpisodeDurationSeconds',
  'independentPreviewSummary',
  'homePreviewSource',
] as const satisfies (keyof FeedContentItem)[]

type SettledField = (typeof SETTLED_FIELDS)[number]

/**
 * Brings an entry into line with the latest rows of its release. One release can stand in several rows, and where they
 * contradict each other nothing is claimed.
 */
export function reconcileDuplicateReleaseItems(item: FeedItem, rows: readonly FeedItem[]): FeedItem {
  if (item.itemType !== 'content') return item
  const releaseRows = rows.filter((row) => row.itemType === 'content').filter((row) => row.releaseId === item.releaseId)
  const [first] = releaseRows
  if (!first) return item
  // One hidden row outweighs all others: beside a public row, the card of the private one is
  // taken. If the rows only contradict each other, the entry keeps its own card and loses the
  // preview.
  const hidden = releaseRows.find((row) => !isPreviewable(row))
  const agrees = releaseRows.every((row) => isSameContentItem(row, first))
  if (hidden || !agrees) return takePlace(item, withoutPreview(hidden ?? item))
  return takePlace(item, settle(item, first, releaseRows))
}

function withoutPreview(item: FeedContentItem): FeedContentItem {
  const hidden: FeedContentItem = {
    ...item,
    previewAvailability: 'unavailable',
    previewPlayback: null,
    danmakuTimeline: null,
    videoDanmaku: null,
  }
  // Deleted and not set to undefined, because pickSettled copies every listed key that is present.
  delete hidden.homePreviewSource
  delete hidden.nextEpisodeId
  delete hidden.resumeEpisodePositionMs
  return hidden
}

/** The first row, with only what all rows say of it. */
function settle(item: FeedContentItem, chosen: FeedContentItem, rows: readonly FeedContentItem[]): FeedContentItem {
  // Fields that are named together stand or fall together: if the rows agree on the next episode
  // but not on the position in it, both are dropped. A single row agrees with itself.
  const isAgreed = (...fields: SettledField[]): boolean =>
    rows.every((row) => fields.every((field) => isEqual(row[field], chosen[field])))
  // The entry may fill in for disputed values only while it shows the same content as the chosen
  // row. Danmaku of another cut would not fit.
  const own = isSameContentItem(item, chosen) ? item : undefined
  const settled = { ...chosen }
  if (!isAgreed('danmakuTimeline', 'videoDanmaku')) {
    settled.danmakuTimeline = own?.danmakuTimeline ?? null
    settled.videoDanmaku = own?.videoDanmaku ?? null
  }
  if (!isAgreed('nextEpisodeId', 'resumeEpisodePositionMs')) {
    delete settled.nextEpisodeId
    delete settled.resumeEpisodePositionMs
  }
  // Unlike the danmaku, this falls back to the entry even if its content differs: rows with 3 and
  // 4 leave an entry at 9.
  if (!isAgreed('episodeCount')) settled.episodeCount = item.episodeCount
  if (!isAgreed('fullEpisodeDurationSeconds')) delete settled.fullEpisodeDurationSeconds
  if (!isAgreed('homePreviewSource')) delete settled.homePreviewSource
  if (!isAgreed('independentPreviewSummary')) {
    delete settled.independentPreviewSummary
    if (own?.independentPreviewSummary !== undefined) settled.independentPreviewSummary = own.independentPreviewSummary
  }
  return settled
}

/** The same record when nothing differs, so that nothing is drawn again. */
function takePlace(item: FeedContentItem, result: FeedContentItem): FeedContentItem {
  // Different content is taken over whole, apart from the four fields that tell where the entry
  // stands in the feed. Without them it would appear under the row's feedItemId.
  if (!isSameContentItem(item, result)) {
    const { feedItemId, originalIndex, contentOrdinal, positionReason } = item
    return { ...result, feedItemId, originalIndex, contentOrdinal, positionReason }
  }
  if (SETTLED_FIELDS.every((field) => isEqual(item[field], result[field]))) return item
  // The listed fields are cleared first, so that one which is absent from the result disappears.
  // With a spread alone its old value would stay.
  const kept = { ...item }
  for (const field of SETTLED_FIELDS) delete kept[field]
  return { ...kept, ...pickSettled(result) } as FeedContentItem
}

function pickSettled(item: FeedContentItem): Partial<FeedContentItem> {
  return Object.fromEntries(SETTLED_FIELDS.filter((field) => field in item).map((field) => [field, item[field]]))
}

/**
 * Compares the JSON text, so a missing field equals undefined but not null, and the order of keys
 * in a record counts.
 */
const isEqual = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other)
