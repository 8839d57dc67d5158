/*
 * Reads the server's playback descriptor and gives back the one video source to play, or throws.
 * The descriptor is decoded as a whole, then compared with the film and item type the caller
 * wants, and at last its default source is decoded by itself. That order lets a descriptor for
 * another item fail before its sources are looked at closely.
 */
import * as v from 'valibot'
import { decodeAt, filledField, openRecord, strictInstantField, wholeNumberField } from '@/lib/decode-at'
import { isCredentialFreeHttpsUrl } from '@/lib/media-source-url'
import { isObjectRecord } from '@/lib/object-record'
import { isPlayableItem } from './program-items'

/** The film of one item, in the version that the program names. */
export interface ProgramMediaIdentity {
  premiereId: string
  programItemId: string
  mediaId: string
  /**
   * Part of the film's identity: the same media in another generation is another film, and a
   * descriptor for it is refused.
   */
  mediaGeneration: number
  deliveryId: string
}

export interface ProgramMediaSource extends Pick<ProgramMediaIdentity, 'mediaId' | 'mediaGeneration' | 'deliveryId'> {
  kind: 'video'
  sourceUrl: string
}

const sourceSchema = openRecord({
  quality: v.string(),
  protocol: v.pipe(filledField, v.picklist(['mp4', 'hls'], 'playback descriptor source protocol is invalid')),
  url: v.pipe(filledField, v.check(isCredentialFreeHttpsUrl, ' must be a credential-free HTTPS URL')),
})
/**
 * Serves both for a value that is no list and for an empty list.
 */
const SOURCES_MISSING = 'playback descriptor sources are required'

export const mediaSourceSchema = openRecord({
  premiereId: filledField,
  programItemId: filledField,
  mediaId: filledField,
  mediaGeneration: wholeNumberField(1),
  programItemType: filledField,
  descriptorId: filledField,
  issuedAt: strictInstantField,
  audienceRef: filledField,
  deliveryId: filledField,
  purpose: v.literal('premiere_program', 'playback descriptor purpose is invalid'),
  expiresAt: strictInstantField,
  defaultQuality: filledField,
  // Only the source that is chosen has to be sound.
  sources: v.pipe(
    v.array(v.custom<v.InferInput<typeof sourceSchema>>(isObjectRecord, ' must be an object'), SOURCES_MISSING),
    v.minLength(1, SOURCES_MISSING),
  ),
})

const PLACE = 'playback descriptor'

export function decodeMediaSource(value: unknown, wanted: ProgramMediaIdentity, itemType: string): ProgramMediaSource {
  const found = decodeAt(PLACE, mediaSourceSchema, value)
  // Throws without fail, so each check below can rely on those above it.
  const refuse = (problem: string): never => {
    throw new Error(`${PLACE} ${problem}`)
  }
  const { mediaId, mediaGeneration, deliveryId } = wanted
  const isSameItem = found.premiereId === wanted.premiereId && found.programItemId === wanted.programItemId
  if (!isSameItem || found.mediaId !== mediaId || found.mediaGeneration !== mediaGeneration) {
    refuse('identity does not match current program item')
  }
  // The descriptor has to agree with the caller's type, and that type must also be playable;
  // agreement alone is not enough.
  if (found.programItemType !== itemType || !isPlayableItem(itemType)) {
    refuse('program item type is unavailable')
  }
  if (found.deliveryId !== deliveryId) refuse('delivery does not match current program item')
  const index = found.sources.findIndex(({ quality }) => quality === found.defaultQuality)
  // Two sources of the default quality are refused just like none, as neither case names one
  // source. This also keeps an index of -1 from being used below.
  const isOnlyOne = found.sources.filter(({ quality }) => quality === found.defaultQuality).length === 1
  if (!isOnlyOne) refuse('default rendition is unavailable')
  // The index goes into the place, so a bad second source is reported under `playback
  // descriptor.sources[1]`.
  const { url } = decodeAt(`${PLACE}.sources[${index}]`, sourceSchema, found.sources[index])
  return { kind: 'video', mediaId, mediaGeneration, deliveryId, sourceUrl: url }
}
