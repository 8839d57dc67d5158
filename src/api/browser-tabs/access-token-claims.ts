/*
 * Decodes the payload of an access token and checks its shape, so that callers learn whose token
 * it is and when it ends; whatever doesn't fit gives undefined, not an exception.
 */
import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import { decodeBase64UrlUtf8 } from '@/lib/encoding'

const claimsSchema = v.object({
  sub: nonEmpty,
  sid: nonEmpty,
  realm: v.literal('consumer'),
  exp: v.pipe(v.number(), v.finite()),
})

export type AccessTokenClaims = v.InferOutput<typeof claimsSchema>

/** The signature is the service's business. */
export function readAccessTokenClaims(token: string | undefined): AccessTokenClaims | undefined {
  // Exactly two parts, claims first, unlike the three of a JWT.
  const [claims, signature, ...rest] = token?.split('.') ?? []
  if (!claims || !signature || rest.length > 0) return undefined
  try {
    const parsed = v.safeParse(claimsSchema, JSON.parse(decodeBase64UrlUtf8(claims) ?? ''))
    return parsed.success ? parsed.output : undefined
  } catch {
    return undefined
  }
}
