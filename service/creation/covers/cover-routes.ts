/*
 * Gives stories and videos their covers, either uploaded or drawn. A drawn picture is first a
 * candidate beside the current cover and replaces it once confirmed; an upload to the work itself
 * takes effect at once. Drawings are found by a name built from person, work and idempotency key,
 * which lets a repeated request and the status query reach the same one. Each change of cover
 * raises the metadata revision, against which requests for story-info candidates are checked.
 */
import { randomUUID } from 'node:crypto'
import type * as v from 'valibot'
import type { workCoverSchema } from '@/features/create/publishing/covers/cover-records'
import type { coverCandidateSchema } from '@/features/create/stories/inbox/story-inbox-records'
import { MEDIA_ORIGIN } from '../../../dev/media-places'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { inCreation, type CreationCall } from '../creation-call'
import { creationOf } from '../creation-world'
import { addSampleChats } from '../sample-chats'
import { once } from '../stories/keyed-writes'
import type { Cover } from '../stories/manuscript'
import { findCoverHolder, type CoverHolder } from './cover-holders'
import { drawCover } from './draw-cover'
import { coversOf, startDrawing, type Drawing } from './drawings'
import { isMotif } from './motifs'

const WORK = '/api/v1/:shelf/:assetId'
const INFO = '/api/v1/:shelf/:assetId/story-info/cover-candidates'

/**
 * The holder is looked up before the answer runs, so a work that can't be found is refused before
 * a body is read or a drawing started.
 */
const inWork = (answer: (call: CreationCall, holder: CoverHolder) => Response | Promise<Response>) =>
  inCreation((call) => answer(call, findCoverHolder(call)))

/**
 * The same key used by another person or for another work names another drawing.
 */
const drawingName = ({ account, params }: CreationCall, key: string): string =>
  [account.userId, params.shelf, params.assetId, key].join(' ')

/**
 * `candidate` tells whether the described picture is still the open candidate; after confirmation
 * it is false and the picture appears as the current cover.
 */
const describe = (holder: CoverHolder, { mediaId, url }: Cover): Response => {
  const candidate = holder.coverCandidate
  return success<v.InferInput<typeof workCoverSchema>>({
    mediaId,
    coverUrl: url,
    candidate: candidate?.mediaId === mediaId,
    candidateMediaId: candidate?.mediaId,
    candidateUrl: candidate?.url,
    currentCoverMediaId: holder.cover?.mediaId,
    currentCoverUrl: holder.cover?.url,
    metadataRevision: holder.metadataRevision,
  })
}

const candidateOf = (
  { metadataRevision }: CoverHolder,
  { mediaId, url, source }: Cover,
): v.InferInput<typeof coverCandidateSchema> => ({
  candidateMediaId: mediaId,
  coverUrl: url,
  coverSource: source,
  metadataRevision,
})

function requireDrawing(call: CreationCall, holder: CoverHolder): Drawing {
  const { request } = call
  // The key is needed to recognise a repetition, so a request without one never starts a drawing.
  const key = request.headers.get('idempotency-key')
  if (!key) throw new Refusal(400, 'idempotency_key_required')
  if (!request.headers.get('x-model-billing-policy-version')) throw new Refusal(409, 'model_quote_stale')
  return startDrawing(call, drawingName(call, key), holder)
}

/** A candidate for the details as they were. A repetition gets it also if they have changed since. */
function checkRevision({ request }: CreationCall, { metadataRevision }: CoverHolder): void {
  // A missing header is null and never equals the number as text, so it is a conflict, too.
  const revision = request.headers.get('x-story-info-revision')
  if (revision !== String(metadataRevision)) throw new Refusal(409, 'version_conflict')
}

function hasDrawing(call: CreationCall): boolean {
  const key = call.request.headers.get('idempotency-key') ?? ''
  return coversOf(call.creation).drawings.has(drawingName(call, key))
}

export async function receivePicture({ request, creation }: CreationCall): Promise<Cover> {
  // A body that isn't a form becomes null and is refused like a missing file. A plain text field
  // called `file` is refused as well.
  const file = (await request.formData().catch(() => null))?.get('file')
  if (!(file instanceof File)) throw new Refusal(400, 'invalid_media')
  const bytes = new Uint8Array(await file.arrayBuffer())
  // The type comes from the bytes, not from what the upload says of itself, and is stored for
  // serving the picture later.
  const type = pictureType(bytes)
  if (!type) throw new Refusal(422, 'invalid_image')
  const mediaId = `upload-${randomUUID()}`
  coversOf(creation).uploads.set(mediaId, { bytes, type })
  return { mediaId, url: `${MEDIA_ORIGIN}/covers/${mediaId}`, source: 'upload' }
}

function pictureType(bytes: Uint8Array): string | undefined {
  // Each byte becomes one character, so signatures can be compared as text. In WebP four size
  // bytes stand between RIFF and WEBP; the `s` flag lets them be line breaks, too.
  const head = String.fromCharCode(...bytes.subarray(0, 12))
  if (head.startsWith('\u00ff\u00d8\u00ff')) return 'image/jpeg'
  if (head.startsWith('\u0089PNG')) return 'image/png'
  return /^RIFF.{4}WEBP/s.test(head) ? 'image/webp' : undefined
}

/**
 * Cover, candidate and revision change together. Raising the revision makes requests that still
 * name the old one fail in checkRevision.
 */
function takeCover(holder: CoverHolder, cover: Cover): void {
  Object.assign(holder, { cover, coverCandidate: null, metadataRevision: holder.metadataRevision + 1 })
}

export const coverRoutes: Routes = {
  [`POST ${WORK}/cover`]: inWork(async (call, holder) => {
    // The picture is received first, so a refused upload leaves cover and revision as they were.
    const cover = await receivePicture(call)
    takeCover(holder, cover)
    return success({ mediaId: cover.mediaId, coverUrl: cover.url })
  }),
  [`POST ${WORK}/cover:generate`]: inWork(async (call, holder) =>
    describe(holder, await requireDrawing(call, holder).finished),
  ),
  /** A decision that is told again finds itself carried out. */
  [`POST ${WORK}/cover:confirm`]: inWork(({ body }, holder) => {
    // Read before takeCover, which clears the holder's candidate; the answer still needs it.
    const { cover, coverCandidate } = holder
    if (cover && cover.mediaId === body.candidateMediaId) return describe(holder, cover)
    if (!coverCandidate || coverCandidate.mediaId !== body.candidateMediaId)
      throw new Refusal(409, 'cover_candidate_stale')
    takeCover(holder, coverCandidate)
    return describe(holder, coverCandidate)
  }),
  [`POST ${WORK}/cover:discard`]: inWork(({ body }, holder) => {
    const { candidateMediaId: wanted } = body
    // Without an id, whatever candidate there is gets discarded. If there is none, the request
    // succeeds anyway.
    if (wanted && holder.coverCandidate && holder.coverCandidate.mediaId !== wanted) {
      throw new Refusal(409, 'cover_candidate_stale')
    }
    holder.coverCandidate = null
    return success({})
  }),
  [`GET ${WORK}/cover-generation-status`]: inWork((call) => {
    const requestKey = call.url.searchParams.get('requestKey') ?? ''
    // Built with the same name as the drawing, so a key finds only the person's own drawing for
    // this work.
    const drawing = coversOf(call.creation).drawings.get(drawingName(call, requestKey))
    return success({ requestKey, state: drawing?.state ?? 'not_found' })
  }),

  /** Candidates that become the cover when the story's details are saved. */
  [`POST ${INFO}:generate`]: inWork(async (call, holder) => {
    if (!hasDrawing(call)) checkRevision(call, holder)
    return success(candidateOf(holder, await requireDrawing(call, holder).finished))
  }),
  [`POST ${INFO}/upload`]: inWork((call, holder) =>
    once(call, async () => {
      checkRevision(call, holder)
      // Only the candidate is replaced; the cover and the revision stay as they are.
      holder.coverCandidate = await receivePicture(call)
      return candidateOf(holder, holder.coverCandidate)
    }),
  ),

  'GET /media/covers/:name': ({ world, params }) => {
    const { name = '' } = params
    // A name made of a motif and a number, ending in .svg, is drawn from the name alone and needs
    // nothing stored. Uploads have no such ending and are looked up by their media id.
    const [, motif, seed] = /^([a-z]+)-(\d+)\.svg$/.exec(name) ?? []
    if (isMotif(motif)) return answerPicture(drawCover(motif, Number(seed)), 'image/svg+xml')
    const upload = coversOf(creationOf(world, addSampleChats)).uploads.get(name)
    if (!upload) throw new Refusal(404, 'not_found')
    return answerPicture(upload.bytes, upload.type)
  },
}

const answerPicture = (body: BodyInit, type: string): Response =>
  new Response(body, { headers: { 'Access-Control-Allow-Origin': '*', 'Content-Type': type } })
