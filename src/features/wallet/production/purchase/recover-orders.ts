import { failureFacts } from '@/api/api-client-error'
import { apiBaseUrl } from '@/api/service-runtime'
import { whileSame } from '@/lib/while-same'
import { findProductionOrderByIdempotencyKey, readProductionOrderStatus } from '../production-orders'
import {
  findProductionSubmission,
  removeProductionSubmission,
  type ProductionSubmission,
} from '../production-submissions'
import { isProductionOrderCancelled } from '../production-terms'
import type { PurchaseCore, StoryVersion } from './purchase-core'

const FOUND = '已找回上次提交的承制订单，请查看订单状态。'
const UNCLEAR = '上次提交的承制订单尚未查清，请重试查询。'
const GONE = '暂时无法访问这笔承制订单，请重试。'
const ONLY_TO_SEE = '支付环境暂不可用，可以查看原订单。'

const isRefused = (error: unknown): boolean => [401, 403].includes(failureFacts(error).status ?? 0)

export type OrderRecovery = ReturnType<typeof createOrderRecovery>

/**
 * Before anything is sold: has an earlier wish for the story come to an order? All answers are true when the page has to stop
 * there. They fail when it can't be read what was written down.
 */
export function createOrderRecovery(core: PurchaseCore, replacedOrderId: string) {
  const { state } = core
  let newest = 0
  const begin = (): (() => boolean) => {
    newest += 1
    return whileSame(core.capture(), () => newest)
  }

  /** Among the wishes for these funds. */
  async function recoverAt(key: string, { storyId, versionId }: StoryVersion): Promise<boolean> {
    const isCurrent = begin()
    const entry = findProductionSubmission(key, storyId, versionId)
    core.hold({ submission: entry ? { key, entry } : null, isUnresolved: entry !== undefined })
    if (!entry) {
      core.forgetFound()
      return false
    }
    try {
      const orderId = await findProductionOrderByIdempotencyKey(entry.idempotencyKey)
      if (!isCurrent()) return true
      core.forgetFound()
      core.hold({ isUnresolved: false })
      if (orderId === null) return false
      const isReplaced = orderId === replacedOrderId && (await isCancelled(orderId, isCurrent))
      if (!isCurrent() || isReplaced === null) return true
      if (isReplaced) {
        removeProductionSubmission(key, entry.idempotencyKey)
        core.hold({ submission: null })
        return false
      }
      standOn(orderId, entry)
    } catch (error) {
      if (!isCurrent()) return true
      if (isRefused(error)) core.startOver(GONE)
      else state.error = UNCLEAR
    }
    return true
  }

  /** Null when that can't be read. */
  async function isCancelled(orderId: string, isCurrent: () => boolean): Promise<boolean | null> {
    const order = await readProductionOrderStatus(orderId)
    if (order) return isProductionOrderCancelled(order)
    if (isCurrent()) {
      core.hold({ isUnresolved: true })
      state.error = '暂时无法核对原订单，请重试查询。'
    }
    return null
  }

  function standOn(id: string, { sourceVersionId }: ProductionSubmission): void {
    if (state.versionId && state.versionId !== sourceVersionId) core.select('', { keepsSubmission: true })
    core.hold({ id, isPending: true })
    state.error = FOUND
  }

  /** While nobody knows which funds are in use: among all wishes, and only to be looked at. */
  async function findAll(wanted: StoryVersion, isGone = false): Promise<boolean> {
    const isLatest = begin()
    const origin = apiBaseUrl()
    const entries = findEntries(wanted)
    if (entries.length === 0) {
      core.forgetFound()
      return false
    }
    if (isGone) core.removeSource(wanted.versionId)
    if (isGone || wanted.versionId !== state.versionId) {
      core.select('', { keepsFound: true })
      state.isRequestMissing = true
    }
    Object.assign(state, { quote: null, packageId: '', lookedUp: wanted })
    core.forgetOrder()
    const keys = entries.map(({ idempotencyKey }) => idempotencyKey)
    state.foundOrders = state.foundOrders.filter(({ idempotencyKey }) => keys.includes(idempotencyKey))
    state.error = state.foundOrders.length > 0 ? ONLY_TO_SEE : ''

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
    return (['real', 'sandbox'] as const).flatMap((fundsScope) => {
      const key = core.keyOf(fundsScope)
      const entry = key && findProductionSubmission(key, storyId, versionId)
      const isOwn = entry && entry.buyerId === core.buyerId() && entry.expectedFundsScope === fundsScope
      return isOwn ? [entry] : []
    })
  }

  function showFound({ idempotencyKey, expectedFundsScope }: ProductionSubmission, orderId: string | null): void {
    const others = state.foundOrders.filter((one) => one.idempotencyKey !== idempotencyKey)
    const found = orderId === null ? [] : [{ orderId, idempotencyKey, fundsScope: expectedFundsScope }]
    state.foundOrders = [...others, ...found].sort((one, other) => one.fundsScope.localeCompare(other.fundsScope))
  }

  function tellFound(isUncertain: boolean): void {
    if (state.foundOrders.length > 0) {
      state.error = isUncertain ? '有原订单的状态暂未核实，可以查看已找到的原订单。' : ONLY_TO_SEE
      return
    }
    if (!isUncertain) state.lookedUp = null
    state.error = isUncertain ? UNCLEAR : '暂未查到原订单，请稍后重试。'
  }

  return {
    recoverAt,
    findAll,
    async recover(wanted: StoryVersion): Promise<boolean> {
      if (!core.buyerId() || !wanted.versionId) return false
      const key = core.keyOf(state.capability.fundsScope)
      return key ? recoverAt(key, wanted) : findAll(wanted)
    },
  }
}
