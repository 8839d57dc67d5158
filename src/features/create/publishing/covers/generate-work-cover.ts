import { getConsumerSession, guardConsumerRequest } from '@/api/consumer-auth'
import { assertConsumerScope, captureConsumerScope, type ConsumerServiceScope } from '@/api/service-runtime'
import { getAccountState } from '@/features/account/account-state'
import { fetchModelQuote, modelBillingHeaders, type ModelQuote } from '../../billing/model-quote'
import { coverFailure, coverRequestFailure, hasSucceeded } from './cover-answer'
import { COVER_QUOTE_TIMEOUT_MS } from './cover-failures'
import type { CoverPendingRequest } from './cover-pending'
import type { CoverOperationFailure, CoverOperationResult } from './cover-records'
import { mapCoverGenerationFailure } from './map-cover-generation-failure'
import { coverAddress, readWorkCover, sendCoverCall, type WorkCoverOwner } from './work-cover'

export interface GenerateCoverOrder extends WorkCoverOwner {
  /** Whether it may cost that much. Null: nobody knows beforehand. */
  askForPoints: (points: number | null) => Promise<boolean>
  idempotencyKey?: string
  /**
   * Called when the creator has agreed and before anything is sent: the place to note the request. Nothing is sent when
   * it throws.
   */
  beforeRequest?: (request: CoverPendingRequest) => void
}

/**
 * Lets a candidate be drawn, which costs points. Rejects only before anything is sent: when the app moves to another
 * service, or the creator hasn't agreed to the use of AI yet.
 */
export async function generateWorkCover(order: GenerateCoverOrder): Promise<CoverOperationResult> {
  const service = captureConsumerScope()
  if (!getConsumerSession().getAccessToken()) return coverFailure('请先登录', 'unauthenticated')
  if (!order.assetId) return coverFailure('缺少作品标识，无法生成封面', 'asset_not_found')
  const url = coverAddress(service, order, 'cover:generate')
  // The request itself asks again. By then a note of it would be left behind.
  await guardConsumerRequest(url, 'POST')
  const quote = await agreeOnPrice(order, service)
  assertConsumerScope(service)
  if ('ok' in quote) return quote
  const { 'Idempotency-Key': ownKey, ...billingHeaders } = modelBillingHeaders(quote)
  try {
    order.beforeRequest?.({ kind: 'legacy', billingHeaders })
  } catch {
    return generationFailure('cover_state_unavailable')
  }
  return draw(order, url, { ...billingHeaders, 'Idempotency-Key': order.idempotencyKey ?? ownKey })
}

async function agreeOnPrice(
  { realm, askForPoints }: GenerateCoverOrder,
  service: ConsumerServiceScope,
): Promise<ModelQuote | CoverOperationFailure> {
  const account = getAccountState()
  const generation = account.getSessionGeneration()
  const quote = await fetchModelQuote('ai.cover.generate', realm === 'drama' ? 'drama.cover' : 'story.cover')
  assertConsumerScope(service)
  if (!quote?.executable) {
    return coverFailure('暂时无法获取封面生成报价，请稍后重试或上传图片', 'cover_quote_unavailable')
  }
  const isAgreed = (await askForPoints(quote.reservedPoints)) && account.getSessionGeneration() === generation
  return isAgreed ? quote : generationFailure('cover_generation_cancelled')
}

async function draw(
  { realm }: WorkCoverOwner,
  url: string,
  headers: Readonly<Record<string, string>>,
): Promise<CoverOperationResult> {
  try {
    const answer = await sendCoverCall({ url, headers, timeoutMs: COVER_QUOTE_TIMEOUT_MS })
    if (answer && !hasSucceeded(answer)) return coverRequestFailure(answer)
    const result = readWorkCover(realm, answer?.data)
    return result.ok ? result : generationFailure('decode')
  } catch (error) {
    const isTimeout = error instanceof Error && /timeout|timed out/i.test(error.message)
    return generationFailure(isTimeout ? 'timeout' : 'network_error')
  }
}

const generationFailure = (code: string): CoverOperationFailure =>
  coverFailure(mapCoverGenerationFailure({ code }).message, code)
