import * as v from 'valibot'
import { parseAbsoluteUrl } from '@/lib/absolute-url'
import { decodeOrNull } from '@/lib/decode'
import { parseQuery } from '@/lib/query'
import type { PublicPath } from '@/lib/routes/public-pages'
import { buildPublicShareUrl, publicShareOrigin } from '@/lib/share-url'
import { strictText } from '../wire-rules'

const textUpTo = (length: number) =>
  v.pipe(
    strictText,
    v.maxLength(length),
    v.check((text) => !text.includes('%')),
  )

const signedInviteSchema = v.pipe(
  v.strictObject({ premiereId: textUpTo(160), sig: textUpTo(1024) }),
  v.transform(({ premiereId, sig }) => ({ premiereId, signatureToken: sig })),
)
/** The right to support a premiere, or to reserve a seat at it. */
export type SignedInvite = Readonly<v.InferOutput<typeof signedInviteSchema>>

/** The page removes `inv`, which tells who has shared the link, before. */
export const parseSignedInviteQuery = (query: unknown): SignedInvite | null => decodeOrNull(signedInviteSchema, query)

export function buildSignedInviteUrl(path: PublicPath, premiereId: string, signatureToken: string): string | null {
  const query = { premiereId, sig: signatureToken }
  return parseSignedInviteQuery(query) && buildPublicShareUrl(path, query)
}

export const SUPPORT_INVITATION_PAGE = '/pages/launch/support-h5'
export const WATCH_INVITATION_PAGE = '/pages/launch/launch-watch-reserve-h5'
export const PREMIERE_INVITATION_PAGES: readonly string[] = [SUPPORT_INVITATION_PAGE, WATCH_INVITATION_PAGE]

/** The page that a shared invitation opens, or null for any other link. */
export function readSharedInvite(address: string): { page: string; query: { premiereId: string; sig: string } } | null {
  const url = parseAbsoluteUrl(address)
  const isOwn = url && `${url.scheme}://${url.host}` === publicShareOrigin
  if (!isOwn || !PREMIERE_INVITATION_PAGES.includes(url.path)) return null
  const { inv: _, ...query } = parseQuery(url.query)
  const invite = parseSignedInviteQuery(query)
  return invite && { page: url.path, query: { premiereId: invite.premiereId, sig: invite.signatureToken } }
}
