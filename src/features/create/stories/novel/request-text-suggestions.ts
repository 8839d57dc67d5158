/*
 * Orders text suggestions from a model and guards against paying twice for one wish. A request
 * first looks for an open order with the same wish, and otherwise makes one from a price quote.
 * The order is kept before it is sent and forgotten once its outcome is settled. While the outcome
 * stays open, the next equal request sends the same key, headers and body again. Answers and
 * refusals both come back as result objects.
 */
import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { newKey, sendOnce } from '@/api/send-once'
import { createKeptWords } from '@/features/account/kept-words'
import { decodeOrNull, readableEntries, textOrEmpty } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import {
  fetchModelQuote,
  modelBillingHeaders,
  modelQuoteSchema,
  reservedPointsOf,
  toastReservedPoints,
} from '../../billing/model-quote'
import { generationSceneOfAcknowledgement, WORK_FIELD_PATHS } from '../text-suggestion'

/**
 * Every field but `signal` is part of the wish by which an open order is found, so changing one
 * makes a new order with a new quote.
 */
export interface TextSuggestionsRequest {
  /** "novel-title", "drama-tags" …; any other kind names its scene itself. */
  kind: string
  /**
   * When given, it goes before the scene looked up from `kind`.
   */
  generationScene?: string
  signal?: AbortSignal
  /** The material that the suggestions are for. Anything newer is refused. */
  expectedSourceVersion?: string
  metadata?: object
  sourceAssetId?: string
  requireRealProvider?: boolean
}

const suggestionSchema = v.object({
  text: v.string(),
  reason: v.string(),
  disclosureMark: textOrEmpty,
})
/**
 * Entries that can't be read are dropped one by one; the answer fails only when none is left.
 */
const itemsSchema = v.pipe(readableEntries(suggestionSchema), v.nonEmpty())

export type TextSuggestion = v.InferOutput<typeof suggestionSchema>

export interface TextSuggestions {
  ok: true
  items: TextSuggestion[]
  /**
   * Passed on as it came, without a check, so a caller must compare it before relying on it.
   */
  sourceVersion: unknown
  disclosureMark?: string
}

export interface TextSuggestionsFailure {
  ok: false
  message: string
  /** There is no such service here, so there is no use in trying again. */
  blocked: boolean
  /** The material has changed since. */
  sourceConflict?: true
}

const TIMEOUT_MS = 60_000

/**
 * The body is kept as text, so a repeat sends exactly what was first agreed to, including the old
 * price limit.
 */
const orderSchema = v.object({
  key: v.string(),
  quote: v.nullable(modelQuoteSchema),
  headers: v.record(v.string(), v.string()),
  body: v.string(),
})
type SuggestionOrder = v.InferOutput<typeof orderSchema>

/** What may have been paid for, by what was asked for. It outlives the app. */
const openOrders = createKeptWords('text-suggestions', orderSchema)

async function makeOrder(request: TextSuggestionsRequest): Promise<SuggestionOrder> {
  const { kind, signal, generationScene = sceneOf(kind) } = request
  const quote = await fetchModelQuote('ai.text_suggestion', generationScene, signal)
  // `|| undefined` leaves empty text and `false` out of the JSON altogether. `metadata` and
  // `billingPolicyVersion` have fallbacks, `{}` and null, and so are sent even without a value.
  const body = JSON.stringify({
    kind,
    generationScene,
    quotedGenerationScene: generationSceneOfAcknowledgement(quote) || undefined,
    expectedSourceVersion: request.expectedSourceVersion || undefined,
    metadata: request.metadata ?? {},
    sourceAssetId: request.sourceAssetId || undefined,
    requireRealProvider: request.requireRealProvider || undefined,
    billingPolicyVersion: quote?.acknowledgement?.policyVersion ?? null,
    maximumPoints: reservedPointsOf(quote),
  })
  const headers = modelBillingHeaders(quote)
  return { key: newKey(headers['Idempotency-Key']), quote, headers, body }
}

/** Has a model think of names, summaries or tags, for points. An order whose answer was lost is sent again as it was. */
export async function requestTextSuggestions(
  request: TextSuggestionsRequest,
): Promise<TextSuggestions | TextSuggestionsFailure> {
  const { signal, ...wanted } = request
  if (signal?.aborted) return failed('已取消推荐')
  // The text depends on the order of the fields: the same values in another order are another
  // wish, and don't find the open order.
  const wish = JSON.stringify(wanted)
  const order = openOrders.read(wish) ?? (await makeOrder(request))
  // The quote may have taken a while. Stopping here leaves no order behind, as nothing has been
  // kept or sent yet.
  if (signal?.aborted) return failed('已取消推荐')
  const { key, quote, headers, body } = order
  toastReservedPoints(quote)
  // Must come before sending. If the app closed in between, the key would be lost and asking again
  // could cost points twice.
  openOrders.keep(order, wish)
  const options = { method: 'POST', headers, body, signal, timeoutMs: TIMEOUT_MS }
  const send = async () => (await getConsumerApiClient().request('/api/v1/ai/text-suggestions', options)).data
  const outcome = await sendOnce({ key, send })
  // An open outcome, such as a gateway timeout, means that the model may have done the work. Any
  // other outcome settles the order, and a later request starts afresh.
  if (outcome.kind !== 'open') openOrders.forget(wish)
  if (outcome.kind === 'done') return decodeSuggestions(outcome.data)
  return failureOf(outcome.error, Boolean(request.expectedSourceVersion))
}

/**
 * 'novel-title' gives 'story.title'; a kind that isn't listed gives undefined.
 */
const sceneOf = (kind: string): string | undefined =>
  Object.entries(WORK_FIELD_PATHS).find(([name]) => name === kind)?.[1]

function decodeSuggestions(data: unknown): TextSuggestions | TextSuggestionsFailure {
  const { items, sourceVersion, disclosureMark } = isObjectRecord(data) ? data : {}
  const suggestions = decodeOrNull(itemsSchema, items)
  if (!suggestions) return failed('text_suggestions_decode_failed')
  return {
    ok: true,
    items: suggestions,
    sourceVersion,
    ...(typeof disclosureMark === 'string' && { disclosureMark }),
  }
}

const failed = (message: string): TextSuggestionsFailure => ({ ok: false, message, blocked: false })

/**
 * A conflict is marked as one only when the caller named a version. Otherwise it is treated by its
 * status, or as a plain failure with its own message.
 */
function failureOf(error: unknown, isBoundToSource: boolean): TextSuggestionsFailure {
  const { serverCode, status } = failureFacts(error)
  if (isBoundToSource && serverCode === 'source_version_conflict') {
    return { ...failed('故事资料已更新，请重新读取后推荐'), sourceConflict: true }
  }
  if (status === 503) return { ...failed('AI 文案生成当前不可用'), blocked: true }
  return failed(error instanceof Error ? error.message : 'text_suggestions_failed')
}
