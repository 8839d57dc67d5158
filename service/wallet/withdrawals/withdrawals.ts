/*
 * Keeps withdrawals and works out their state and the balance afresh on each call. withdraw pushes
 * an entry once and nothing here changes it later: stateOf derives the state from the fate or the
 * age, and availableMinor takes the amounts that still count off the total earnings.
 */
import { randomUUID } from 'node:crypto'
import type { World } from '../../world'
import { fundsScopeOf } from '../finance'
import { totalEarnings } from './earnings'
import type { KeptWithdrawal, WithdrawalWish } from './kept-withdrawal'

const TAKES_MS = 20_000
/** More than this at once is looked at, and refused. */
const RISKY_MINOR = 150_000

/**
 * filter makes a new array, so sorting it leaves the kept list in its own order.
 */
export const ownWithdrawals = ({ finance }: World, ownerId: string): KeptWithdrawal[] =>
  finance.withdrawals.filter((one) => one.ownerId === ownerId).sort((one, other) => other.createdAtMs - one.createdAtMs)

/**
 * Without a fate, a withdrawal is submitted for 20 seconds and succeeded from then on.
 */
const stateOf = ({ fate, createdAtMs }: KeptWithdrawal): string =>
  fate ?? (Date.now() >= createdAtMs + TAKES_MS ? 'succeeded' : 'submitted')

/**
 * Submitted ones count too, so money under way can't be asked for twice. Failed and cancelled ones
 * give their amount back.
 */
const isTaken = (one: KeptWithdrawal): boolean => !one.refusal && !['failed', 'cancelled'].includes(stateOf(one))

/** What somebody has earned and hasn't asked for yet. */
export const availableMinor = (world: World, ownerId: string): number =>
  ownWithdrawals(world, ownerId)
    .filter(isTaken)
    .reduce((left, one) => left - one.amountMinor, totalEarnings(ownerId))

/**
 * The first reason that applies wins: 200,000 asked with 160,000 available is
 * insufficient_available, not risk_rejected. Exactly 150,000 passes if that much is available.
 */
function refuse(world: World, ownerId: string, wish: WithdrawalWish): KeptWithdrawal['refusal'] {
  if (wish.expectedFundsScope !== fundsScopeOf(world.finance)) return 'validation_error'
  if (wish.amountMinor < 100) return 'invalid_amount'
  if (wish.amountMinor > availableMinor(world, ownerId)) return 'insufficient_available'
  return wish.amountMinor > RISKY_MINOR ? 'risk_rejected' : undefined
}

/** The same request is the same withdrawal, and one that was refused stays so. */
export function withdraw(world: World, ownerId: string, wish: WithdrawalWish): KeptWithdrawal {
  const known = findRequest(world, ownerId, wish.clientRequestId)
  if (known) return known
  // refuse runs before the push, so a wish isn't taken off the balance that it is measured
  // against.
  const one: KeptWithdrawal = {
    ...wish,
    ownerId,
    withdrawalId: randomUUID(),
    createdAtMs: Date.now(),
    fundsScope: fundsScopeOf(world.finance),
    refusal: refuse(world, ownerId, wish),
  }
  world.finance.withdrawals.push(one)
  return one
}

export const findRequest = (world: World, ownerId: string, requestId: string): KeptWithdrawal | undefined =>
  ownWithdrawals(world, ownerId).find(({ clientRequestId }) => clientRequestId === requestId)

export function describeWithdrawal(one: KeptWithdrawal) {
  const { withdrawalId, clientRequestId, fundsScope, ownerId, amountMinor, destinationType, riskReasonCode } = one
  // Read once, so that state and providerReference agree even if the 20 seconds end meanwhile.
  const state = stateOf(one)
  return {
    withdrawalId,
    clientRequestId,
    fundsScope,
    ownerId,
    amountMinor,
    destinationType,
    state,
    createdAt: new Date(one.createdAtMs).toISOString(),
    ...(riskReasonCode && { riskReasonCode }),
    ...(state === 'succeeded' && { providerReference: `INT${one.createdAtMs}` }),
  }
}
