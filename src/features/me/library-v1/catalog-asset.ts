/*
 * Turns untyped replies about props and scenes into library records, or throws one and the same
 * error when a reply breaks the contract. A page is decoded in steps: first its frame, with the
 * entries still unknown, then each entry through the decoder for a single asset, and last a
 * comparison across the entries. What the reply does not carry is filled with empty values, so the
 * result fits the record type of the whole library.
 */
import * as v from 'valibot'
import { nonEmpty, sha256Digest, wholeNumber } from '@/lib/decode'
import { AssetLibraryPortError } from './asset-library-port'
import type { AssetEngineRef, AssetKind, AssetLibraryRecord } from './asset-records'

/**
 * One to 96 characters, the first a letter or a digit, so an empty reference fails.
 */
const reference = v.pipe(v.string(), v.regex(/^[A-Za-z0-9][\w.-]{0,95}$/))

/**
 * Counts characters of the whole data URL, not bytes. Base64 takes 4 characters for 3 bytes, so
 * the largest allowed picture of 8,388,608 bytes needs 11,184,812, which leaves room for the head.
 */
const LONGEST_PICTURE = 12_582_912

const pictureSchema = v.pipe(
  v.object({
    mediaId: reference,
    url: v.pipe(v.string(), v.maxLength(LONGEST_PICTURE)),
    origin: v.literal('managed'),
    mimeType: v.picklist(['image/png', 'image/jpeg', 'image/webp']),
    byteCount: v.pipe(wholeNumber, v.minValue(1), v.maxValue(8_388_608)),
  }),
  v.check(({ url, mimeType }) => {
    // Built from the declared type, so a PNG URL that comes with "image/webp" fails.
    const head = `data:${mimeType};base64,`
    return url.startsWith(head) && /^[A-Za-z0-9+/]*={0,2}$/.test(url.slice(head.length))
  }),
)

/** A prop or a scene of the current project, as the server lists it. */
export const catalogAssetSchema = v.pipe(
  v.object({
    assetId: reference,
    revision: wholeNumber,
    kind: v.picklist(['prop', 'scene']),
    mode: v.literal('unknown'),
    readOnly: v.literal(true),
    name: v.string(),
    description: v.string(),
    createdAt: v.string(),
    updatedAt: v.string(),
    previewMessage: v.string(),
    result: v.nullable(pictureSchema),
    engineRef: v.object({
      projectRef: reference,
      subjectRef: reference,
      assetRef: reference,
      assetVersionRef: reference,
      contentDigest: sha256Digest,
      catalogRevision: wholeNumber,
    }),
  }),
  v.check(({ assetId, engineRef }) => engineRef.assetRef === assetId),
)

const catalogPageSchema = v.object({
  items: v.pipe(v.array(v.unknown()), v.maxLength(12)),
  nextCursor: v.nullable(v.pipe(nonEmpty, v.maxLength(2000))),
  contextRef: sha256Digest,
})

export type CatalogRecord = AssetLibraryRecord & { engineRef: AssetEngineRef }

function decodeReply<Schema extends v.GenericSchema>(schema: Schema, value: unknown): v.InferOutput<Schema> {
  const reply = v.safeParse(schema, value, { abortEarly: true })
  if (!reply.success) throw brokenReply()
  return reply.output
}

export const brokenReply = (): AssetLibraryPortError => new AssetLibraryPortError('资产服务返回的数据不符合约定')

/** Nobody made it here, so all that its making would tell is empty. */
export const decodeLibraryCatalogAsset = (value: unknown): CatalogRecord => ({
  ...decodeReply(catalogAssetSchema, value),
  traits: [],
  periods: [],
  sourcePeriod: null,
  sourcePhotos: {},
  authorization: false,
  city: '',
  year: '',
  era: '',
  variants: {},
  voice: null,
  generation: null,
})

/** One bad entry fails the whole page. */
export function decodeCatalogPage(value: unknown, kind: AssetKind) {
  const page = decodeReply(catalogPageSchema, value)
  const items = page.items.map(decodeLibraryCatalogAsset)
  // Every entry is measured against the first. An empty page passes, because "every" holds for an
  // empty list.
  const isOneList = items.every(
    (item) => item.kind === kind && item.engineRef.projectRef === items[0]?.engineRef.projectRef,
  )
  if (!isOneList) throw brokenReply()
  return { ...page, items }
}
