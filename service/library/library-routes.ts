/*
 * Serves the asset library of whoever is signed in: pages, counts, tags, thumbnails, and writes
 * that can be repeated. `inLibrary` finds the caller's shelf and hands it to the handler along
 * with the call. Reads filter that shelf, and cursors carry its revision. Writes go through
 * `onceForEachKey`, which stores their answers by idempotency key and can put them off while the
 * libraries are held. `libraryTools` sets that hold and, on release, carries out what has waited.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import {
  LIBRARY_ASSET_KINDS,
  type libraryAssetPageSchema,
  type libraryAssetSchema,
  type libraryContextSchema,
  type libraryCountsSchema,
  type libraryOperationSchema,
  type libraryRequestStateSchema,
  type libraryTagPageSchema,
  type libraryThumbnailSchema,
} from '@/features/me/library/library-records'
import { Refusal, success, type Reply } from '../replies'
import { signedIn, type Call, type Handler, type Routes } from '../router'
import { libraryTerms, sampleUuid, type ShelvedAsset } from './library-samples'
import { librariesOf, readThumbnail, shelfOf, type GivenAnswer, type Shelf } from './library-shelf'

const ROOT = '/api/v2/me/asset-library'
const ASSETS_PER_PAGE = 40
const TERMS_PER_PAGE = 30

type LibraryCall = Call & { shelf: Shelf }

const inLibrary = (handler: Handler<LibraryCall>) =>
  signedIn((call) => handler({ ...call, shelf: shelfOf(call.world, call.account) }))

const answer = <Schema extends v.GenericSchema>(reply: Reply<Schema>): Response => Response.json(reply)

function assetIn({ shelf, params }: LibraryCall): ShelvedAsset {
  const found = shelf.assets.find(({ id }) => id === params.assetId)
  if (!found) throw new Refusal(404, 'not_found')
  return found
}

/**
 * `picture` names a file of the back end and isn't part of the asset that is answered, so it is
 * taken out here.
 */
const describe = ({ picture: _picture, ...asset }: ShelvedAsset): Reply<typeof libraryAssetSchema> => asset

const visibleIn = ({ shelf, url }: LibraryCall): ShelvedAsset[] =>
  shelf.assets.filter(({ status }) => url.searchParams.get('archived') === 'true' || !status.archived)

/** A place in a list, which is lost as soon as the list has changed. */
function placeIn({ url }: LibraryCall, revision: number): number {
  const cursor = url.searchParams.get('cursor')
  // A cursor is a revision and an offset. `3.40` starts at the 41st entry of revision 3, and is
  // refused once a write has made it 4. Without a cursor the list starts at 0 of the current
  // revision.
  const [known, place] = (cursor ?? `${revision}.0`).split('.').map(Number)
  if (known !== revision) throw new Refusal(409, 'invalid_cursor')
  return place ?? 0
}

/**
 * `end` is exclusive. Of 90 entries in pages of 40, the cursors point to 40 and 80, and the third
 * page ends at 120, which gives null.
 */
const nextOf = (all: readonly unknown[], end: number, revision: number): string | null =>
  end < all.length ? `${revision}.${end}` : null

const writeSchema = v.object({
  display_name: v.pipe(v.string(), v.regex(/\S/), v.maxLength(200)),
  tag_ids: v.pipe(v.array(v.string()), v.maxLength(50)),
})

function readWrite({ body }: Call, keptTags: readonly string[] = []) {
  // An asset may carry a tag that `libraryTerms` no longer lists. A change may keep such a tag,
  // but a new asset, which has no kept tags, can't take it.
  const known = new Set([...libraryTerms.map(({ id }) => id), ...keptTags])
  const write = v.safeParse(writeSchema, body)
  if (!write.success || write.output.tag_ids.some((id) => !known.has(id))) throw new Refusal(422, 'validation_error')
  return write.output
}

function create(call: LibraryCall): ShelvedAsset {
  // The kind is looked up in the known list, so a wrong one is refused before the name and tags
  // are read.
  const kind = LIBRARY_ASSET_KINDS.find(({ id }) => id === call.body.kind)?.id
  if (!kind) throw new Refusal(422, 'validation_error')
  const asset: ShelvedAsset = {
    ...readWrite(call),
    id: randomUUID(),
    kind,
    revision: '1',
    current_version_id: null,
    picture: null,
    status: { archived: false, disabled: false, can_create_new_use: false },
  }
  // In front, because a shelf lists the newest first.
  call.shelf.assets.unshift(asset)
  return asset
}

/** Nobody changes what they haven't seen. */
function assetToChange(call: LibraryCall): ShelvedAsset {
  const asset = assetIn(call)
  const seen = call.request.headers.get('if-match')
  if (!seen) throw new Refusal(428, 'precondition_required')
  // The header holds the revision in quotes: revision 1 is matched by `"1"`, not by a bare 1. This
  // is checked before the status, so whoever has an old copy gets 412 even if the asset has been
  // archived since.
  if (seen !== `"${asset.revision}"`) throw new Refusal(412, 'precondition_failed')
  if (asset.status.archived || asset.status.disabled) throw new Refusal(409, 'conflict')
  return asset
}

function change(call: LibraryCall, read: (asset: ShelvedAsset) => Partial<ShelvedAsset>): ShelvedAsset {
  const asset = assetToChange(call)
  // `read` runs before `Object.assign` touches the asset, so a body that is refused leaves it
  // unchanged. The revision is text and is counted up as a number, from "1" to "2".
  return Object.assign(asset, read(asset), { revision: String(Number(asset.revision) + 1) })
}

/** Each key has one effect, and one answer. */
const onceForEachKey = (write: (call: LibraryCall) => ShelvedAsset) =>
  inLibrary((call) => {
    const { shelf, request, world } = call
    const key = request.headers.get('idempotency-key')
    if (!key) throw new Refusal(400, 'invalid_request')
    const carryOut = (): void => {
      // The answer is stored before the key leaves `waiting`. Should `answerTo` throw, a held
      // write is still listed as waiting.
      shelf.answers.set(key, answerTo(write, call))
      shelf.waiting.delete(key)
    }
    // While held, a repetition replaces the waiting write under the same key, so one key still
    // leads to one write. A key that has its answer already is neither queued nor carried out
    // again.
    if (librariesOf(world).isHeld && !shelf.answers.has(key)) shelf.waiting.set(key, carryOut)
    else if (!shelf.answers.has(key)) carryOut()
    const given = shelf.answers.get(key) ?? { status: 202, body: { state: 'pending' } }
    return Response.json(given.body, { status: given.status })
  })

function answerTo(write: (call: LibraryCall) => ShelvedAsset, call: LibraryCall): GivenAnswer {
  try {
    const { id } = write(call)
    // Reached only if the write went through. A refused write leaves the revision alone, and with
    // it the cursors that were given out.
    call.shelf.revision += 1
    const body: Reply<typeof libraryOperationSchema> = {
      operation_id: randomUUID(),
      state: 'completed',
      issue: null,
      result: { asset_id: id },
    }
    return { status: 200, body }
  } catch (error) {
    // A refusal is an answer like another: it is stored, and a repetition gets it again even if
    // the write would pass by now. Other errors go on to the caller without being stored under the
    // key.
    if (!(error instanceof Refusal)) throw error
    return { status: error.status, body: { error: { code: error.code, message: error.message } } }
  }
}

export const libraryRoutes: Routes = {
  [`GET ${ROOT}/context`]: signedIn(({ account }) =>
    answer<typeof libraryContextSchema>({
      contract: 'lumo-library.v2',
      contextRef: sampleUuid(`library ${account.userId}`),
      kinds: LIBRARY_ASSET_KINDS.map(({ id }) => id),
      capabilities: { catalog: true, write: true, media: false, production: false, thumbnails: true },
    }),
  ),

  [`GET ${ROOT}/assets`]: inLibrary((call) => {
    const { revision } = call.shelf
    const start = placeIn(call, revision)
    // A missing or unknown kind gives an empty page rather than a refusal.
    const all = visibleIn(call).filter(({ kind }) => kind === call.url.searchParams.get('kind'))
    return answer<typeof libraryAssetPageSchema>({
      items: all.slice(start, start + ASSETS_PER_PAGE).map(describe),
      next_cursor: nextOf(all, start + ASSETS_PER_PAGE, revision),
      catalog_revision: String(revision),
    })
  }),

  [`GET ${ROOT}/counts`]: inLibrary((call) => {
    const assets = visibleIn(call)
    const counts = Object.fromEntries(
      LIBRARY_ASSET_KINDS.map(({ id }) => [id, assets.filter(({ kind }) => kind === id).length]),
    ) as Reply<typeof libraryCountsSchema>['counts']
    return answer<typeof libraryCountsSchema>({ counts, catalog_revision: String(call.shelf.revision) })
  }),

  [`GET ${ROOT}/tag-terms`]: inLibrary((call) => {
    // The terms are constant, so their revision is always 0 and a cursor such as `0.30` stays good
    // after writes.
    const start = placeIn(call, 0)
    return answer<typeof libraryTagPageSchema>({
      items: libraryTerms.slice(start, start + TERMS_PER_PAGE),
      next_cursor: nextOf(libraryTerms, start + TERMS_PER_PAGE, 0),
    })
  }),

  [`GET ${ROOT}/assets/:assetId/thumbnail`]: inLibrary((call) => {
    const { id, picture, current_version_id: versionId } = assetIn(call)
    // The version must be the current one, so a thumbnail is never answered under the id of
    // another version.
    if (!picture || !versionId || call.url.searchParams.get('version_id') !== versionId) {
      throw new Refusal(404, 'not_found')
    }
    return answer<typeof libraryThumbnailSchema>({
      asset_id: id,
      version_id: versionId,
      data_uri: readThumbnail(picture),
    })
  }),

  [`GET ${ROOT}/assets/:assetId`]: inLibrary((call) => answer<typeof libraryAssetSchema>(describe(assetIn(call)))),

  [`GET ${ROOT}/requests/:key`]: inLibrary(({ shelf, params: { key = '' } }) => {
    // "completed" says that the write has been dealt with, not that it succeeded. A refusal shows
    // in the `status` of `result`, for example 412.
    const given = shelf.answers.get(key)
    if (!given && !shelf.waiting.has(key)) throw new Refusal(404, 'not_found')
    return answer<typeof libraryRequestStateSchema>(
      given ? { state: 'completed', result: given } : { state: 'pending' },
    )
  }),

  [`POST ${ROOT}/assets`]: onceForEachKey(create),
  [`PATCH ${ROOT}/assets/:assetId`]: onceForEachKey((call) =>
    change(call, ({ tag_ids: keptTags }) => readWrite(call, keptTags)),
  ),
  [`POST ${ROOT}/assets/:assetId/retire`]: onceForEachKey((call) =>
    change(call, ({ status }) => ({ status: { ...status, archived: true } })),
  ),
}

export const libraryTools: Routes = {
  /** `{"isHeld": true}`: writes are taken and stay "pending" until `{"isHeld": false}` carries them out. */
  'POST /dev/library': ({ world, body }) => {
    const libraries = librariesOf(world)
    libraries.isHeld = body.isHeld === true
    const shelves = libraries.isHeld ? [] : [...libraries.shelves.values()]
    // Copied first, because each `carryOut` deletes its key from the map that is being walked.
    // Waiting writes meet their checks only now: of two changes that both saw revision "1", the
    // first makes it "2" and the second is answered with 412.
    for (const { waiting } of shelves) for (const carryOut of Array.from(waiting.values())) carryOut()
    return success({ isHeld: libraries.isHeld })
  },
}
