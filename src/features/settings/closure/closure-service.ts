import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import {
  clearAccountClosureRecovery,
  enterAccountClosureRecovery,
  getConsumerApiClient,
  hasPendingAccountClosure,
  requestConsumerClosureRecovery,
} from '@/api/consumer-auth'
import { readSessionOwner } from '@/features/account/session-currency'
import { mapSmsChallengeFailure } from '@/features/account/sign-in-failures'
import { markSigningOut } from '@/features/account/sign-out-flag'
import { forgetSentSmsCode, prepareOwnCodeNote } from '@/features/account/sms-challenge'
import { decodeOrNull, nonEmpty } from '@/lib/decode'
import { decodeAccountClosure, type AccountClosure, type AccountClosureState } from './account-closure'
import { closureFailure, mapClosureFailure, type ClosureFailure, type ClosureResult } from './closure-failures'

const PATH = '/api/v1/account-closure'

/** Pages say this in place of what only engineers understand. */
export const CLOSURE_FALLBACKS = {
  read: '注销状态获取失败，请重试',
  submit: '注销申请失败，请稍后重试',
  cancel: '取消注销失败，请稍后重试',
  code: '验证码暂时无法发送，请稍后重试',
} as const

/** A closure that can be read, and in the only state that the answer may have. */
function checkClosure(data: unknown, state?: AccountClosureState, otherwise = ''): ClosureResult<AccountClosure> {
  try {
    const closure = decodeAccountClosure(data)
    return state && closure.state !== state ? closureFailure('invalid', otherwise) : { ok: true, data: closure }
  } catch (error) {
    return closureFailure('invalid', error instanceof Error ? error.message : '')
  }
}

/** Call it before you ask. Somebody else who has signed in by the time of the answer stays signed in. */
function prepareToLeaveRecovery(): () => Promise<void> {
  const before = readSessionOwner()
  return async () => {
    const now = readSessionOwner()
    if (now && now !== before) return
    // A token that stays on the phone is looked at again at the next start, and does no harm.
    await clearAccountClosureRecovery().catch(() => undefined)
  }
}

/** After a lost answer: the closure, if the server holds it in this state all the same. */
async function findInState(state: AccountClosureState): Promise<ClosureResult<AccountClosure> | undefined> {
  try {
    const found = checkClosure((await requestConsumerClosureRecovery(PATH)).data, state)
    return found.ok ? found : undefined
  } catch {
    return undefined
  }
}

/** A browser has no token that opens a closure. It shows what the server said when its user asked to leave. */
let submittedHere: AccountClosure | undefined

/** Null: the account isn't being closed. Once a closure is over, its owner can sign in again. */
export async function fetchAccountClosure(): Promise<ClosureResult<AccountClosure | null>> {
  const isLeaving = hasPendingAccountClosure()
  if (isLeaving && submittedHere) return { ok: true, data: submittedHere }
  const leaveRecovery = prepareToLeaveRecovery()
  try {
    const reply = await (isLeaving ? requestConsumerClosureRecovery(PATH) : getConsumerApiClient().request(PATH))
    const result = checkClosure(reply.data)
    if (isLeaving && result.ok && result.data.state === 'cancelled') await leaveRecovery()
    return result
  } catch (error) {
    const isOver = isAbsence(error) || (isLeaving && failureFacts(error).status === 401)
    if (!isOver) return mapClosureFailure(error, CLOSURE_FALLBACKS.read)
    if (isLeaving) await leaveRecovery()
    return { ok: true, data: null }
  }
}

function isAbsence(error: unknown): boolean {
  const { status, serverCode = '' } = failureFacts(error)
  return status === undefined ? ['closure_not_found', 'not_found'].includes(serverCode.toLowerCase()) : status === 404
}

/** The app then holds no access any more, only the right to look after the closure. */
export async function submitAccountClosure(
  challengeId: string,
  code: string,
  reason = '',
): Promise<ClosureResult<AccountClosure>> {
  const wish = { challengeId: challengeId.trim(), code: code.trim(), reason: reason.trim() || null }
  if (!wish.challengeId || !/^\d{6}$/.test(wish.code)) {
    return closureFailure('invalid', '请获取并填写绑定手机号的验证码', false)
  }
  // Other calls may find out before the answer comes that the session is over.
  return markSigningOut(async () => {
    try {
      const { data } = await getConsumerApiClient().request(PATH, { method: 'POST', body: JSON.stringify(wish) })
      forgetSentSmsCode(wish.challengeId)
      const result = checkClosure(data, 'cooling_off', '注销申请回执状态异常，请刷新查看')
      if (result.ok) await enterAccountClosureRecovery()
      if (result.ok && !__PHONE__) submittedHere = result.data
      return result
    } catch (error) {
      const accepted = await findInState('cooling_off')
      if (!accepted) return mapClosureFailure(error, CLOSURE_FALLBACKS.submit)
      forgetSentSmsCode(wish.challengeId)
      await enterAccountClosureRecovery()
      return accepted
    }
  })
}

/** The account's owner then has to sign in again. */
export async function cancelAccountClosure(closureId: string): Promise<ClosureResult<AccountClosure>> {
  const id = closureId.trim()
  if (!id) return closureFailure('invalid', '注销申请不存在', false)
  const leaveRecovery = prepareToLeaveRecovery()
  let result: ClosureResult<AccountClosure>
  try {
    const body = JSON.stringify({ recoveryChallenge: `recovery:${id}` })
    const { data } = await requestConsumerClosureRecovery(`${PATH}/cancel`, body)
    result = checkClosure(data, 'cancelled', '取消注销回执状态异常，请刷新查看')
  } catch (error) {
    result = (await findInState('cancelled')) ?? mapClosureFailure(error, CLOSURE_FALLBACKS.cancel)
  }
  if (result.ok) await leaveRecovery()
  return result
}

const challengeSchema = v.object({
  challengeId: nonEmpty,
  /** The number that the code went to. */
  phoneMasked: nonEmpty,
  retryAfterSeconds: v.pipe(v.number(), v.finite()),
})
export type ClosureChallenge = v.InferOutput<typeof challengeSchema>

export async function requestClosureChallenge(): Promise<ClosureResult<ClosureChallenge>> {
  const noteSent = prepareOwnCodeNote('closure')
  try {
    const { data } = await getConsumerApiClient().request(`${PATH}/challenge`, { method: 'POST' })
    const challenge = decodeOrNull(challengeSchema, data)
    if (!challenge) return closureFailure('invalid', '验证码发送结果未确认，请稍后重试')
    noteSent({ ...challenge, cooldownSeconds: challenge.retryAfterSeconds })
    return { ok: true, data: challenge }
  } catch (error) {
    return mapChallengeFailure(error)
  }
}

function mapChallengeFailure(error: unknown): ClosureFailure {
  const status = failureFacts(error).status
  if (status === 404 || status === 405 || status === 503) {
    return closureFailure('rejected', '注销验证服务暂未开放，请稍后再试')
  }
  if (status !== 429) return mapClosureFailure(error, CLOSURE_FALLBACKS.code)
  // Asked for a moment ago, before the page was opened anew.
  const { message, retryAfterSeconds } = mapSmsChallengeFailure(error)
  return { ...closureFailure('rejected', message), ...(retryAfterSeconds && { retryAfterSeconds }) }
}
