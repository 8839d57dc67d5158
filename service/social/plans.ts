/*
 * Holds acts for later in world.plans, in place of people who have not signed in to answer by
 * hand. No timer runs: planAct stores an act with its due time, and the next passTime, such as the
 * one inTime makes before a handler, carries it out.
 */
import { findOpenRequest, isBlocked, settleRequest } from '../relationships'
import { signedIn, type Handler } from '../router'
import type { World } from '../world'
import { hasTrait } from './neighbourhood'
import { notifyOfFollow } from './notifications/notices'

const ANSWER_MS = 6_000
const FOLLOW_BACK_MS = 9_000

type SignedIn = Parameters<typeof signedIn>[0]

/** What people have decided to do happens as soon as somebody looks after its time has come. */
export function passTime(world: World): void {
  const due = world.plans.filter(({ dueAtMs }) => dueAtMs <= Date.now())
  // Due plans leave the list before they run, so one that throws is not tried again. They run in
  // the order they were planned, not by due time.
  world.plans = world.plans.filter((plan) => !due.includes(plan))
  for (const { act } of due) act()
}

export const inTime = (handler: SignedIn): Handler =>
  signedIn((call) => {
    passTime(call.world)
    return handler(call)
  })

/** Somebody who has signed in here answers by hand. */
export function planAct(world: World, userId: string, delayMs: number, act: () => void): void {
  if (!world.signedInOnce.has(userId)) world.plans.push({ dueAtMs: Date.now() + delayMs, act })
}

export function planAnswer(world: World, fromId: string, toId: string): void {
  if (hasTrait(toId, 'never-answers')) return
  planAct(world, toId, ANSWER_MS, () => {
    // Looked up only now, since the request may have been settled meanwhile.
    const request = findOpenRequest(world, fromId, toId)
    if (request) settleRequest(world, request, hasTrait(toId, 'declines') ? 'rejected' : 'accepted')
  })
}

/** Every other one does. */
export function planFollowBack(world: World, fanId: string, userId: string): void {
  // The last hex digit decides: an id ending in b (11) follows back, one ending in 4 does not.
  if (Number.parseInt(userId.slice(-1), 16) % 2 === 0) return
  planAct(world, userId, FOLLOW_BACK_MS, () => {
    if (isBlocked(world, fanId, userId)) return
    world.follows.add(`${userId} ${fanId}`)
    notifyOfFollow(world, userId, fanId)
  })
}
