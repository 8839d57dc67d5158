import type { RequestClient } from '@/api/request-client'
import { encodeBase64 } from '@/lib/encoding'

/** How large a picture of a result or a person may be, by what it is for. */
const RENDITIONS = {
  thumbnail: { name: 'thumbnail.v1', maxBytes: 98_304 },
  preview: { name: 'preview.v1', maxBytes: 262_144 },
} as const

export type PromoRenditionKind = keyof typeof RENDITIONS

const startsAsJpeg = ([first, second, third]: Uint8Array): boolean =>
  first === 0xff && second === 0xd8 && third === 0xff

/**
 * Reads a picture as bytes, and gives the record that the server would have sent as JSON. A server that knows only JSON
 * answers with it: then that is given as it came.
 */
export async function fetchPromoRendition(
  client: Pick<RequestClient, 'request'>,
  path: string,
  kind: PromoRenditionKind,
): Promise<unknown> {
  const { name, maxBytes } = RENDITIONS[kind]
  const { data, headers } = await client.request(path, { responseMode: 'image', headers: { Accept: 'image/jpeg' } })
  if (!(data instanceof Uint8Array)) return data
  const isGood = headers.get('X-Promo-Rendition') === name && data.length <= maxBytes && startsAsJpeg(data)
  if (!isGood) throw new TypeError('invalid image rendition')
  const header = (field: string): string => headers.get(`X-Promo-${field}`) ?? ''
  return {
    url: `data:image/jpeg;base64,${encodeBase64(data)}`,
    mime_type: 'image/jpeg',
    byte_count: data.length,
    sha256: header('SHA256'),
    rendition: name,
    width: Number(header('Width')) || 0,
    height: Number(header('Height')) || 0,
    source: {
      media_version_ref: header('Source-Media'),
      sha256: header('Source-SHA256'),
      byte_count: header('Source-Bytes'),
    },
  }
}
