/*
 * Sends sign-in codes by SMS and checks them later. sendCode stores a challenge in the world under
 * a random id, and useCode finds it by that id, compares it with what the caller expects and marks
 * it as used. Both change the stored object itself, so wrong tries and use are remembered between
 * requests.
 */
import { randomInt, randomUUID } from 'node:crypto'
import type { smsChallengeSchema } from '@/features/account/sign-in-decode'
import { Refusal, type Reply } from './replies'
import type { Challenge, World } from './world'

const COOLDOWN_MS = 60_000
const LIFETIME_MS = 5 * 60_000
const MAX_WRONG_TRIES = 5

export function sendCode(world: World, phone: string, purpose: string, clientRequestId: string): Challenge {
  const known = [...world.challenges.values()].filter((one) => one.phone === phone && one.purpose === purpose)
  // A repeated request gets its first challenge back. This must precede the cooldown, which would
  // otherwise refuse the retry.
  const repeated = known.find((one) => one.clientRequestId === clientRequestId)
  if (repeated) return repeated
  // The cooldown counts per phone and purpose. A code sent 45.5 seconds ago leaves 14,500 ms,
  // which is rounded up to a Retry-After of 15.
  const waitMs = Math.max(0, ...known.map(({ sentAt }) => sentAt + COOLDOWN_MS - Date.now()))
  if (waitMs > 0) {
    const retryAfter = String(Math.ceil(waitMs / 1000))
    throw new Refusal(429, 'cooldown_active', '验证码获取过于频繁', { 'Retry-After': retryAfter })
  }
  // Kept as text because of leading zeros: 42 becomes 000042.
  const code = String(randomInt(1_000_000)).padStart(6, '0')
  const sent = { sentAt: Date.now(), wrongTries: 0 }
  const challenge: Challenge = { id: randomUUID(), phone, purpose, clientRequestId, code, ...sent }
  world.challenges.set(challenge.id, challenge)
  world.announce(`  SMS to ${phone}: ${code} (${purpose})`)
  return challenge
}

export const describeChallenge = (challenge: Challenge): Reply<typeof smsChallengeSchema> => ({
  challengeId: challenge.id,
  deliveryState: 'submitted',
  cooldownSeconds: COOLDOWN_MS / 1000,
  expiresAt: new Date(challenge.sentAt + LIFETIME_MS).toISOString(),
})

interface CodeUse {
  id: string
  phone: string
  purpose: string
  code: string
  /** Only those who sign in name it. */
  deviceId?: string
}

/** Refuses with the reason, or notes who has used the code. */
export function useCode(world: World, expected: CodeUse): void {
  const challenge = world.challenges.get(expected.id)
  if (!challenge) throw new Refusal(400, 'challenge_missing')
  if (challenge.phone !== expected.phone) throw new Refusal(400, 'phone_mismatch')
  if (challenge.purpose !== expected.purpose) throw new Refusal(400, 'purpose_mismatch')
  // The device that used a code may send it again, for instance when the reply got lost. Without a
  // deviceId there is no second use.
  const isSameDevice = Boolean(expected.deviceId) && challenge.usedBy === expected.deviceId
  if (challenge.usedBy !== undefined && !isSameDevice) throw new Refusal(400, 'challenge_consumed')
  if (challenge.sentAt + LIFETIME_MS < Date.now()) throw new Refusal(400, 'challenge_expired')
  // Five wrong tries are counted; after that even the right code is refused.
  if (challenge.wrongTries >= MAX_WRONG_TRIES) throw new Refusal(400, 'challenge_locked')
  if (challenge.code !== expected.code) {
    challenge.wrongTries += 1
    throw new Refusal(400, 'invalid_code')
  }
  // The empty text still differs from undefined, so a code used without a device counts as
  // consumed.
  challenge.usedBy = expected.deviceId ?? ''
}
