import { settleWithin } from '@/lib/settle-within'
import { checkPicture } from '@/platform/check-picture'
import type { PromoMediaRef } from '../workbench/records/fields'

const DECODE_LIMIT_MS = 15_000

export const mediaRole = ({ role }: PromoMediaRef): string => role ?? 'main'

/** The same picture, even when it is stored twice. */
export const mediaIdentity = ({ sha256, byte_count, role }: PromoMediaRef): [string, string, string] => [
  sha256,
  String(byte_count),
  role ?? '',
]

export const mediaVersionIdentity = (medium: PromoMediaRef): [string, string, string, string] => [
  medium.media_version_ref,
  ...mediaIdentity(medium),
]

const byText = (one: unknown, other: unknown): number => (JSON.stringify(one) < JSON.stringify(other) ? -1 : 1)

/** For comparing two lists of pictures. Their order makes no difference. */
export const sortedMediaIdentities = (media: readonly PromoMediaRef[]): [string, string, string][] =>
  media.map(mediaIdentity).sort(byText)

/** Gives the address back once it is known that the picture can be shown. */
export async function decodePersonImage(url: string): Promise<string> {
  const check = checkPicture(url).catch(() => {
    throw new Error('person image unavailable')
  })
  await settleWithin(check, DECODE_LIMIT_MS, () => new Error('person image decode timed out'))
  return url
}
