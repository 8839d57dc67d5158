import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'
import { buildPublicShareUrl } from '@/lib/share-url'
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

export function buildSignedInviteUrl(path: string, premiereId: string, signatureToken: string): string | null {
  const query = { premiereId, sig: signatureToken }
  return parseSignedInviteQuery(query) && buildPublicShareUrl(path, query)
}
