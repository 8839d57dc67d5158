interface ProductionStateRow {
  label: string
  /** The colour of its tag. */
  tone: 'success' | 'pending' | 'neutral'
  /**
   * Until it is "paid", its buyer can pay or cancel it. "filmed": the work has begun, or is done. "over": nothing is filmed for it,
   * and nobody can pay it any more.
   */
  phase: 'unpaid' | 'paid' | 'filmed' | 'over'
}

/** How far the order for a film is. */
export const PRODUCTION_STATES = {
  awaiting_payment: { label: '待付款', tone: 'pending', phase: 'unpaid' },
  paid: { label: '已付款', tone: 'success', phase: 'paid' },
  accepted: { label: '已接单', tone: 'success', phase: 'paid' },
  in_production: { label: '制作中', tone: 'pending', phase: 'filmed' },
  delivered: { label: '已交付', tone: 'success', phase: 'filmed' },
  cancelled: { label: '已取消', tone: 'neutral', phase: 'over' },
  rejected: { label: '未接单', tone: 'neutral', phase: 'over' },
  refunded: { label: '已退款', tone: 'neutral', phase: 'over' },
  closed: { label: '已关闭', tone: 'neutral', phase: 'over' },
} as const satisfies Record<string, ProductionStateRow>

export type ProductionOrderState = keyof typeof PRODUCTION_STATES
const ROWS: ReadonlyMap<unknown, ProductionStateRow> = new Map(Object.entries(PRODUCTION_STATES))

/** Newer servers may say something that this version of the app doesn't know. */
const NEW_STATE = { label: '状态确认中', tone: 'neutral', phase: 'unknown' } as const
export const productionStateOf = (state: unknown): ProductionStateRow | typeof NEW_STATE => ROWS.get(state) ?? NEW_STATE

/** Its buyer has paid, or had nothing to pay, and gets the film. */
export const isProductionBought = (state: unknown): boolean =>
  ['paid', 'filmed'].includes(productionStateOf(state).phase)
