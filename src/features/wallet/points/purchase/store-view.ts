/*
 * Turns the state of the store offers into the texts and flags of the purchase page, without
 * changing anything.
 */
import { ApplePurchaseUnsettledError } from '../../app-store/purchase-errors'
import type { StoreOffersState } from './store-offers'

const LABELS = { query: '重新查询', pending: '查询购买结果', delivery: '查询积分到账' } as const

const UNNAMED = 'Apple 购买待确认。长时间未更新可到帮助与反馈联系客服。'
const TEST = 'Apple 沙盒测试，不会扣真实资金。'
const REAL = '通过 App Store 购买，价格以 Apple 确认页为准。'

/** What the purchase page says on an iPhone, and what its button does next. */
export function describeStorePurchase({ status, error, catalog, attempt, isUnread, retry }: StoreOffersState) {
  // The kind of a known attempt wins. An attempt that can't be read counts as 'query', so the page
  // offers to ask again.
  const openKind = attempt?.kind ?? (isUnread ? 'query' : undefined)
  const unsettled = openKind && new ApplePurchaseUnsettledError(openKind).message
  const fundsNote = catalog?.environment === 'Sandbox' ? TEST : REAL
  const isRetryUnread = retry?.isUnread === true
  const retryAvailable = status === 'failed' || isRetryUnread || openKind !== undefined
  function label(): string {
    if (isRetryUnread) return '重新读取订单'
    if (status === 'failed') return '重新加载积分包'
    return openKind ? LABELS[openKind] : '通过 App Store 购买'
  }
  // A refused retry disables the button only while nothing can be asked or loaded again: with a
  // refusal and a pending attempt it stays enabled and reads LABELS.pending.
  return {
    retryAvailable,
    ctaLabel: label(),
    submitDisabled: status === 'loading' || (!retryAvailable && Boolean(retry?.refusal)),
    errorMessage: error,
    /** Below the button. */
    paymentNote: (attempt && !attempt.transactionId ? UNNAMED : unsettled) ?? fundsNote,
  }
}
