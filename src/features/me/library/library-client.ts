/*
 * Joins one person's reads of assets, counts, tags and thumbnails with the writes of
 * `createLibraryWrites`, all over a single connection. Replies are decoded by a schema, and assets
 * and pictures are also compared with what was asked for. `context` has to be read before
 * thumbnails can be had, since it fills the shared `allows`, which the writes consult too. After
 * `dispose` reads and writes alike fail with a session error.
 */
import { captureConsumerScope } from '@/api/service-runtime'
import { withQuery } from '@/lib/query'
import { decodeLibraryReply, openLibraryConnection } from './library-connection'
import { libraryDataError, PersonalLibraryError } from './library-error'
import {
  decodeLibraryAsset,
  libraryAssetPageSchema,
  libraryContextSchema,
  libraryCountsSchema,
  libraryTagPageSchema,
  libraryThumbnailSchema,
  uuidSchema,
  type LibraryAsset,
  type LibraryAssetKind,
  type LibraryAssetPage,
  type LibraryContext,
  type LibraryCounts,
  type LibraryTagPage,
} from './library-records'
import { createLibraryWrites } from './library-writes'

export type PersonalLibraryClient = ReturnType<typeof createPersonalLibraryClient>

/** The asset library of one person. Its failures are `PersonalLibraryError`s, whose messages people can read. */
export function createPersonalLibraryClient(ownerId: string) {
  const { lane, origin } = captureConsumerScope()
  const connection = openLibraryConnection(ownerId)
  const { read, check, close } = connection
  // The owner is part of the key, so that a write left open by one person isn't picked up for
  // another on the same device.
  const storageKey = `lumo-library-v2-pending:${lane}:${origin}:${ownerId}`
  // Until `context` has answered, writes are let through and thumbnails aren't.
  const allows = { write: true, thumbnails: false }

  return {
    ...createLibraryWrites(connection, storageKey, () => allows.write),
    dispose: close,

    async context(): Promise<LibraryContext> {
      const context = await read(libraryContextSchema, '/context')
      allows.write = context.capabilities.write
      allows.thumbnails = context.capabilities.thumbnails === true
      return context
    },

    /** With `archived` it lists all assets, not only those that aren't archived. */
    async list(
      kind: LibraryAssetKind,
      cursor: string | null = null,
      archived = false,
      signal?: AbortSignal,
    ): Promise<LibraryAssetPage> {
      const path = withQuery('/assets', { kind, archived: String(archived), cursor })
      const { items, next_cursor: next, catalog_revision } = await read(libraryAssetPageSchema, path, signal)
      // One asset of another kind fails the whole page; it isn't filtered out.
      if (items.some((item) => item.kind !== kind)) throw libraryDataError()
      return { items, next, catalogRevision: catalog_revision }
    },

    async counts(archived: boolean, signal?: AbortSignal): Promise<LibraryCounts> {
      const path = withQuery('/counts', { archived: String(archived) })
      const { counts, catalog_revision } = await read(libraryCountsSchema, path, signal)
      return { counts, catalogRevision: catalog_revision }
    },

    /** The address of a JPEG picture; null when there is none. */
    async thumbnail(assetId: string, versionId: string, signal?: AbortSignal): Promise<string | null> {
      // The early null below sends nothing, so without this check a closed connection would look
      // like a missing picture.
      check()
      if (!allows.thumbnails) return null
      // Both ids must be UUIDs before anything is sent; this one goes into the path unencoded.
      decodeLibraryReply(uuidSchema, assetId)
      const path = withQuery(`/assets/${assetId}/thumbnail`, { version_id: decodeLibraryReply(uuidSchema, versionId) })
      try {
        const picture = await read(libraryThumbnailSchema, path, signal)
        if (picture.asset_id !== assetId || picture.version_id !== versionId) throw libraryDataError()
        return picture.data_uri
      } catch (error) {
        // The mismatch thrown above has no status, so it passes on as an error.
        if (error instanceof PersonalLibraryError && error.status === 404) return null
        throw error
      }
    },

    async detail(assetId: string): Promise<LibraryAsset> {
      const asset = decodeLibraryAsset((await connection.send(`/assets/${encodeURIComponent(assetId)}`)).data)
      // An unreadable reply decodes to null, whose id reads as undefined, so this test rejects it
      // along with a wrong asset.
      if (asset?.id !== assetId) throw libraryDataError()
      return asset
    },

    tags: (cursor: string | null, signal?: AbortSignal): Promise<LibraryTagPage> =>
      read(libraryTagPageSchema, withQuery('/tag-terms', { limit: 100, cursor }), signal),
  }
}
