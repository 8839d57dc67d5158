/*
 * Fetches pictures and gives each back as an address string. The readers hand fetchPicture a
 * request that takes a rendition, the medium to match and the size; it asks, decodes by size and,
 * after certain 422 answers, asks once more with another rendition. Only useViewImage goes through
 * the picture cache; the others ask the server on each call.
 */
import { failureFacts } from '@/api/api-client-error'
import type { PromoRenditionOrder } from '../api/endpoints'
import type { PromoUseView } from '../records/asset-use'
import type { PromoMediaRef, PromoVersionRef } from '../records/fields'
import { decodePromoImagePayload, decodePromoPreview, decodePromoThumbnail } from '../records/image-payload'
import type { PromoOperation } from '../records/operation'
import { workbenchDataError } from '../workbench-error'
import { whileOpen, type WorkbenchCore } from './workbench-core'

/** The whole picture, a small one, or one that fills the screen. */
export type PromoPictureSize = boolean | 'preview'
type Candidate = PromoOperation['candidates'][number]

/**
 * False gives undefined, which asks for the whole picture, and true gives the thumbnail. The
 * preview has to be tested first, since its string is truthy too.
 */
const orderOf = (size: PromoPictureSize): PromoRenditionOrder | undefined =>
  size === 'preview' ? 'preview' : size ? 'thumbnail' : undefined

/** Persons are drawn by operations of their own kind. */
type Drawing = Pick<PromoOperation, 'operation_key' | 'requirement_id'>

const sourceOf = (
  { operation_key }: Pick<Drawing, 'operation_key'>,
  { candidate_set_ref, candidate_key }: Candidate,
) => ({
  operation_key,
  candidate_set_ref,
  candidate_key,
})

/** Asks for the size that is wanted, and for the next larger or smaller one where the server can't make it. */
export function createPictureReads(core: WorkbenchCore) {
  const { api, journal, caches } = core

  async function fetchPicture(
    request: (rendition?: PromoRenditionOrder) => Promise<unknown>,
    medium: PromoMediaRef,
    size: PromoPictureSize,
    mustBeSmall = false,
  ): Promise<string> {
    journal.assertCurrent()
    try {
      const reply = await whileOpen(core, request(orderOf(size)))
      if (size === 'preview') return decodePromoPreview(reply, medium).url
      return size ? decodePromoThumbnail(reply, medium, mustBeSmall).url : decodePromoImagePayload(reply, medium).url
    } catch (error) {
      journal.assertCurrent()
      const { status, serverCode } = failureFacts(error)
      // A preview falls back to the thumbnail only on this code. The second request runs in the
      // catch, so its own failure goes to the caller with no third try.
      if (size === 'preview' && status === 422 && serverCode === 'promo_preview_unsupported') {
        return decodePromoThumbnail(await whileOpen(core, request('thumbnail')), medium).url
      }
      // Any 422 on a thumbnail leads to the whole picture, unless the caller can only take a small
      // one; then the error goes out as it came.
      if (size === true && !mustBeSmall && status === 422) {
        return decodePromoImagePayload(await whileOpen(core, request()), medium).url
      }
      throw error
    }
  }

  const resultImage = (requirementId: string, operation: Drawing, candidate: Candidate) => {
    const query = { requirement_id: requirementId, source_result: sourceOf(operation, candidate) }
    return (rendition?: PromoRenditionOrder) => api.resultImage({ ...query, ...(rendition && { rendition }) })
  }

  return {
    async useViewImage(view: PromoUseView, medium: PromoMediaRef, size: PromoPictureSize = false): Promise<string> {
      journal.assertCurrent()
      const { role } = medium
      if (view.state !== 'ready' || !role) throw workbenchDataError()
      // Digest and size are part of the key, so a view whose digest changed, or a thumbnail beside
      // a whole picture, doesn't get the other's address.
      const key = JSON.stringify([view.view_ref, view.view_digest, medium, size])
      const known = caches.picture(key)
      if (known) return known
      const isUnchanged = caches.captureGeneration()
      const address = await fetchPicture((rendition) => api.useViewImage(view.view_ref, role, rendition), medium, size)
      // If the cache generation moved on during the fetch, the caller still gets the address, but
      // it isn't kept.
      if (isUnchanged()) caches.keepPicture(key, address)
      return address
    },

    candidateImage: (
      requirementId: string,
      version: PromoVersionRef,
      medium: PromoMediaRef,
      size: PromoPictureSize = false,
    ): Promise<string> => {
      const { media_version_ref } = medium
      const query = { requirement_id: requirementId, library_version: version, media_version_ref }
      return fetchPicture(
        (rendition) => api.candidateImage({ ...query, ...(rendition && { rendition }) }),
        medium,
        size,
      )
    },

    resultImage: (
      requirementId: string,
      operation: Drawing,
      candidate: Candidate,
      size: PromoPictureSize = false,
    ): Promise<string> => fetchPicture(resultImage(requirementId, operation, candidate), candidate.outputs.image, size),

    resultCover(operation: Drawing, candidate: Candidate, mustBeSmall = false): Promise<string> {
      const { image } = candidate.outputs
      const { requirement_id: requirementId } = operation
      // fetchPicture asks for the thumbnail first, which goes to the cover endpoint. After a 422,
      // and only if mustBeSmall is false, it calls this with no rendition, and the same
      // candidate's whole image is read.
      const request = (rendition?: PromoRenditionOrder): Promise<unknown> =>
        rendition
          ? api.resultCover(requirementId, sourceOf(operation, candidate), image.media_version_ref)
          : resultImage(requirementId, operation, candidate)()
      return fetchPicture(request, image, true, mustBeSmall)
    },
  }
}
