/*
 * Reads an author's own premieres and the link with which supporters are called for one of them.
 * Replies go through schemas that also reshape them, so pages get `id`, `status` and `remain`
 * instead of the server's fields. The two readers differ in strictness: the list falls back to an
 * empty page, while a support link that can't be decoded is a failure. Errors thrown by a request
 * become failures through `callFailure`, each with its own fallback code.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import {
  decodeOrNull,
  filled,
  filledTrimmed,
  lenient,
  lenientOrNull,
  listOrEmpty,
  nonEmpty,
  textOrEmpty,
  wholeNumber,
  wordOr,
} from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { PREMIERE_STATES, premierePath } from '../wire-rules'
import { applicationFailure, callFailure, type ApplicationResult } from './application-result'
import { sampleSupportLink } from './preview-samples'

/**
 * For numbers a page can do without: undefined stands for one that is missing, and the transform
 * of `pageSchema` fills it in.
 */
const numberOrNone = lenient(v.number())

/**
 * An item needs its id and a numeric `assistThreshold`, since `threshold` and `remain` come from
 * it; a missing or odd `assistCount` counts as 0. With 48 of 60 supporters `remain` is 12, and
 * with 70 of 60 it stays at 0 instead of going negative. `dramaTitle` wins over `title`, and
 * `dramaId` is left off altogether when there is none.
 */
const premiereSchema = v.pipe(
  v.object({
    premiereId: nonEmpty,
    state: wordOr(PREMIERE_STATES, 'unknown'),
    ruleSnapshot: v.object({ assistThreshold: v.number() }),
    dramaId: lenient(filled),
    dramaTitle: lenient(filledTrimmed),
    title: lenient(filledTrimmed),
    slotLabel: textOrEmpty,
    deadlineAt: textOrEmpty,
    assistCount: v.fallback(v.optional(v.number(), 0), 0),
    cancelReason: lenient(filledTrimmed),
    reservationCount: lenient(wholeNumber),
  }),
  v.transform(({ premiereId, state, dramaId, dramaTitle, title, ...premiere }) => ({
    id: premiereId,
    ...(dramaId && { dramaId }),
    dramaTitle: dramaTitle ?? title ?? '',
    status: state,
    slotLabel: premiere.slotLabel,
    deadlineAt: premiere.deadlineAt,
    assistCount: premiere.assistCount,
    threshold: premiere.ruleSnapshot.assistThreshold,
    remain: Math.max(0, premiere.ruleSnapshot.assistThreshold - premiere.assistCount),
    cancelReason: premiere.cancelReason ?? null,
    watchReserveCount: premiere.reservationCount ?? null,
  })),
)

/** A premiere of one's own drama. */
export type MyPremiereItem = v.InferOutput<typeof premiereSchema>

/**
 * Missing totals are taken from the items that were read: three items without `total` or `facets`
 * give a total of 3, `all` 3, and 0 for `booking` and `scheduled`. A given 0 is kept, as the
 * defaults step in for undefined alone.
 */
const pageSchema = v.pipe(
  v.object({
    items: listOrEmpty(premiereSchema),
    total: numberOrNone,
    facets: lenient(v.object({ all: numberOrNone, booking: numberOrNone, scheduled: numberOrNone })),
  }),
  v.transform(({ items, total = items.length, facets }) => ({
    items,
    total,
    facets: { all: facets?.all ?? items.length, booking: facets?.booking ?? 0, scheduled: facets?.scheduled ?? 0 },
  })),
)

export type MyPremieresPage = v.InferOutput<typeof pageSchema>

/** Never fails: what can't be read is left out. */
export const decodeMyPremieresPage = (reply: unknown): MyPremieresPage => v.parse(v.fallback(pageSchema, EMPTY), reply)
/**
 * It takes the place of the transformed result, so it must have the shape that `pageSchema` gives,
 * not the one it reads. It may stand below its user because it is read when a reply is decoded,
 * after the module has loaded.
 */
const EMPTY = { items: [], total: 0, facets: { all: 0, booking: 0, scheduled: 0 } }

export async function fetchMyPremieres(
  status = 'all',
  signal?: AbortSignal,
): Promise<ApplicationResult<MyPremieresPage>> {
  try {
    const { data } = await getConsumerApiClient().request(withQuery('/api/v1/premieres', { status }), { signal })
    return { ok: true, data: decodeMyPremieresPage(data) }
  } catch (error) {
    return callFailure(error, 'premiere_list_failed')
  }
}

/**
 * All but `assistCount` and `goldenQuote` is required with its exact type: a `threshold` of '60'
 * as text makes the whole link unreadable.
 */
const supportLinkSchema = v.object({
  premiereId: v.string(),
  inviterName: v.string(),
  dramaTitle: v.string(),
  slotLabel: v.string(),
  deadlineAt: v.string(),
  expiresAt: v.string(),
  threshold: v.number(),
  assistCount: lenientOrNull(v.number()),
  goldenQuote: textOrEmpty,
})
/** What an author's call for supporters says. */
export type SupportLink = Readonly<v.InferOutput<typeof supportLinkSchema>>

export async function fetchSupportLink(options: {
  premiereId: string
  visualSeed?: boolean
  signal?: AbortSignal
}): Promise<ApplicationResult<SupportLink>> {
  const { visualSeed, signal } = options
  const premiereId = options.premiereId.trim()
  // Comes before the preview, so even a sample needs an id.
  if (!premiereId) return applicationFailure('invalid', 'premiere_id_required')
  if (visualSeed) return { ok: true, data: sampleSupportLink(premiereId) }
  try {
    const { data } = await getConsumerApiClient().request(premierePath(premiereId, 'support-link'), { signal })
    const link = decodeOrNull(supportLinkSchema, data)
    return link ? { ok: true, data: link } : applicationFailure('decode', 'support_link_decode_failed')
  } catch (error) {
    return callFailure(error, 'support_link_failed')
  }
}
