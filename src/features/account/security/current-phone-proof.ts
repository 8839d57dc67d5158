import { getConsumerSession } from '@/api/consumer-auth'
import { beginWait } from '../begin-wait'
import { readSessionOwner } from '../session-currency'

const LIFETIME_SECONDS = 300

let held: { proof: string; owner: string; accessToken: string | undefined; secondsLeft: () => number } | undefined

/** Proves to the service that the current number is theirs. It counts only together with the access token it was given for. */
export function storeCurrentPhoneProof(proof: string): boolean {
  const owner = readSessionOwner()
  if (owner) {
    held = {
      proof,
      owner,
      accessToken: getConsumerSession().getAccessToken(),
      secondsLeft: beginWait(LIFETIME_SECONDS),
    }
  }
  return owner !== ''
}

export function readCurrentPhoneProof(): string | null {
  const isGood =
    held &&
    held.secondsLeft() > 0 &&
    held.owner === readSessionOwner() &&
    held.accessToken === getConsumerSession().getAccessToken()
  if (!isGood) clearCurrentPhoneProof()
  return held?.proof ?? null
}

export function clearCurrentPhoneProof(): void {
  held = undefined
}
