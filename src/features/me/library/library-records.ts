import * as v from 'valibot'
import { decodeOrNull, nonEmpty, wholeNumber } from '@/lib/decode'

/** In the order of the tabs. */
export const LIBRARY_ASSET_KINDS = [
  { id: 'base_character', label: '基础人物' },
  { id: 'age_character', label: '年龄衍生人物' },
  { id: 'character_outfit', label: '人物造型' },
  { id: 'clothing', label: '服装' },
  { id: 'prop', label: '道具' },
  { id: 'scene', label: '场景' },
] as const
export type LibraryAssetKind = (typeof LIBRARY_ASSET_KINDS)[number]['id']

const KIND_IDS = LIBRARY_ASSET_KINDS.map(({ id }) => id)

export const uuidSchema = v.pipe(v.string(), v.regex(/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i))
const kindSchema = v.picklist(KIND_IDS)
const cursorSchema = v.nullable(v.pipe(v.string(), v.maxLength(2048)))
const catalogRevisionSchema = v.pipe(nonEmpty, v.maxLength(2048))

export const libraryContextSchema = v.object({
  contract: v.literal('lumo-library.v2'),
  contextRef: v.string(),
  kinds: v.pipe(
    v.array(v.unknown()),
    v.length(KIND_IDS.length),
    v.check((kinds) => KIND_IDS.every((kind) => kinds.includes(kind))),
  ),
  capabilities: v.object({
    catalog: v.literal(true),
    write: v.boolean(),
    media: v.literal(false),
    production: v.literal(false),
    thumbnails: v.optional(v.boolean()),
  }),
})
export type LibraryContext = v.InferOutput<typeof libraryContextSchema>

export const libraryAssetSchema = v.object({
  id: uuidSchema,
  kind: kindSchema,
  display_name: v.pipe(nonEmpty, v.maxLength(200)),
  /** What a change of the asset must name, so that nobody overwrites what they haven't seen. */
  revision: v.pipe(v.string(), v.regex(/^(0|[1-9]\d*)$/)),
  tag_ids: v.pipe(v.array(uuidSchema), v.maxLength(50)),
  /** Null as long as there is no material. */
  current_version_id: v.nullable(uuidSchema),
  status: v.object({ archived: v.boolean(), disabled: v.boolean(), can_create_new_use: v.literal(false) }),
})
export type LibraryAsset = v.InferOutput<typeof libraryAssetSchema>
export const decodeLibraryAsset = (value: unknown): LibraryAsset | null => decodeOrNull(libraryAssetSchema, value)

export const libraryAssetPageSchema = v.object({
  items: v.pipe(v.array(libraryAssetSchema), v.maxLength(100)),
  next_cursor: cursorSchema,
  catalog_revision: v.optional(v.nullable(catalogRevisionSchema), null),
})
export interface LibraryAssetPage {
  items: LibraryAsset[]
  next: string | null
  /** Changes with every write to the library. */
  catalogRevision: string | null
}

export const libraryCountsSchema = v.object({
  counts: v.object(v.entriesFromList(KIND_IDS, wholeNumber)),
  catalog_revision: catalogRevisionSchema,
})
export interface LibraryCounts {
  counts: Record<LibraryAssetKind, number>
  catalogRevision: string
}

export const libraryTagPageSchema = v.object({
  items: v.pipe(v.array(v.object({ id: uuidSchema, dimension: v.string(), label: v.string() })), v.maxLength(100)),
  next_cursor: cursorSchema,
})
export type LibraryTagPage = v.InferOutput<typeof libraryTagPageSchema>
export type LibraryTagTerm = LibraryTagPage['items'][number]

/** A small picture in the reply itself: a whole JPEG file of at most 96 KB. */
export const libraryThumbnailSchema = v.object({
  asset_id: uuidSchema,
  version_id: uuidSchema,
  data_uri: v.pipe(
    v.string(),
    v.regex(/^data:image\/jpeg;base64,\/9j\/[A-Za-z\d+/]*={0,2}$/),
    v.check((uri) => {
      const { length } = uri.slice(uri.indexOf(',') + 1)
      return length <= 131_072 && length % 4 === 0
    }),
  ),
})

/** What a write has made or changed. Any other reply says nothing of what became of it. */
export const libraryOperationSchema = v.pipe(
  v.object({
    operation_id: uuidSchema,
    state: v.literal('completed'),
    result: v.object({ asset_id: uuidSchema, issue: v.optional(v.null()) }),
    issue: v.optional(v.null()),
  }),
  v.check(({ issue, result }) => issue === null || result.issue === null),
)
export type LibraryOperation = v.InferOutput<typeof libraryOperationSchema>
export const decodeLibraryOperation = (value: unknown): LibraryOperation | null =>
  decodeOrNull(libraryOperationSchema, value)

/** What became of a write that was sent under a key. */
export const libraryRequestStateSchema = v.variant('state', [
  v.object({ state: v.literal('pending') }),
  v.object({
    state: v.literal('completed'),
    /** The answer that the write got when it was carried out. */
    result: v.object({ status: v.pipe(v.number(), v.integer()), body: v.unknown() }),
  }),
])
export type LibraryRequestState = v.InferOutput<typeof libraryRequestStateSchema>
