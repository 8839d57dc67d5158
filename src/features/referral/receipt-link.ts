/*
 * Turns a referral receipt into an app link and back. The part after the prefix reads environment,
 * expiry in milliseconds, token and, if known, the tap time, joined by dots. Reading gives
 * undefined for a link that doesn't fit, so a caller has only one failure to handle.
 */
import type { EnvironmentName } from '@/lib/environments'
import { isServerTimeKnown, serverNowMs } from '@/platform/clock'
import { isValidReceipt, type ReferralReceipt } from './referral-receipt'

export const INVITE_RECEIPT_LINK_PREFIX = 'lumo://pages/h5/app-download?inviteReceipt='

const MAX_LINK_LENGTH = 256
const LONGEST_LIFE_MS = 8 * 24 * 3_600_000
/**
 * At most fifteen digits keep the expiry below 8.64e15, the latest time a Date can hold, so
 * `toISOString` can't throw.
 */
const RECEIPT_PATTERN = /^([a-z]+)\.(\d{1,15})\.([0-9a-f-]{36})(?:\.(\d+(?:\.\d+)?))?$/i
const ENVIRONMENTS: readonly string[] = ['test', 'staging', 'production'] satisfies EnvironmentName[]

export interface InviteReceipt {
  environment: EnvironmentName
  receipt: ReferralReceipt
}

/** The download page hands an invitation over to the installed app in such a link. */
export function buildInviteReceiptLink(environment: EnvironmentName, receipt: ReferralReceipt): string {
  const parts = [environment, Date.parse(receipt.expiresAt), receipt.token]
  if (receipt.clickedAt !== undefined) parts.push(receipt.clickedAt)
  return INVITE_RECEIPT_LINK_PREFIX + parts.join('.')
}

export function parseInviteReceipt(link: string): InviteReceipt | undefined {
  if (!link.startsWith(INVITE_RECEIPT_LINK_PREFIX) || link.length > MAX_LINK_LENGTH) return undefined
  const match = RECEIPT_PATTERN.exec(link.slice(INVITE_RECEIPT_LINK_PREFIX.length))
  const [, environment = '', expiry = '', token = '', click] = match ?? []
  const expiresAtMs = Number(expiry)
  // Left unchecked until the server's time is known, since the phone's clock may be days off.
  const livesTooLong = isServerTimeKnown() && expiresAtMs > serverNowMs() + LONGEST_LIFE_MS
  if (!ENVIRONMENTS.includes(environment) || livesTooLong) return undefined
  const clickedAt = click === undefined ? undefined : Number(click)
  if (clickedAt !== undefined && !(clickedAt > 0)) return undefined
  // A tap time from a clock that is ahead is cut to now, or it would outrank later taps.
  const receipt = {
    token,
    expiresAt: new Date(expiresAtMs).toISOString(),
    ...(clickedAt && { clickedAt: Math.min(clickedAt, Date.now()) }),
  }
  return isValidReceipt(receipt) ? { environment: environment as EnvironmentName, receipt } : undefined
}
