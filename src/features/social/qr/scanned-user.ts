import type { QrProfile } from './profile-qr-api'

interface ScannedUser {
  readonly scannedUser: QrProfile
  /** Who has scanned. */
  readonly actorId: string
}

let scanned: ScannedUser | null = null

/** Hands the person on to the next page. Only one that the server has confirmed. */
export function stashScannedUser(actorId: string, scannedUser: QrProfile): void {
  scanned = actorId && scannedUser.serverConfirmed ? { actorId, scannedUser } : null
}

/** Gives it once. */
export function takeScannedUser(): ScannedUser | null {
  const taken = scanned
  scanned = null
  return taken
}
