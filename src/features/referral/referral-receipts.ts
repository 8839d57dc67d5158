/*
 * Keeps the tapped invitations of each environment and decides whose counts. Every write goes
 * through `change`, which reads the settled state, has one of the functions below work out the
 * next, and stores it. A capture writes twice, first a pending click and then its outcome; another
 * tap, a link or a sign-in may come in between, so the second write looks the click up again.
 * Waiting is done by polling that same state.
 */
import { PUBLIC_USER_ID_PATTERN } from '@/features/account/consumer-profile'
import type { EnvironmentName } from '@/lib/environments'
import { pause } from '@/lib/pause'
import { storage } from '@/platform/storage'
import { isValidReceipt, type ReferralReceipt } from './referral-receipt'
import {
  compareReferralClicks,
  latestReferralClick,
  latestValidReferralClick,
  readReferralState,
  validReceiptOf,
  settleReferralClicks,
  type ReferralClick,
  type ReferralState,
} from './referral-state'

/**
 * Stored with the click as a deadline, so it also holds for a click whose app was closed
 * meanwhile.
 */
const ANSWER_LIMIT_MS = 15_000
const WAIT_STEP_MS = 75

export type LatestReferral =
  | { status: 'none' | 'pending' }
  | { status: 'ready'; receipt: ReferralReceipt; inviter?: string }
  /** With a `clickId` the click can be tried again. */
  | { status: 'unavailable'; clickId?: number }

type Environment = EnvironmentName | null | undefined
/**
 * Must return a new state and leave the given one alone: it can share clicks with the one in
 * `memory`, which has to stay as it was when storing fails.
 */
type Change<T> = (state: ReferralState, now: number) => { state: ReferralState; result: T }

/** Whose invitation counts: the one that was tapped last and has been answered. */
export function createReferralReceipts(store: Pick<typeof storage, 'get' | 'set'> = storage) {
  // Filled by the first change that could be stored; until then each read goes to the store.
  const memory = new Map<string, ReferralState>()

  function read(environment: EnvironmentName): ReferralState {
    const known = memory.get(environment) ?? readReferralState(store.get(`lumo.referral.${environment}`))
    // Settled at every read, so an overdue click turns into a failed one without a timer.
    return settleReferralClicks(known, Date.now())
  }

  function change<T>(environment: EnvironmentName, decide: Change<T>): T {
    const { state, result } = decide(read(environment), Date.now())
    // First, so that a click which can't be kept isn't waited for either.
    store.set(`lumo.referral.${environment}`, state)
    memory.set(environment, state)
    return result
  }

  function latest(environment: Environment): LatestReferral {
    if (!environment) return { status: 'none' }
    try {
      const click = latestReferralClick(read(environment).clicks)
      if (!click) return { status: 'none' }
      if (click.status === 'pending') return { status: 'pending' }
      // A valid click may hold a receipt that has run out since. It is then reported as
      // unavailable.
      const receipt = click.status === 'valid' ? validReceiptOf(click) : undefined
      if (receipt) return { status: 'ready', receipt, ...(click.code && { inviter: click.code }) }
      // A click that came from a link has no code to ask with and so can't be tried again.
      return { status: 'unavailable', ...(click.code && { clickId: click.id }) }
    } catch {
      return { status: 'unavailable' }
    }
  }

  // Unlike `latest`, this looks past a failed click: with tap 1 valid and tap 2 failed, `latest`
  // says unavailable, while this still gives the receipt of tap 1. A pending click matters only if
  // it is newer than the valid one, since an older one couldn't replace it.
  function peek(environment: Environment): { pending: boolean; receipt?: ReferralReceipt } {
    if (!environment) return { pending: false }
    try {
      const { clicks } = read(environment)
      const valid = latestValidReferralClick(clicks)
      const pending = clicks.some(
        (click) => click.status === 'pending' && (!valid || compareReferralClicks(click, valid) > 0),
      )
      return { pending, receipt: validReceiptOf(valid) }
    } catch {
      return { pending: false }
    }
  }

  // Has no limit of its own. It relies on a pending click failing at its deadline, and a new tap
  // meanwhile prolongs the wait.
  async function until<T>(look: () => T, isPending: (seen: T) => boolean): Promise<T> {
    let seen = look()
    while (isPending(seen)) {
      await pause(WAIT_STEP_MS)
      seen = look()
    }
    return seen
  }

  return {
    latest,
    peek,
    waitLatest: (environment: Environment) =>
      until(
        () => latest(environment),
        ({ status }) => status === 'pending',
      ),
    ready: async (environment: Environment) =>
      (
        await until(
          () => peek(environment),
          ({ pending }) => pending,
        )
      ).receipt,

    /** Gives the receipt when this click is now the one that counts. */
    async capture(
      environment: Environment,
      code: string,
      fetchReceipt: (code: string, clickedAt: number) => Promise<unknown>,
      isActive: () => boolean,
      options: { clickedAt?: number; retryId?: number } = {},
    ): Promise<ReferralReceipt | undefined> {
      if (!environment || !isActive()) return undefined
      try {
        const click = change(environment, takeClick(code, options))
        if (!click) return undefined
        // A failed request becomes an empty answer, so the click is marked as failed now and not
        // only at its deadline.
        const answer = await fetchReceipt(click.code, click.at).catch(() => undefined)
        return change(environment, settleClick(click, answer, isActive))
      } catch {
        return undefined
      }
    },

    /** A receipt that came in a link never replaces a newer one, and counts once. */
    accept(environment: Environment, receipt: ReferralReceipt, isActive: () => boolean): boolean {
      if (!environment || !isActive() || !isValidReceipt(receipt)) return false
      try {
        return change(environment, acceptReceipt(receipt))
      } catch {
        return false
      }
    },

    /** Somebody has signed in: what was tapped before has served its purpose. */
    finish(environment: Environment): void {
      if (!environment) return
      try {
        // With the clicks gone, an answer still on its way finds nothing to settle. The receipt
        // that counted is remembered, so that a link can't bring it in again.
        change(environment, (state, now) => {
          const receipt = validReceiptOf(latestValidReferralClick(state.clicks))
          const used = receipt ? [...state.used, receipt] : state.used
          return { state: { ...state, clicks: [], used, closedAt: Math.max(now, state.closedAt) }, result: undefined }
        })
      } catch {
        // The server counts a receipt once anyway.
      }
    },
  }
}

function takeClick(
  code: string,
  { clickedAt, retryId }: { clickedAt?: number; retryId?: number },
): Change<ReferralClick | undefined> {
  return (state, now) => {
    const deadline = now + ANSWER_LIMIT_MS
    if (retryId !== undefined) {
      const last = latestReferralClick(state.clicks)
      // Only the last click can be retried, and only with a code, no request under way and no
      // receipt that still holds.
      const canRetry = last?.id === retryId && last.code && last.status !== 'pending' && !validReceiptOf(last)
      if (!last || !canRetry) return { state, result: undefined }
      // The id and the tap time stay, so a retry doesn't move the click ahead of others. The new
      // deadline tells its request from the earlier one.
      const click: ReferralClick = { ...last, status: 'pending', deadline, receipt: undefined }
      return { state: { ...state, clicks: state.clicks.map((one) => (one === last ? click : one)) }, result: click }
    }
    const at = clickedAt ?? now
    if (!PUBLIC_USER_ID_PATTERN.test(code) || at < state.closedAt) return { state, result: undefined }
    // The growing id also decides between two taps of the same millisecond: the later recorded one
    // wins.
    const click: ReferralClick = { id: state.sequence + 1, at, code, deadline, status: 'pending' }
    return { state: { ...state, sequence: click.id, clicks: [...state.clicks, click] }, result: click }
  }
}

/** An answer counts only for the very click that asked. */
function settleClick(
  asked: ReferralClick,
  answer: unknown,
  isActive: () => boolean,
): Change<ReferralReceipt | undefined> {
  return (state) => {
    // The deadline is compared because a retry keeps the id. A click made at 0 has the deadline
    // 15000; retried at 20000 it has 35000, and a late answer to the first request no longer fits.
    const click = state.clicks.find(({ id, status, deadline }) => {
      return id === asked.id && status === 'pending' && deadline === asked.deadline
    })
    if (!click) return { state, result: undefined }
    // Checked again after the request: if the caller's scope has ended meanwhile, even a good
    // answer makes the click fail.
    const receipt = isActive() && isValidReceipt(answer) ? { ...answer, clickedAt: click.at } : undefined
    const settled: ReferralClick = { ...click, status: receipt ? 'valid' : 'failed', receipt }
    const clicks = state.clicks.map((one) => (one === click ? settled : one))
    const counts = latestValidReferralClick(clicks) === settled
    return { state: { ...state, clicks }, result: counts ? receipt : undefined }
  }
}

function acceptReceipt(receipt: ReferralReceipt): Change<boolean> {
  return (state) => {
    // Without a tap time the receipt ranks at 0. It isn't refused as too old, but it gives way to
    // any click already marked as valid.
    const at = receipt.clickedAt ?? 0
    const isLate = receipt.clickedAt !== undefined && receipt.clickedAt < state.closedAt
    if (isLate || state.used.some(({ token }) => token === receipt.token)) return { state, result: false }
    const latest = latestValidReferralClick(state.clicks)
    // Opening the same link twice succeeds both times without adding a second click.
    if (latest?.receipt?.token === receipt.token) return { state, result: validReceiptOf(latest) !== undefined }
    if (latest && at <= latest.at) return { state, result: false }
    const id = state.sequence + 1
    // The deadline is looked at only while a click is pending, so 0 does no harm here.
    const click: ReferralClick = { id, at, code: '', deadline: 0, status: 'valid', receipt }
    return { state: { ...state, sequence: id, clicks: [...state.clicks, click] }, result: true }
  }
}

/**
 * Shared by the app, since a second instance on the same storage would keep its own `memory` and
 * miss changes made here.
 */
export const referralReceipts = createReferralReceipts()
