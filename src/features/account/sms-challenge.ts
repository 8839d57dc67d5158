import * as v from 'valibot'
import { apiErrorCodeOf } from '@/api/api-client-error'
import { consumerLaneClients, type SignInHandle } from '@/api/consumer-auth'
import { decode, decodeOrNull } from '@/lib/decode'
import { ageMs, serverNowMs } from '@/platform/clock'
import { readDeviceIdentity } from '@/platform/device-identity'
import { createUuid } from '@/platform/random'
import { steadyWindowStorage } from '@/platform/steady-storage'
import type { AccountResult } from './account-result'
import { checkCooldown, checkPhone, phoneE164Of } from './credential-rules'
import { keepGuestWords } from './kept-words'
import { captureSignInService } from './sign-in-attempt'
import { smsChallengeSchema, type SmsChallengeIssue } from './sign-in-decode'
import { mapSmsChallengeFailure } from './sign-in-failures'
import { normalizePhone, smsWaits } from './sms-cooldowns'

/** "login" also registers; pages use the other two for a forgotten password and a new phone number. */
export type SmsPurpose = 'login' | 'reset' | 'phone_change' | (string & {})

const NOTE = 'account.sentSmsCode'
const sentSmsCodeSchema = v.object({
  phone: v.string(),
  purpose: v.string(),
  challengeId: v.string(),
  /** By the phone's clock: a page that is loaded anew may not know the server's time yet. */
  sentAtMs: v.number(),
  /** How long nobody may ask for the next one. */
  waitMs: v.number(),
  /** How long its code will do. */
  lifeMs: v.number(),
  /** Codes are sent to people who have agreed to the terms. They may have taken that back since. */
  isAgreed: v.optional(v.boolean(), true),
})
type SentSmsCode = v.InferOutput<typeof sentSmsCodeSchema>

/** A phone's browser loads the page again that was left for the message, so the note outlives the page. */
function readNote(): SentSmsCode | null {
  const sent = decodeOrNull(sentSmsCodeSchema, steadyWindowStorage.get(NOTE))
  return sent && ageMs(sent.sentAtMs) < sent.lifeMs ? sent : null
}

/** The message that is on its way or has come, as long as its code can serve. */
export function readSentSmsCode(purpose: SmsPurpose): SentSmsCode | undefined {
  const sent = readNote()
  return sent?.purpose === purpose ? sent : undefined
}

export function noteAgreement(isAgreed: boolean): void {
  const sent = readNote()
  if (sent) steadyWindowStorage.set(NOTE, { ...sent, isAgreed })
}

/** The code has served. */
export function forgetSentSmsCode(): void {
  steadyWindowStorage.remove(NOTE)
}

/** Seconds until the service sends this phone another code. */
export function getSmsCooldownRemaining(phone: string): number {
  const sent = readNote()
  const isSame = sent !== null && normalizePhone(sent.phone) === normalizePhone(phone)
  const noted = isSame ? Math.ceil((sent.waitMs - ageMs(sent.sentAtMs)) / 1000) : 0
  return Math.max(smsWaits.byPhone.remainingSeconds(phone), noted)
}

export async function sendSmsCode(phone: string, purpose: SmsPurpose): Promise<AccountResult<SmsChallengeIssue>> {
  const failure = checkPhone(phone) ?? checkCooldown(getSmsCooldownRemaining(phone))
  if (failure) return failure
  try {
    const handle = purpose === 'phone_change' ? consumerLaneClients.capture() : await captureSignInService(phone)
    const data = decode(smsChallengeSchema, await requestChallenge(handle, phone, purpose))
    smsWaits.byPhone.start(phone, data.cooldownSeconds)
    const waitMs = data.cooldownSeconds * 1000
    const lifeMs = Math.max(waitMs, (Date.parse(data.expiresAt) || 0) - serverNowMs())
    const { challengeId } = data
    steadyWindowStorage.set(NOTE, { phone, purpose, challengeId, sentAtMs: Date.now(), waitMs, lifeMs })
    keepGuestWords(phoneE164Of(phone), challengeId)
    return { ok: true, data }
  } catch (error) {
    return mapSmsChallengeFailure(error)
  }
}

async function requestChallenge(handle: SignInHandle, phone: string, purpose: SmsPurpose): Promise<unknown> {
  const body = JSON.stringify({
    realm: 'consumer',
    purpose: purpose === 'reset' ? 'password_reset' : purpose,
    phoneE164: phoneE164Of(phone),
    clientRequestId: createUuid(),
    deviceId: readDeviceIdentity().deviceId,
  })
  const send = () => handle.request('/api/v1/auth/challenges', { method: 'POST', auth: 'anonymous', body })
  try {
    return (await send()).data
  } catch (error) {
    const code = apiErrorCodeOf(error)
    if (code !== 'network_error' && code !== 'timeout') throw error
    // The service knows the request by its id and sends no second message.
    return (await send()).data
  }
}
