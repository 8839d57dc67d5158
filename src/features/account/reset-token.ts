import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import { randomHex } from '@/platform/random'

const PREFIX = 'local-reset:'

const resetProofSchema = v.object({
  phoneE164: nonEmpty,
  challengeId: nonEmpty,
  code: nonEmpty,
})

/** Who may set a new password: the service checks the code only with the reset itself. */
export type ResetProof = v.InferOutput<typeof resetProofSchema>

export function writeResetToken({ phoneE164, challengeId, code }: ResetProof): string {
  return PREFIX + encodeURIComponent(JSON.stringify({ phoneE164, challengeId, code }))
}

export function readResetToken(token: string): ResetProof | null {
  if (!token.startsWith(PREFIX)) return null
  try {
    const proof: unknown = JSON.parse(decodeURIComponent(token.slice(PREFIX.length)))
    return v.is(resetProofSchema, proof) ? proof : null
  } catch {
    return null
  }
}

let held: { key: string; token: string } | undefined

/**
 * Keeps the token for the page that asks for the new password and gives the key for its address. The token itself holds
 * phone number and code readably, and an address ends up in the browser's history and in logs.
 */
export function holdResetToken(token: string): string {
  held = { key: randomHex(32), token }
  return held.key
}

/** The token that was kept under this key, "" when there is none. It stays until the password has been reset. */
export function findResetToken(key: string | undefined): string {
  return held && held.key === key ? held.token : ''
}

export function forgetResetToken(): void {
  held = undefined
}
