import * as v from 'valibot'
import { isValidReceipt, referralReceiptSchema, type ReferralReceipt } from './referral-receipt'

const clickSchema = v.object({
  id: v.number(),
  /** When the invitation was tapped, by the phone's clock as all of these; 0 when nobody knows. */
  at: v.number(),
  /** Who invited; "" for a receipt that came in a link. */
  code: v.string(),
  /** A pending click that hasn't been answered by then has failed. */
  deadline: v.number(),
  status: v.picklist(['pending', 'valid', 'failed']),
  receipt: v.optional(referralReceiptSchema),
})

const stateSchema = v.object({
  sequence: v.number(),
  /** Clicks from before the last sign-in no longer count. */
  closedAt: v.number(),
  clicks: v.array(clickSchema),
  used: v.array(referralReceiptSchema),
})

export type ReferralClick = v.InferOutput<typeof clickSchema>
export type ReferralState = v.InferOutput<typeof stateSchema>

const emptyReferralState = (): ReferralState => ({ sequence: 0, closedAt: 0, clicks: [], used: [] })

/** Older versions kept a single receipt, with a mark once it was used. */
export function readReferralState(stored: unknown): ReferralState {
  const state = v.safeParse(stateSchema, stored)
  if (state.success) return state.output
  const older = v.safeParse(v.object({ receipt: v.unknown(), used: v.optional(v.unknown()) }), stored)
  const receipt = older.success ? older.output.receipt : undefined
  if (!older.success || !isValidReceipt(receipt)) return emptyReferralState()
  if (older.output.used) return { ...emptyReferralState(), used: [receipt] }
  const click: ReferralClick = { id: 0, at: 0, code: '', deadline: 0, status: 'valid', receipt }
  return { ...emptyReferralState(), clicks: [click] }
}

export const compareReferralClicks = (one: ReferralClick, other: ReferralClick): number =>
  one.at - other.at || one.id - other.id

export const latestReferralClick = (clicks: readonly ReferralClick[]): ReferralClick | undefined =>
  [...clicks].sort(compareReferralClicks).at(-1)

export const latestValidReferralClick = (clicks: readonly ReferralClick[]): ReferralClick | undefined =>
  latestReferralClick(clicks.filter(({ status }) => status === 'valid'))

/** Done before every change: what can no longer decide anything is dropped. */
export function settleReferralClicks(state: ReferralState, now: number): ReferralState {
  const clicks = state.clicks.map((click) =>
    click.status === 'pending' && click.deadline <= now ? { ...click, status: 'failed' as const } : click,
  )
  const latest = latestReferralClick(clicks)
  const latestValid = latestValidReferralClick(clicks)
  const matters = (click: ReferralClick): boolean =>
    click === latest ||
    click === latestValid ||
    (click.status === 'pending' && (!latestValid || compareReferralClicks(click, latestValid) > 0))
  return {
    ...state,
    // It was closed by a clock that was ahead.
    closedAt: Math.min(state.closedAt, now),
    clicks: clicks.filter(matters),
    used: state.used.filter((receipt) => isValidReceipt(receipt)),
  }
}

export const validReceiptOf = (click: ReferralClick | undefined): ReferralReceipt | undefined =>
  isValidReceipt(click?.receipt) ? click.receipt : undefined
