/*
 * Fetches and checks one page of a list that is read by cursor. The limit and the cursor are
 * checked before anything is sent, then the answer goes to the list's own decode function, which
 * can build on the general page decoder with a row reader and a key. Bad data is reported by
 * throwing through check, and guarded turns that into a coded result, so check belongs inside a
 * guarded call.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { isFilled } from '@/lib/text-values'
import { collectionErrorResult, type CollectionFailure } from './engagement-calls'
import { isMissing, type RawRecord } from './field-checks'
import { nonNegativeSafeIntOrNull } from './public-counts'

/** One page of a list that belongs to the viewer. */
export interface CursorPage<Item> {
  items: Item[]
  nextCursor: string | null
  asOf: string
  total: number
}

/** `message` is a code. */
export type CodedResult<Data> = { ok: true; data: Data } | { ok: false; message: string }

interface PageRules<Item> {
  /** What the codes of its failures begin with. */
  name: string
  /** What the page was asked for with. */
  cursor?: string | null
  readItem(item: RawRecord): Item
  keyOf(item: Item): string
}

/** Nobody else's rows belong into these lists. */
const FOREIGN_KEYS = ['actorId', 'userId', 'viewerId']
const LONGEST_CURSOR = 512

/**
 * Sets a failed check apart from other errors, which guarded passes on.
 */
class CodedError extends Error {}

/**
 * The assertion also narrows types, so after a call the compiler treats the tested condition as
 * true.
 */
export function check(isRight: boolean, code: string): asserts isRight {
  if (!isRight) throw new CodedError(code)
}

export function guarded<Data>(decode: () => Data): CodedResult<Data> {
  try {
    return { ok: true, data: decode() }
  } catch (error) {
    if (error instanceof CodedError) return { ok: false, message: error.message }
    throw error
  }
}

/** Nothing for a value that can't be a cursor; null is one. */
export function readCursor(value: unknown): string | null | undefined {
  if (value === null) return null
  // The length counts before trimming: 511 characters with two spaces around them make 513 and are
  // refused.
  return isFilled(value) && value.length <= LONGEST_CURSOR ? value.trim() : undefined
}

/**
 * Gives an empty text when no value is filled, so callers compare with '' and not with undefined.
 */
export const firstText = (...values: unknown[]): string => values.find(isFilled)?.trim() ?? ''
export const firstPresent = (...values: unknown[]): unknown => values.find((value) => !isMissing(value))
export const isDate = (value: unknown): value is string => typeof value === 'string' && !Number.isNaN(Date.parse(value))

/** One bad row costs the page, which can be asked for again. */
export function decodeCursorPage<Item>(value: unknown, rules: PageRules<Item>): CodedResult<CursorPage<Item>> {
  const { name, cursor, readItem, keyOf } = rules
  return guarded(() => {
    const rows = isObjectRecord(value) ? value.items : undefined
    check(isObjectRecord(value) && Array.isArray(rows), `${name}_missing_items`)
    const nextCursor = readCursor(value.nextCursor)
    const total = nonNegativeSafeIntOrNull(value.total)
    const { asOf } = value
    check(nextCursor !== undefined && isDate(asOf) && total !== null, `${name}_invalid_cursor_or_as_of`)
    // A page that names its own cursor as the next would be asked for again without end. The first
    // page is asked for without a cursor and skips this, and a null next cursor passes.
    check(!cursor || cursor.trim() !== nextCursor, `${name}_cursor_not_advanced`)
    const known = new Set<string>()
    const items = rows.map((row: unknown) => {
      // The mere presence of such a key counts, so a row with userId set to null is refused as
      // well.
      check(isObjectRecord(row) && !FOREIGN_KEYS.some((key) => key in row), `${name}_invalid_item`)
      const item = readItem(row)
      // Only catches a key that comes twice within this page. Rows that were on earlier pages are
      // not known here.
      check(!known.has(keyOf(item)), `${name}_invalid_item`)
      known.add(keyOf(item))
      return item
    })
    return { items, nextCursor, asOf, total }
  })
}

export interface CursorPageOptions {
  /** From 1 to 100. */
  limit?: number
  cursor?: string | null
}

interface PageCall<Item> {
  path: string
  /** What its messages call the list. */
  label: string
  filter: Readonly<Record<string, string | undefined>>
  decode(value: unknown, cursor?: string | null): CodedResult<CursorPage<Item>>
}

/** Reads one page, the latest rows first. */
export async function fetchCursorPage<Item>(
  { path, label, filter, decode }: PageCall<Item>,
  { limit = 20, cursor }: CursorPageOptions,
): Promise<{ ok: true; data: CursorPage<Item> } | CollectionFailure> {
  // These refusals come before any request. They can't be retried because the same input would
  // fail again.
  const refuse = (message: string): CollectionFailure => ({ ok: false, kind: 'invalid', message, retryable: false })
  if (!Number.isInteger(limit) || limit < 1 || limit > 100) return refuse(`${label}分页大小不合法`)
  // A cursor that was left out becomes null first, since undefined is the sign for an invalid one.
  if (readCursor(cursor ?? null) === undefined) return refuse(`${label}游标不合法`)
  try {
    // The filter is spread last, so it must not have a key named limit or cursor unless it is
    // meant to replace that value.
    const address = withQuery(path, { limit, cursor, ...filter })
    const page = decode((await getConsumerApiClient().request(address)).data, cursor)
    // The server did answer, but with a page that failed its checks. Another request may bring a
    // good one, hence retryable.
    return page.ok ? page : { ok: false, kind: 'unknown', message: page.message, retryable: true }
  } catch (error) {
    // Gets failed requests and also those errors of a decoder that guarded did not turn into a
    // code.
    return collectionErrorResult(error, `${label}加载结果未知，请重试`, label)
  }
}
