/*
 * Decodes pictures that arrive inside an answer as Base64 data addresses, and ties them to the
 * medium that was asked for. An answer without a rendition is taken for the whole picture and must
 * match the medium's digest and byte count. A smaller one is matched through its source instead,
 * and held to the side and byte limits of the wanted name.
 */
import * as v from 'valibot'
import { sha256Digest, wholeNumber } from '@/lib/decode'
import { PromoWorkbenchError, workbenchDataError } from '../workbench-error'
import { mediaRef, workbenchDecoder, type PromoMediaRef } from './fields'

const MAX_IMAGE_BYTES = 8_388_608
/**
 * Base64 turns 8,388,608 bytes into 11,184,812 characters, so the largest picture fits together
 * with its prefix.
 */
const MAX_ADDRESS_LENGTH = 12_582_912
const BASE64 = /^[A-Za-z0-9+/]+={0,2}$/

export type PromoRenditionName = 'thumbnail.v1' | 'preview.v1'
const RENDITIONS = {
  'thumbnail.v1': { side: 384, bytes: 98_304 },
  'preview.v1': { side: 960, bytes: 262_144 },
} as const

const imageSchema = v.pipe(
  v.object({
    url: v.pipe(v.string(), v.maxLength(MAX_ADDRESS_LENGTH)),
    mime_type: v.picklist(['image/png', 'image/jpeg', 'image/webp']),
    sha256: sha256Digest,
    byte_count: v.pipe(wholeNumber, v.maxValue(MAX_IMAGE_BYTES)),
  }),
  v.check(({ url, mime_type: type }) => {
    // The prefix must repeat the stated type, so an image/png address under image/webp is refused.
    const beginning = `data:${type};base64,`
    return url.startsWith(beginning) && BASE64.test(url.slice(beginning.length))
  }),
)
/** A picture that came inside its answer, as a data address. */
export type PromoImagePayload = v.InferOutput<typeof imageSchema>

/**
 * Matches when rendition is missing or undefined, so a match stands for the whole picture.
 */
const isRendition = v.object({ rendition: v.exactOptional(v.undefined()) })

/** The whole picture, which must be the very one that the medium names. */
export function decodePromoImagePayload(value: unknown, medium: PromoMediaRef): PromoImagePayload {
  const image = workbenchDecoder(imageSchema)(value)
  const isNamed = image.sha256 === medium.sha256 && image.byte_count === Number(medium.byte_count)
  if (!isNamed || !v.is(isRendition, value)) throw workbenchDataError()
  return image
}

/**
 * The address may hold the Base64 of the largest picture plus 64 characters: for 98,304 bytes that
 * is 131,072 + 64 = 131,136.
 */
const renditionSchema = ({ side, bytes }: { side: number; bytes: number }) => {
  const size = v.pipe(wholeNumber, v.minValue(1), v.maxValue(side))
  return v.object({
    source: mediaRef,
    width: size,
    height: size,
    byte_count: v.pipe(wholeNumber, v.minValue(1), v.maxValue(bytes)),
    url: v.pipe(v.string(), v.maxLength(4 * Math.ceil(bytes / 3) + 64)),
  })
}

export type PromoRendition = PromoImagePayload & {
  rendition?: PromoRenditionName
  source?: PromoMediaRef
  width?: number
  height?: number
}

/** A smaller picture of a medium. Where the server has none, it sends the whole one. */
export function decodePromoRendition(
  value: unknown,
  medium: PromoMediaRef,
  wanted: PromoRenditionName,
): PromoRendition {
  if (v.is(isRendition, value)) return decodePromoImagePayload(value, medium)
  const { source, width, height } = workbenchDecoder(renditionSchema(RENDITIONS[wanted]))(value)
  // The schema above drops rendition unread, so the name is checked on the raw value.
  workbenchDecoder(v.object({ rendition: v.literal(wanted) }))(value)
  const isOfMedium =
    source.media_version_ref === medium.media_version_ref &&
    source.sha256 === medium.sha256 &&
    source.byte_count === medium.byte_count
  if (!isOfMedium) throw workbenchDataError()
  return { ...workbenchDecoder(imageSchema)(value), rendition: wanted, source, width, height }
}

export function decodePromoThumbnail(value: unknown, medium: PromoMediaRef, mustBeSmall = false): PromoRendition {
  const image = decodePromoRendition(value, medium, 'thumbnail.v1')
  // The whole picture comes back without a rendition, which is how it is told apart here.
  if (mustBeSmall && !image.rendition) throw new PromoWorkbenchError('缩略图暂未准备好')
  return image
}

export const decodePromoPreview = (value: unknown, medium: PromoMediaRef): PromoRendition =>
  decodePromoRendition(value, medium, 'preview.v1')
