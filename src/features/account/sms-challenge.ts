import * as v from 'valibot'
import { apiErrorCodeOf } from '@/api/api-client-error'
import { consumerLaneClients, type SignInHandle } from '@/api/consumer-auth'
import { decode } from '@/lib/decode'
import { ageMs } from '@/platform/clock'
import { readDeviceIdentity } from '@/platform/device-identity'
import { createUuid } from '@/platform/random'
import type { AccountResult } from './account-result'
import { createCodeNote } from './code-note'
import { checkCooldown, checkPhone, phoneE164Of } from './credential-rules'
import { keepGuestWords } from './kept-words'
import { getConsumerLoginIdentity } from './login-identity'
import { captureSignInService } from './sign-in-attempt'
import { smsChallengeSchema, type SmsChallengeIssue } from './sign-in-decode'
import { mapSmsChallengeFailure } from './sign-in-failures'
import { normalizePhone, smsWaits } from './sms-cooldowns'

/** "login" also registers; pages use the other two for a forgotten password and a new phone number. */
export type SmsPurpose = 'login' | 'reset' | 'phone_change' | (string & {})

/** What signed-in people do with a code that goes to the number of their account. */
type OwnCodePurpose = 'own_phone' | 'own_password' | 'closure'
export type CodePurpose = SmsPurpose | OwnCodePurpose

/** What a service tells about a code that it has sent. Without a wait the next one can be asked for after a minute. */
export type SentCode = Pick<SmsChallengeIssue, 'challengeId'> & Partial<SmsChallengeIssue>

const note = createCodeNote(
  'account.sentSmsCode',
  v.object({
    purpose: v.string(),
    challengeId: v.string(),
    /** Signed-in people see only a part of their number, so their account stands in its place. */
    phone: v.optional(v.string()),
    accountId: v.optional(v.string()),
    /** How long nobody may ask for the next one. */
    waitMs: v.number(),
    /** Codes are sent to people who have agreed to the terms. They may have taken that back since. */
    isAgreed: v.optional(v.boolean(), true),
  }),
)

function readNote() {
  const sent = note.read()
  return sent && { ...sent, waitSeconds: Math.max(0, Math.ceil((sent.waitMs - ageMs(sent.sentAtMs)) / 1000)) }
}
export type SentSmsCode = NonNullable<ReturnType<typeof readNote>>

/** The message that is on its way or has come, as long as its code can serve. That of an account is for nobody else. */
export function readSentSmsCode(purpose: CodePurpose): SentSmsCode | undefined {
  const sent = readNote()
  const isTheirs = !sent?.accountId || sent.accountId === getConsumerLoginIdentity()?.userId
  return sent?.purpose === purpose && isTheirs ? sent : undefined
}

/** Call it before you ask for a code that goes to the number of whoever is signed in. The result notes what was sent. */
export function prepareOwnCodeNote(purpose: OwnCodePurpose): (sent: SentCode) => void {
  const accountId = getConsumerLoginIdentity()?.userId
  return ({ challengeId, cooldownSeconds = 60, expiresAt }) => {
    if (accountId) note.write({ purpose, challengeId, accountId, waitMs: cooldownSeconds * 1000 }, expiresAt)
  }
}

export const noteAgreement = (isAgreed: boolean): void => note.change({ isAgreed })

/** It has served. A newer one stays. */
export function forgetSentSmsCode(challengeId: string | undefined): void {
  if (note.read()?.challengeId === challengeId) note.forget()
}

/** Seconds until the service sends this phone another code. */
export function getSmsCooldownRemaining(phone: string): number {
  const sent = readNote()
  const isSame = sent?.phone !== undefined && normalizePhone(sent.phone) === normalizePhone(phone)
  return Math.max(smsWaits.byPhone.remainingSeconds(phone), isSame ? sent.waitSeconds : 0)
}

export async function sendSmsCode(phone: string, purpose: SmsPurpose): Promise<AccountResult<SmsChallengeIssue>> {
  const failure = checkPhone(phone) ?? checkCooldown(getSmsCooldownRemaining(phone))
  if (failure) return failure
  try {
    const handle = purpose === 'phone_change' ? consumerLaneClients.capture() : await captureSignInService(phone)
    const data = decode(smsChallengeSchema, await requestChallenge(handle, phone, purpose))
    smsWaits.byPhone.start(phone, data.cooldownSeconds)
    // Without the proof of the present number, which ends with the app, nobody can use the code that went to a new one.
    if (purpose !== 'phone_change') keepForReturn(phone, purpose, data)
    return { ok: true, data }
  } catch (error) {
    return mapSmsChallengeFailure(error)
  }
}

function keepForReturn(phone: string, purpose: SmsPurpose, sent: SmsChallengeIssue): void {
  const { challengeId, cooldownSeconds, expiresAt } = sent
  note.write({ phone, purpose, challengeId, waitMs: cooldownSeconds * 1000 }, expiresAt)
  keepGuestWords(phoneE164Of(phone), challengeId)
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
