/*
 * Turns an unknown server value into a feed page: a checked header, the readable entries in the
 * order sent, and a list of what was wrong. The header is read first and throws on a fault. After
 * that each entry is decoded on its own, and its faults go through a `report` callback bound to
 * its index. An entry can be reported and still be kept, so issues and items don't add up to the
 * number sent.
 */
import { isZonedInstant } from '@/lib/date-time'
import { isObjectRecord } from '@/lib/object-record'
import { decodeFeedAdItem, decodeFeedContentItem, isOpaqueFeedId, type FeedItem } from './feed-item'
import { isWholeNumber } from './field-checks'

export interface FeedPageHeader {
  /** Null on the last page. */
  nextCursor: string | null
  asOf: string
  total: number
  /** How many entries were sent, readable or not. */
  sourceItemCount: number
}

/**
 * The keys are the issue codes themselves, since the type of `code` is derived from them; a new
 * code needs its message here.
 */
const ISSUE_MESSAGES = {
  invalid_feed_item: 'feed item is invalid',
  invalid_content_item: 'content feed item is invalid',
  invalid_ad_item: 'ad feed item is invalid',
  duplicate_feed_item_id: 'feed item identity is duplicated',
  unknown_item_type: 'feed item type is unsupported',
  invalid_playback_descriptor: 'playback descriptor is unavailable',
} as const

export interface FeedDecodeIssue {
  index: number
  path: string
  code: keyof typeof ISSUE_MESSAGES
  itemType?: FeedItem['itemType']
  feedItemId?: string
  message: string
}

export interface FeedEnvelope {
  envelope: FeedPageHeader
  items: FeedItem[]
  decodeIssues: FeedDecodeIssue[]
}

/**
 * A class of its own lets a caller tell a broken page from other errors.
 */
export class FeedEnvelopeDecodeError extends Error {
  override readonly name = 'FeedEnvelopeDecodeError'
}

/** An entry that can't be read costs that entry; only a broken header costs the page. */
export function decodeFeedEnvelope(value: unknown): FeedEnvelope {
  const { entries, envelope } = readHeader(value)
  const items: FeedItem[] = []
  const decodeIssues: FeedDecodeIssue[] = []
  const takenIds = new Set<string>()

  entries.forEach((raw, index) => {
    const report = (code: FeedDecodeIssue['code'], itemType?: FeedItem['itemType']): void => {
      // The id is read from the raw entry because an issue may concern one that never decoded; an
      // id of the wrong form is left out.
      const feedItemId = isObjectRecord(raw) && isOpaqueFeedId(raw.feedItemId) ? raw.feedItemId : undefined
      const known = { ...(itemType && { itemType }), ...(feedItemId && { feedItemId }) }
      decodeIssues.push({ index, path: `items[${index}]`, code, ...known, message: ISSUE_MESSAGES[code] })
    }
    const item = decodeEntry(raw, report)
    // Checked after decoding, so an unreadable entry doesn't claim its id and a later readable one
    // with the same id is kept. A repeated entry with a bad preview yields two issues.
    if (item && takenIds.has(item.feedItemId)) return report('duplicate_feed_item_id', item.itemType)
    if (!item) return
    takenIds.add(item.feedItemId)
    items.push(item)
  })
  return { envelope, items, decodeIssues }
}

function decodeEntry(
  raw: unknown,
  report: (code: FeedDecodeIssue['code'], itemType?: FeedItem['itemType']) => void,
): FeedItem | undefined {
  if (!isObjectRecord(raw)) {
    report('invalid_feed_item')
    return undefined
  }
  const { itemType } = raw
  if (itemType !== 'content' && itemType !== 'ad') {
    report('unknown_item_type')
    return undefined
  }
  try {
    if (itemType === 'ad') return decodeFeedAdItem(raw)
    // This reports without giving up the entry: the decoder goes on and returns it with a null
    // preview.
    return decodeFeedContentItem(raw, () => report('invalid_playback_descriptor', 'content'))
  } catch {
    // Any error from a decoder ends here, which keeps one bad entry from stopping the loop over
    // the others.
    report(itemType === 'ad' ? 'invalid_ad_item' : 'invalid_content_item', itemType)
    return undefined
  }
}

function readHeader(value: unknown): { entries: unknown[]; envelope: FeedPageHeader } {
  // Builds the error without throwing it, so that `throw` stands at each check and TypeScript
  // narrows the field's type for the lines below.
  const fail = (message: string): Error => new FeedEnvelopeDecodeError(`feed envelope ${message}`)
  if (!isObjectRecord(value)) throw fail('must be an object')
  const { items, nextCursor, asOf, total } = value
  if (!Array.isArray(items)) throw fail('items must be an array')
  // An empty string is refused because null alone stands for the last page.
  if (nextCursor !== null && (typeof nextCursor !== 'string' || !nextCursor)) {
    throw fail('nextCursor must be a string or null')
  }
  if (!isZonedInstant(asOf)) throw fail('asOf must include a timezone')
  if (!isWholeNumber(total, 0)) throw fail('total must be a non-negative integer')
  // The length is taken before any entry is decoded, so it counts unreadable ones too.
  return { entries: items, envelope: { nextCursor, asOf, total, sourceItemCount: items.length } }
}
