import { ApiClientError } from '@/api/api-client-error'
import { consumerLaneClients, type SignInHandle } from '@/api/consumer-auth'
import { decode } from '@/lib/decode'
import { readDeviceIdentity } from '@/platform/device-identity'
import { createUuid } from '@/platform/random'
import type { AccountResult } from './account-result'
import { checkCooldown, checkPhone, phoneE164Of } from './credential-rules'
import { captureSignInService } from './sign-in-attempt'
import { smsChallengeSchema, type SmsChallengeIssue } from './sign-in-decode'
import { mapSmsChallengeFailure } from './sign-in-failures'
import { createSmsCooldowns } from './sms-cooldowns'

/** "login" also registers; pages use the other two for a forgotten password and a new phone number. */
export type SmsPurpose = 'login' | 'reset' | 'phone_change' | (string & {})

const cooldowns = createSmsCooldowns()

interface SentSmsCode {
  phone: string
  purpose: SmsPurpose
  challengeId: string
}

let lastSent: SentSmsCode | undefined

/** The message that is on its way or has just come. As long as no other can be asked for, its code must do. */
export function readSentSmsCode(purpose: SmsPurpose): SentSmsCode | undefined {
  return lastSent?.purpose === purpose && getSmsCooldownRemaining(lastSent.phone) > 0 ? lastSent : undefined
}

/** The code has served. */
export function forgetSentSmsCode(): void {
  lastSent = undefined
}

/** Seconds until the service sends this phone another code. */
export function getSmsCooldownRemaining(phone: string): number {
  return cooldowns.remainingSeconds(phone)
}

export async function sendSmsCode(phone: string, purpose: SmsPurpose): Promise<AccountResult<SmsChallengeIssue>> {
  const failure = checkPhone(phone) ?? checkCooldown(getSmsCooldownRemaining(phone))
  if (failure) return failure
  try {
    const handle = purpose === 'phone_change' ? consumerLaneClients.capture() : await captureSignInService(phone)
    const data = decode(smsChallengeSchema, await requestChallenge(handle, phone, purpose))
    cooldowns.start(phone, Date.now(), data.cooldownSeconds)
    lastSent = { phone, purpose, challengeId: data.challengeId }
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
    const wasLost = error instanceof ApiClientError && (error.code === 'network_error' || error.code === 'timeout')
    if (!wasLost) throw error
    // The service knows the request by its id and sends no second message.
    return (await send()).data
  }
}
