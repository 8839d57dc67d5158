import { safeIdOrNull } from '@/lib/safe-id'

export interface FactRow {
  label: string
  value: string
}

/** The number that people tell the support: what was bought, and 18 digits. */
export const validOrderNo = (value: unknown): string | null =>
  typeof value === 'string' && /^(?:HP|PD|PT|GF|SP)\d{18}$/.test(value) ? value : null

/** The order that an address names; '' when it names none. */
export const orderIdFromQuery = (id?: string): string => safeIdOrNull(id) ?? ''

const UUID = /[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}/i
const DIGEST = /\b(?=\d*[a-f])(?:[\da-f]{64}|[\da-f]{40}|[\da-f]{32})\b/i

/** What a provider calls a payment. Ids and digests of our own never reach the screen. */
export function displayableReference(value: unknown): string | null {
  const text = typeof value === 'string' ? value.trim() : ''
  return text && !UUID.test(text) && !DIGEST.test(text) ? text : null
}

const ORDER_NO = '订单号'
export const HIDDEN_ORDER_ROW_LABELS: readonly string[] = [ORDER_NO, '关联版本', '支付单号', 'Provider 回执']

/** The rows that people may see. An order's number has to be one. */
export const filterOrderDetailRows = <Row extends FactRow>(rows: readonly Row[]): Row[] =>
  rows.filter(({ label, value }) => {
    if (displayableReference(value) === null) return false
    return label === ORDER_NO ? validOrderNo(value) !== null : !HIDDEN_ORDER_ROW_LABELS.includes(label)
  })
