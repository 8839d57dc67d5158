/*
 * Makes the calls by which somebody moves an account to another phone number, and turns answers
 * and failures into account results. The order is fixed by what each step needs: a challenge for
 * the current number is traded with its code for a proof, and the change itself takes that proof
 * together with a challenge and code for the new number. The caller carries these values from step
 * to step, as nothing is kept here. Input that fails a check is answered without a request.
 */
import * as v from 'valibot'
import { failureFacts, isRefusal } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull, wholeNumber } from '@/lib/decode'
import { accountFailure, type AccountResult } from '../account-result'
import { checkCode, checkPhone, phoneE164Of } from '../credential-rules'
import type { SmsChallengeIssue } from '../sign-in-decode'
import { mapSmsChallengeFailure } from '../sign-in-failures'
import { forgetSentSmsCode, prepareOwnCodeNote, sendSmsCode } from '../sms-challenge'

const CHALLENGE = '/api/v1/auth/phone-change/current-challenge'
/**
 * Refuses text with outer spaces instead of trimming it: "abc " fails, and so does a lone space.
 */
const trimmed = v.pipe(
  v.string(),
  v.nonEmpty(),
  v.check((text) => text === text.trim()),
)

/**
 * Also used for answers that arrive but cannot be read, so this kind does not prove that nothing
 * was done.
 */
const networkFailure = (message = '网络异常，请稍后重试') => accountFailure('network', message)
const wrongCode = () => accountFailure('invalid_credentials', '验证码不正确')

/** Sends a code to the number that somebody has now. */
export async function sendCurrentPhoneCode(): Promise<AccountResult<{ challengeId: string }>> {
  const noteSent = prepareOwnCodeNote('own_phone')
  try {
    const { data } = await getConsumerApiClient().request(CHALLENGE, { method: 'POST' })
    const challenge = decodeOrNull(v.object({ challengeId: trimmed }), data)
    if (!challenge) return networkFailure('当前手机号验证码发送结果无效，请重试')
    // Reached only with a readable challenge; an answer without one leaves no note of a sent code.
    noteSent(challenge)
    return { ok: true, data: challenge }
  } catch (error) {
    return mapSmsChallengeFailure(error)
  }
}

/** Sends a code to the number that somebody wants to have. */
export const sendNewPhoneCode = (phone: string): Promise<AccountResult<SmsChallengeIssue>> =>
  sendSmsCode(phone, 'phone_change')

/** Gives what proves for some minutes that the current number is theirs. */
export async function verifyCurrentPhoneForChange(
  code: string,
  challengeId: string | undefined,
): Promise<AccountResult<{ currentPhoneProof: string }>> {
  const failure = checkCode(code)
  if (failure) return failure
  // Without a challenge no code can be right, so this is told like a wrong one.
  if (!challengeId?.trim()) return wrongCode()
  try {
    const { data } = await getConsumerApiClient().request(`${CHALLENGE}/${encodeURIComponent(challengeId)}/verify`, {
      method: 'POST',
      body: JSON.stringify({ code: code.trim() }),
    })
    // Comes before decoding: the service has accepted the code, so it is spent even if the proof
    // turns out unreadable.
    forgetSentSmsCode(challengeId)
    const proof = decodeOrNull(v.object({ currentPhoneProof: trimmed }), data)
    return proof ? { ok: true, data: proof } : networkFailure('当前手机号验证结果无效，请重试')
  } catch (error) {
    return isRefusal(error) ? wrongCode() : networkFailure()
  }
}

/**
 * An answer counts only with changed set to true and all fields in order, including the number of
 * sessions, which is checked but not passed on.
 */
const receiptSchema = v.object({
  changed: v.literal(true),
  userId: trimmed,
  sessionsRevoked: wholeNumber,
  newPhoneMasked: trimmed,
})

const PROOF_CODES = ['invalid', 'stale', 'expired'].map((why) => `phone_change_proof_${why}`)

export interface PhoneChange {
  phone: string
  code: string
  currentPhoneProof: string | undefined
  newPhoneChallengeId: string | undefined
}

/** The proof stays good until it has served, so a wrong code can be typed again. */
export async function changePhoneNumber(
  change: PhoneChange,
): Promise<AccountResult<{ maskedPhone: string; userId: string }>> {
  const { phone, code, currentPhoneProof, newPhoneChallengeId } = change
  // Asked before checkPhone, so that an empty field gets its own kind and message.
  if (!phone.trim()) return accountFailure('empty_phone', '请输入新手机号')
  const failure = checkPhone(phone) ?? checkCode(code)
  if (failure) return failure
  // The same kind as for a proof the service turns down.
  if (!currentPhoneProof?.trim() || !newPhoneChallengeId?.trim()) {
    return accountFailure('missing_token', '验证已失效，请重新验证当前手机号')
  }
  try {
    const { data } = await getConsumerApiClient().request('/api/v1/auth/phone-change', {
      method: 'POST',
      body: JSON.stringify({
        currentPhoneProof: currentPhoneProof.trim(),
        newPhoneE164: phoneE164Of(phone),
        newPhoneChallengeId,
        newCode: code.trim(),
      }),
    })
    // An unreadable receipt is a network failure although the number may have changed.
    // createPhoneChangeCheck counts that kind as open and asks the account.
    const receipt = decodeOrNull(receiptSchema, data)
    return receipt
      ? { ok: true, data: { maskedPhone: receipt.newPhoneMasked, userId: receipt.userId } }
      : networkFailure('手机号已更换，但未获得可核验回执')
  } catch (error) {
    const serverCode = failureFacts(error).serverCode ?? ''
    if (serverCode === 'phone_taken') return accountFailure('phone_taken', '新手机号已被占用')
    // Has to come before isRefusal, which would tell a stale proof, sent with status 400, as a
    // wrong code.
    if (PROOF_CODES.includes(serverCode)) {
      return accountFailure('missing_token', '当前手机号验证已失效，请重新验证')
    }
    return isRefusal(error) ? wrongCode() : networkFailure()
  }
}
