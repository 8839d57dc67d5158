import { failureFacts } from '@/api/api-client-error'
import { apiBaseUrl } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { whileSame } from '@/lib/while-same'
import type { FundsScope } from '../../payments/payment-record'
import { findOrderEnd } from '../order-end'
import { findProductionOrderByIdempotencyKey } from '../production-orders'
import {
  findProductionSubmission,
  ownSubmissionKey,
  removeProductionSubmission,
  saveProductionSubmission,
  type ProductionSubmission,
} from '../production-submissions'
import type { PurchaseCore } from './purchase-core'
import type { PurchaseOf, StoryVersion } from './purchase-record'

const FOUND = '已找回上次提交的承制订单，请查看订单状态。'
const UNCLEAR = '上次提交的承制订单尚未查清，请重试查询。'
const GONE = '暂时无法访问这笔承制订单，请重试。'
const ONLY_TO_SEE = '支付环境暂不可用，可以查看原订单。'

const isRefused = (error: unknown): boolean => [401, 403].includes(failureFacts(error).status ?? 0)

export type OrderRecovery = ReturnType<typeof createOrderRecovery>

/**
 * Keeps the buyer's wish, and finds the order that an earlier one has led to. `recover`, `recoverAt` and `findAll` answer true
 * when the page shows such an order, or why it couldn't look for one: nothing may be sold then. They fail when the phone's notes
 * can't be read.
 */
export function createOrderRecovery(core: PurchaseCore, replacedOrderId: string) {
  const state: PurchaseOf<'wish' | 'lookedUp' | 'foundOrders'> = core.state
  let newest = 0
  /** Of the last order, until its buyer has been told. */
  let lastEnd = ''
  const begin = (): (() => boolean) => {
    newest += 1
    return whileSame(core.capture(), () => newest)
  }

  function forgetFound(): void {
    state.lookedUp = null
    state.foundOrders = []
  }

  /** It has led to no order, or to one that is over. */
  function forgetWish(): void {
    if (state.wish) removeProductionSubmission(state.wish.key, state.wish.entry.idempotencyKey)
    state.wish = null
  }

  /** Looks for the wish among those that `key` names, and asks the server for its order. */
  async function recoverAt(key: string, { storyId, versionId }: StoryVersion): Promise<boolean> {
    const isCurrent = begin()
    const entry = findProductionSubmission(key, storyId, versionId)
    state.wish = entry ? { key, entry, isUnresolved: true } : null
    if (!entry) {
      forgetFound()
      return false
    }
    try {
      const orderId = await findProductionOrderByIdempotencyKey(entry.idempotencyKey)
      if (!isCurrent()) return true
      forgetFound()
      const end = orderId === null ? null : await findOrderEnd(orderId)
      if (!isCurrent()) return true
      const isReplaced = orderId !== null && orderId === replacedOrderId
      if (isReplaced && end?.kind === 'unread') {
        core.warn('暂时无法核对原订单，请重试查询。')
        return true
      }
      state.wish = { key, entry, isUnresolved: false }
      if (orderId === null) return false
      if (end?.kind === 'over') {
        forgetWish()
        // Its buyer has just cancelled the replaced one.
        if (!isReplaced) lastEnd = `上次的承制订单${end.label}。`
        return false
      }
      if (end?.kind === 'paid') core.holdFilm({ orderId, label: `视频${end.label}` })
      else holdFound(orderId, entry)
    } catch (error) {
      if (!isCurrent()) return true
      if (isRefused(error)) core.startOver(GONE)
      else core.warn(UNCLEAR)
    }
    return true
  }

  function holdFound(orderId: string, { sourceVersionId }: ProductionSubmission): void {
    if (state.versionId !== null && state.versionId !== sourceVersionId) core.select(null, { keepsWish: true })
    core.holdEarlier(orderId, FOUND)
  }

  /** While it isn't known whether real or test funds are in use: looks among the wishes for both. Their orders can only be read. */
  async function findAll(wanted: StoryVersion, isGone = false): Promise<boolean> {
    const isLatest = begin()
    const origin = apiBaseUrl()
    const entries = findEntries(wanted)
    if (entries.length === 0) {
      forgetFound()
      return false
    }
    if (isGone) core.removeVersion(wanted.versionId)
    if (wanted.versionId !== state.versionId) core.offerOthers()
    core.dropQuote()
    core.forgetOrder()
    const keys = entries.map(({ idempotencyKey }) => idempotencyKey)
    state.lookedUp = wanted
    state.foundOrders = state.foundOrders.filter(({ idempotencyKey }) => keys.includes(idempotencyKey))
    if (state.foundOrders.length > 0) core.warn(ONLY_TO_SEE)
    else core.clearNotice()

    let isLost = false
    let isUncertain = false
    const isCurrent = (): boolean => isLatest() && !isLost && apiBaseUrl() === origin
    await Promise.all(
      entries.map(async (entry) => {
        try {
          const orderId = await findProductionOrderByIdempotencyKey(entry.idempotencyKey)
          if (isCurrent()) showFound(entry, orderId)
        } catch (error) {
          if (!isCurrent()) return
          isLost = isRefused(error)
          if (isLost) core.startOver(GONE)
          else isUncertain = true
        }
      }),
    )
    if (isCurrent()) tellFound(isUncertain)
    return true
  }

  function findEntries({ storyId, versionId }: StoryVersion): ProductionSubmission[] {
    const buyerId = getConsumerLoginIdentity()?.userId
    return (['real', 'sandbox'] as const).flatMap((fundsScope) => {
      const key = ownSubmissionKey(fundsScope)
      const entry = key && findProductionSubmission(key, storyId, versionId)
      return entry && entry.buyerId === buyerId && entry.expectedFundsScope === fundsScope ? [entry] : []
    })
  }

  function showFound({ idempotencyKey, expectedFundsScope }: ProductionSubmission, orderId: string | null): void {
    const others = state.foundOrders.filter((one) => one.idempotencyKey !== idempotencyKey)
    const found = orderId === null ? [] : [{ orderId, idempotencyKey, fundsScope: expectedFundsScope }]
    state.foundOrders = [...others, ...found].sort((one, other) => one.fundsScope.localeCompare(other.fundsScope))
  }

  function tellFound(isUncertain: boolean): void {
    if (state.foundOrders.length > 0) {
      return core.warn(isUncertain ? '有原订单的状态暂未核实，可以查看已找到的原订单。' : ONLY_TO_SEE)
    }
    if (!isUncertain) state.lookedUp = null
    core.warn(isUncertain ? UNCLEAR : '暂未查到原订单，请稍后重试。')
  }

  return {
    recoverAt,
    findAll,
    async recover(wanted: StoryVersion): Promise<boolean> {
      const key = ownSubmissionKey(state.capability.fundsScope)
      return key ? recoverAt(key, wanted) : findAll(wanted)
    },
    forgetFound,
    /** What became of the last order; '' when there is nothing to tell. */
    takeLastEnd(): string {
      const text = lastEnd
      lastEnd = ''
      return text
    },
    /** It is known now which funds are in use. */
    keepFoundIn(fundsScope: FundsScope): void {
      state.foundOrders = state.foundOrders.filter((one) => one.fundsScope === fundsScope)
    },
    /** Stores `next` on the phone, and gives the wish that counts: an earlier one for this story stays, unless it is `replaced`. */
    noteWish(key: string, next: ProductionSubmission, replaced?: ProductionSubmission): ProductionSubmission {
      const entry = saveProductionSubmission(key, next, replaced?.idempotencyKey)
      state.wish = { key, entry, isUnresolved: false }
      return entry
    },
    forgetWish,
  }
}
