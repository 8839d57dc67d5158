import * as v from 'valibot'
import { failureFacts, isWorthRetrying } from '@/api/api-client-error'
import { clearAccountClosureRecovery, getConsumerApiClient } from '@/api/consumer-auth'
import { accountFailure, type AccountFailure, type AccountResult } from './account-result'
import { checkCode, checkCooldown, checkNewPassword, checkPhone, phoneE164Of, weakPassword } from './credential-rules'
import { forgetResetToken, readResetToken, writeResetToken, type ResetProof } from './reset-token'
import { captureSignInService } from './sign-in-attempt'
import {
  decodeCurrentChallenge,
  passwordResetReceiptSchema,
  type PasswordResetReceipt,
  type SmsChallengeIssue,
} from './sign-in-decode'
import { mapSmsChallengeFailure } from './sign-in-failures'
import { forgetSentSmsCode, prepareOwnCodeNote, readSentSmsCode } from './sms-challenge'

/** Packs the code for the next page; nothing is sent. */
export async function verifyResetCode(
  phone: string,
  code: string,
  challengeId: string | undefined,
): Promise<AccountResult<{ resetToken: string }>> {
  const failure = checkPhone(phone) ?? checkCode(code)
  if (failure) return failure
  const challenge = challengeId?.trim()
  if (!challenge) return accountFailure('invalid_credentials', '验证码不正确')
  const resetToken = writeResetToken({ phoneE164: phoneE164Of(phone), challengeId: challenge, code: code.trim() })
  return { ok: true, data: { resetToken } }
}

/** Sets a new password without a sign-in. A success ends the session on this device. */
export async function resetPassword(
  resetToken: string,
  password: string,
  passwordAgain: string,
): Promise<AccountResult<PasswordResetReceipt>> {
  if (!resetToken.trim()) return proofExpired()
  const failure = checkNewPassword(password, passwordAgain)
  if (failure) return failure
  const proof = readResetToken(resetToken)
  if (!proof) return proofExpired()
  try {
    const handle = await captureSignInService(proof.phoneE164.slice('+86'.length))
    const { data } = await handle.request('/api/v1/auth/password/reset', {
      method: 'POST',
      auth: 'anonymous',
      body: JSON.stringify({ ...proof, password, passwordConfirm: passwordAgain }),
    })
    forgetSentSmsCode(proof.challengeId)
    const result = await finishReset(data)
    if (result.ok) forgetResetToken()
    return result
  } catch (error) {
    if (isCodeSpent(error)) return finishUnanswered(proof)
    if (isPasswordRefused(error)) return weakPassword()
    // A refused code stays refused; only a new one helps, and the user gets it on the page before.
    return isWorthRetrying(error) ? networkFailure() : proofExpired()
  }
}

/** The code is still good for another one. */
const isPasswordRefused = (error: unknown): boolean => failureFacts(error).serverCode === 'invalid_password'

const isCodeSpent = (error: unknown): boolean => failureFacts(error).serverCode === 'challenge_consumed'

/**
 * Only a new password spends this code. So one has taken effect, and its answer was lost: that of the try before, or of this one,
 * which the web view has then sent once more by itself.
 */
async function finishUnanswered({ challengeId }: ResetProof): Promise<AccountFailure> {
  forgetSentSmsCode(challengeId)
  await endSession()
  forgetResetToken()
  return accountFailure('form_failure', '上次提交的新密码已经生效，请用它登录')
}

function proofExpired(): AccountFailure {
  return accountFailure('missing_token', '验证已失效，请重新找回密码')
}

function networkFailure(): AccountFailure {
  return accountFailure('network', '网络异常，请稍后重试')
}

async function finishReset(reply: unknown): Promise<AccountResult<PasswordResetReceipt>> {
  const receipt = v.safeParse(passwordResetReceiptSchema, reply)
  if (!receipt.success) return accountFailure('network', '密码已重设，但未获得可核验回执')
  await endSession()
  return { ok: true, data: receipt.output }
}

/**
 * Clears session and token, and leaves the recovery of a closing account, which can't go on without that token. The service has
 * ended the session anyway; a token that stays behind is refused at the next start.
 */
const endSession = (): Promise<void> => clearAccountClosureRecovery().catch(() => undefined)

/** Sends a code to the signed-in person's phone. */
export async function sendCurrentPasswordResetCode(): Promise<AccountResult<SmsChallengeIssue>> {
  const failure = checkCooldown(readSentSmsCode('own_password')?.waitSeconds ?? 0)
  if (failure) return failure
  const noteSent = prepareOwnCodeNote('own_password')
  try {
    const path = '/api/v1/auth/password/reset/current-challenge'
    const { data } = await getConsumerApiClient().request(path, { method: 'POST' })
    const challenge = decodeCurrentChallenge(data)
    noteSent(challenge)
    return { ok: true, data: challenge }
  } catch (error) {
    return mapSmsChallengeFailure(error)
  }
}

/** Changes the signed-in person's password. A success ends the session on this device. */
export async function resetCurrentPassword(
  challengeId: string | undefined,
  code: string,
  password: string,
  passwordAgain: string,
): Promise<AccountResult<PasswordResetReceipt>> {
  if (!challengeId?.trim()) return accountFailure('missing_token', '请先获取短信验证码')
  const failure = checkCode(code) ?? checkNewPassword(password, passwordAgain)
  if (failure) return failure
  try {
    const { data } = await getConsumerApiClient().request('/api/v1/auth/password/reset/current', {
      method: 'POST',
      body: JSON.stringify({
        challengeId: challengeId.trim(),
        code: code.trim(),
        password,
        passwordConfirm: passwordAgain,
      }),
    })
    forgetSentSmsCode(challengeId.trim())
    return await finishReset(data)
  } catch (error) {
    if (isPasswordRefused(error)) return weakPassword()
    return isWorthRetrying(error) ? networkFailure() : accountFailure('invalid_credentials', '验证码不正确')
  }
}
