/*
 * Fetches what the public may see of a live premiere and checks it before anybody uses it. The id
 * is tested first, then an anonymous request is sent, and the reply must fit the schema and name
 * the same premiere. Failures come back as a result with a status, so callers need no catch for
 * them.
 */
import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { loadConsumerApiClient } from '@/api/load-consumer-api-client'
import { decode, filledText } from '@/lib/decode'

/**
 * One to 160 letters, digits, underscores or hyphens. Dots, slashes and spaces are refused.
 */
const ID_PATTERN = /^[\w-]{1,160}$/

export const isPremiereLiveId = (text: unknown): text is string => typeof text === 'string' && ID_PATTERN.test(text)

/** A live link names its premiere and nothing else. */
export function premiereLiveIdFromQuery(query: Readonly<Record<string, unknown>>): string | null {
  // The id comes from a query of unknown values: one that is a list, for instance, is no string
  // and gives null.
  const { premiereId, ...others } = query
  return isPremiereLiveId(premiereId) && Object.keys(others).length === 0 ? premiereId : null
}

export const premiereLiveSharePath = (premiereId: string): string =>
  `/api/v1/premieres/${encodeURIComponent(premiereId)}/live-share`

/**
 * Only tested for being readable; the value stays a string.
 */
const instant = v.pipe(
  v.string(),
  v.check((text) => !Number.isNaN(Date.parse(text)), 'no instant'),
)
const common = {
  premiereId: v.string(),
  title: filledText('title'),
  serverNow: instant,
  nextChangeAt: v.nullable(instant),
}

/**
 * The state decides about the stream key: filled while live, null before and after. Once the state
 * is tested, the type of the key is known too.
 */
export const premiereLiveShareStatusSchema = v.variant('state', [
  v.object({ ...common, state: v.literal('live'), streamKey: filledText('streamKey') }),
  v.object({ ...common, state: v.picklist(['waiting', 'ended']), streamKey: v.null() }),
])

/** What anybody may know of a live premiere. */
export type PremiereLiveShareStatus = v.InferOutput<typeof premiereLiveShareStatusSchema>

/** `status` 0: no connection, or a reply that nobody can read. */
export type PremiereLiveShareResult = { ok: true; data: PremiereLiveShareStatus } | { ok: false; status: number }

export async function fetchPremiereLiveShare(
  premiereId: string,
  signal?: AbortSignal,
): Promise<PremiereLiveShareResult> {
  // Callers see the same status as for a premiere that the service doesn't find.
  if (!isPremiereLiveId(premiereId)) return { ok: false, status: 404 }
  try {
    const client = await loadConsumerApiClient()
    const options = { auth: 'anonymous', credentials: 'omit', signal } as const
    const status = decode(
      premiereLiveShareStatusSchema,
      (await client.request(premiereLiveSharePath(premiereId), options)).data,
    )
    // A valid reply about another premiere counts as unreadable.
    return status.premiereId === premiereId ? { ok: true, data: status } : { ok: false, status: 0 }
  } catch (error) {
    // Loading the client, the request and the decoding all end here when they fail. Without a
    // status in the error the result is 0.
    return { ok: false, status: failureFacts(error).status ?? 0 }
  }
}
