/*
 * Takes in a finished video in three calls that build on each other. The first creates a draft
 * film and returns its id, the second opens an upload session for the file, and the third confirms
 * the uploaded media and starts the coding. From then on filmsOf moves the film along by the
 * clock.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { isObjectRecord } from '@/lib/object-record'
import { inCreation } from '../../creation/creation-call'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { describeFinalCut, openFile } from '../../uploads'
import { now, promosIn } from '../promo-world'
import { addFilm, filmsOf } from './films'

const ROOT = '/api/v1/promo-videos'
const ONE = `${ROOT}/:filmId`

const cutSchema = v.object({
  filename: v.string(),
  sizeBytes: v.number(),
  mimeType: v.string(),
  sha256: v.string(),
  partSizeBytes: v.number(),
  contentSource: v.picklist(['ai', 'non_ai']),
})

/** A video that its author has made without the app. */
export const cutUploadRoutes: Routes = {
  [`POST ${ROOT}`]: inCreation((call) => {
    const { novelVersionId, parameters } = call.body
    if (typeof novelVersionId !== 'string') throw new Refusal(400, 'validation_error')
    // Anything but 'ai', including missing or malformed parameters, counts as 'self'.
    const starringMode = isObjectRecord(parameters) && parameters.starring === 'ai' ? 'ai' : 'self'
    const { assetId } = addFilm(call, { novelVersionId, starringMode })
    return success({ assetId, renderRevision: 0 })
  }),

  [`POST ${ONE}/final-cut-upload-sessions`]: inCreation((call) => {
    const film = filmsOf(call).find(({ assetId }) => assetId === call.params.filmId)
    if (!film) throw new Refusal(404, 'asset_not_found')
    const cut = v.safeParse(cutSchema, call.body)
    if (!cut.success) throw new Refusal(400, 'validation_error', cut.issues[0].message)
    // The source is split off from the facts about the file and kept on the session, which has to
    // happen before the session is described. If the body is invalid, just the first problem is
    // reported.
    const { contentSource, ...file } = cut.output
    const session = openFile(call, { ...file, purpose: 'promo_final_cut' }, randomUUID())
    session.finalCut = { contentSource }
    return success(describeFinalCut(call, session))
  }),

  [`POST ${ONE}/manual-final-cut`]: inCreation((call) => {
    const film = filmsOf(call).find(({ assetId }) => assetId === call.params.filmId)
    const session = call.world.uploads.get(String(call.body.uploadSessionId))
    // An upload without media must fail by itself: its mediaId and one missing from the body would
    // otherwise both be undefined and count as equal.
    if (!film || !session?.mediaId || session.mediaId !== call.body.mediaId) throw new Refusal(409, 'media_not_ready')
    // Confirming again keeps the first start, so the coding doesn't begin anew. The answer says
    // 'confirmed' at once; the film's own fields follow with the next filmsOf.
    film.coding ??= { startedAtMs: now(promosIn(call.creation)), isDoomed: false }
    return success({ assetId: film.assetId, finalCutState: 'confirmed' })
  }),
}
