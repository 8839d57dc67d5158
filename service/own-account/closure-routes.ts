/*
 * Lets people ask for their account to be closed and, while the wait runs, look at that request or
 * call it off. The challenge route sends a code to the account's phone, and the closing route uses
 * it, stores a closure in the person's settings and empties the access tokens of all their
 * sessions. From then on the reading and cancelling routes are reached with a refresh token in a
 * header of its own. The tool at the end sets a closure's state by hand, for development.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { readText } from '../auth'
import { describeChallenge, sendCode, useCode } from '../challenges'
import { findSamplePerson, type Person } from '../people'
import { checked } from '../promo/checked'
import { Refusal, success } from '../replies'
import { signedIn, type Call, type Routes } from '../router'
import { findRefreshable, findSession, settledClosure } from '../sessions'
import { settingsOf, type Closure } from './account-settings'

/**
 * Seven days, 604,800,000 ms, counted from the moment the closure is stored.
 */
const COOLING_OFF_MS = 7 * 24 * 3_600_000
/**
 * Sending and using the code must name the same purpose, so both take it from here.
 */
const PURPOSE = 'account_closure'
const PATH = '/api/v1/account-closure'

/** Somebody who is leaving has no access any more, but their refresh token still opens their closure. */
function findLeaver({ world, request }: Call): Person {
  // With the recovery header, the token in it decides alone, and the request's usual sign-in isn't
  // looked at.
  const token = request.headers.get('x-account-closure-recovery') ?? undefined
  const session = token ? findRefreshable(world, token) : findSession(world, request)
  const account = session && world.accounts.get(session.userId)
  if (!account) throw new Refusal(401, 'unauthorized', '请先登录')
  return account
}

/**
 * Adds to the stored closure what follows from its state. Cooling_off gives blocked true and
 * anonymized false, completed gives true for both, and cancelled gives false for both.
 */
const describe = (closure: Closure, userId: string) => ({
  ...closure,
  userId,
  policySnapshot: { policyVersionId: 'closure-policy-1' },
  commercialCommandsBlocked: closure.state !== 'cancelled',
  piiAnonymized: closure.state === 'completed',
})

export const closureRoutes: Routes = {
  [`GET ${PATH}`]: (call) => {
    const { userId } = findLeaver(call)
    // Reading and cancelling both go through settledClosure, so they judge the same state.
    const closure = settledClosure(call.world, userId)
    const isRecovery = call.request.headers.has('x-account-closure-recovery')
    // Every app asks this at its start. A refusal would stand in the browser's console each time.
    if (!closure && isRecovery) return success(null)
    // After a new sign-in, a closure that was called off is gone.
    const isOver = closure?.state === 'cancelled' && !isRecovery
    // Without the recovery header, no closure and a cancelled one get the same 404. With the
    // header, a cancelled closure is still described.
    if (!closure || isOver) throw new Refusal(404, 'closure_not_found', '未找到注销申请')
    return success(describe(closure, userId))
  },
  [`POST ${PATH}/challenge`]: signedIn(({ world, account: { phone } }) => {
    const { challengeId, cooldownSeconds } = describeChallenge(sendCode(world, phone, PURPOSE, randomUUID()))
    // 13800010001 becomes 138****0001.
    const phoneMasked = phone.replace(/^(\d{3})\d{4}/, '$1****')
    return success({ challengeId, phoneMasked, retryAfterSeconds: cooldownSeconds })
  }),
  [`POST ${PATH}`]: signedIn(({ world, account: { phone, userId }, body }) => {
    // Comes before any write, so a refused code leaves settings and sessions as they were.
    useCode(world, { id: readText(body, 'challengeId'), code: readText(body, 'code'), phone, purpose: PURPOSE })
    const settings = settingsOf(world, userId)
    // Replaces any earlier closure under a new id, while the revision goes on counting: 1 for the
    // first, the old one plus 1 after that.
    settings.closure = {
      closureId: randomUUID(),
      state: 'cooling_off',
      blockedReason: null,
      coolingOffEndsAt: new Date(Date.now() + COOLING_OFF_MS).toISOString(),
      revision: (settings.closure?.revision ?? 0) + 1,
      reason: typeof body.reason === 'string' ? body.reason : null,
    }
    // Only the access tokens go. The sessions must stay, because findLeaver still looks up their
    // refresh tokens. The session that made this call is emptied too.
    for (const session of world.sessions.values()) if (session.userId === userId) session.accessTokens.clear()
    return success(describe(settings.closure, userId))
  }),
  [`POST ${PATH}/cancel`]: (call) => {
    const { userId } = findLeaver(call)
    const closure = settledClosure(call.world, userId)
    if (!closure) throw new Refusal(404, 'closure_not_found', '未找到注销申请')
    // The expected text is built from the closure's id, which the reading route returns, so text
    // made for an earlier closure no longer matches.
    if (call.body.recoveryChallenge !== `recovery:${closure.closureId}`) {
      throw new Refusal(400, 'recovery_challenge_failed', '取消注销验证未通过')
    }
    // A cancelled closure passes as well, so that a repeated call is answered like the first one.
    if (!['cooling_off', 'cancelled'].includes(closure.state)) throw new Refusal(409, 'cancel_not_allowed')
    // Only the first call changes anything: revision 1 becomes 2, and a repeat leaves it at 2.
    if (closure.state === 'cooling_off') Object.assign(closure, { state: 'cancelled', revision: closure.revision + 1 })
    return success(describe(closure, userId))
  },
}

/**
 * Unknown keys are refused. A missing blockedReason becomes null, so moving on from blocked also
 * clears the old reason.
 */
const orderSchema = v.strictObject({
  as: v.string(),
  state: v.picklist(['cooling_off', 'executing', 'completed', 'cancelled', 'blocked']),
  blockedReason: v.optional(v.nullable(v.string()), null),
})

/** How far a closure has come, without waiting a week. */
export const closureTools: Routes = {
  'POST /dev/account-closure': ({ world, body }) => {
    // The name is split off here, or it would be written into the closure below.
    const { as, ...change } = checked(orderSchema, body)
    // Takes a sign-in name or a display name. Whatever matches neither is used as a user id, which
    // reaches accounts made later.
    const { closure } = settingsOf(world, findSamplePerson(as)?.userId ?? as)
    if (!closure) throw new Refusal(404, 'closure_not_found', 'Nobody of this name is leaving')
    Object.assign(closure, change, { revision: closure.revision + 1 })
    return success(closure)
  },
}
