import { getConsumerSession } from '@/api/consumer-auth'
import { serverNowMs } from '@/platform/clock'
import { readSessionOwner } from '../session-currency'

const LIFETIME_MS = 300_000

let held: { proof: string; owner: string; accessToken: string | undefined; endsAtMs: number } | undefined

/** Proves to the service that the current number is theirs. It counts only together with the access token it was given for. */
export function storeCurrentPhoneProof(proof: string): boolean {
  const owner = readSessionOwner()
  if (owner) {
    held = { proof, owner, accessToken: getConsumerSession().getAccessToken(), endsAtMs: serverNowMs() + LIFETIME_MS }
  }
  return owner !== ''
}

export function readCurrentPhoneProof(): string | null {
  const isGood =
    held &&
    held.endsAtMs > serverNowMs() &&
    held.owner === readSessionOwner() &&
    held.accessToken === getConsumerSession().getAccessToken()
  if (!isGood) clearCurrentPhoneProof()
  return held?.proof ?? null
}

export function clearCurrentPhoneProof(): void {
  held = undefined
}
