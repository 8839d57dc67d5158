/*
 * Turns each action on a production's assets into a path, a method and a JSON body, and hands them
 * to the gate, which decides on caching, timeouts and late replies. Reads go through get and
 * everything with a body through post, and both unwrap the reply to its data. The data stays
 * unknown here, so callers have to decode it. Path and body text also form the gate's cache key,
 * so changing either changes which calls share a reply.
 */
import { failureFacts } from '@/api/api-client-error'
import type { ApiRequestOptions, ApiResponse } from '@/api/request-types'
import { withQuery } from '@/lib/query'
import type { PromoAssetSnapshotCommand } from '../commands/local-confirmation'
import type { PromoPrepareViewCommand, PromoSourceResult } from '../commands/intent'
import type { DubLanguage } from '../dub-languages'
import type { PromoVersionRef } from '../records/fields'

/**
 * Promises no more than the data, so nothing here can depend on the status or headers of a reply.
 */
export type PromoWorkbenchRequestGate = (
  path: string,
  options?: ApiRequestOptions,
) => Promise<Pick<ApiResponse, 'data'>>

export type PromoRenditionOrder = 'thumbnail' | 'preview'
/**
 * Without an operation key, two queries for the same tiles have the same text and can share one
 * cached reply.
 */
export type PromoTileQuery = Omit<PromoPrepareViewCommand, 'operation_key'>
export type PromoEntryDisplay = { kind: 'person' } | { kind: 'candidates'; requirementId?: string }

interface PhotoOrder {
  operation_key: string
  requirement_id: string
  sha256: string
  byte_count: number
  content_base64: string
  portrait_authorized?: true
}

/**
 * The gate recognises a fresh request by exactly this header value; another spelling would be
 * answered like an ordinary read.
 */
const FRESH = { 'Cache-Control': 'no-cache' }
const BATCH_TIMEOUT_MS = 120_000
const encode = encodeURIComponent

/**
 * Candidates are asked for by requirement: { kind: 'candidates' } without an id sends just the
 * view, while one with 'umbrella' sends display, requirement_id and view.
 */
function entryQuery(display: PromoEntryDisplay | undefined, view: 'assets' | 'resume' | undefined) {
  if (display?.kind === 'person') return { display: 'person', view }
  return display?.requirementId ? { display: 'candidates', requirement_id: display.requirementId, view } : { view }
}

/** All calls about the assets of one production. A reply is the record itself. */
export function createPromoAssetWorkbenchEndpoints(gate: PromoWorkbenchRequestGate, creationId: string) {
  const base = `/api/v2/promo-creations/${encode(creationId)}/asset-workbench`

  const get = async (path: string, isFresh = false): Promise<unknown> =>
    (await gate(base + path, { responseMode: 'raw', ...(isFresh && { headers: FRESH }) })).data

  type PostOptions = Pick<ApiRequestOptions, 'headers' | 'timeoutMs' | 'signal'>
  async function post(path: string, body: object, options: PostOptions = {}) {
    // The options come first, so they cannot replace the method, the response mode or the body.
    const order = { ...options, method: 'POST', responseMode: 'raw', body: JSON.stringify(body) } as const
    return (await gate(base + path, order)).data
  }
  const fresh = (isFresh: boolean) => (isFresh ? { headers: FRESH } : {})

  const resultImage = (query: {
    requirement_id: string
    source_result: PromoSourceResult
    rendition?: PromoRenditionOrder
  }) => post('/results/preview', query)

  return {
    workspace: (isFresh = false, projection: 'full' | 'bindings' = 'full') =>
      get(projection === 'bindings' ? '?projection=bindings' : '', isFresh),
    entry: (isFresh = true, display?: PromoEntryDisplay, view?: 'assets' | 'resume') =>
      get(withQuery('/entry', entryQuery(display, view)), isFresh),
    // The purpose is sent for a confirmation and left out for browsing. That keeps the browsing
    // body at { items }, the same text prepareSnapshot sends, so a browse can be answered from
    // what was just prepared.
    preparationSnapshot: (
      items: readonly PromoTileQuery[],
      isFresh = false,
      purpose: 'browse' | 'confirmation' = 'browse',
    ) =>
      post('/preparation-snapshots/query', { items, ...(purpose === 'confirmation' && { purpose }) }, fresh(isFresh)),
    // The gate files this reply under the matching query. Another field in this body would change
    // the key, and the next browse would ask the server again.
    prepareSnapshot: (items: readonly PromoTileQuery[]) => post('/preparation-snapshots/prepare', { items }),

    // Requirement, cursor and limit are all part of the body, so each page is cached on its own.
    candidates: (query: { requirement_id: string; cursor: string | null; limit: 4 | 20 }, isFresh = false) =>
      post('/candidates/query', query, fresh(isFresh)),
    candidateImage: (query: {
      requirement_id: string
      library_version: PromoVersionRef
      media_version_ref: string
      rendition?: PromoRenditionOrder
    }) => post('/candidates/preview', query),
    resultImage,
    /** The picture itself has an address of its own. Older servers only know the one for all. */
    async resultCover(requirementId: string, result: PromoSourceResult, mediaVersionRef: string): Promise<unknown> {
      const { operation_key: key, candidate_set_ref: set, candidate_key: candidate } = result
      const path = `/results/${encode(key)}/candidates/${encode(set)}/${encode(candidate)}/media/${encode(mediaVersionRef)}`
      try {
        return await get(withQuery(path, { requirement_id: requirementId }))
      } catch (error) {
        // A 404 without a server code counts as a missing route. One with another code, such as
        // 'promo_workbench_not_found', means the route exists but the cover does not, so it is
        // thrown on and no second request is made.
        const { status, serverCode = 'route_not_found' } = failureFacts(error)
        if (status !== 404 || serverCode !== 'route_not_found') throw error
        return resultImage({ requirement_id: requirementId, source_result: result, rendition: 'thumbnail' })
      }
    },

    prepareUseView: (command: object) => post('/use-views', command),
    useView: (viewRef: string) => get(`/use-views/${encode(viewRef)}`),
    recoverUseView: (viewRef: string) => post(`/use-views/${encode(viewRef)}/recover`, {}),
    // The gate treats paths with /media/ as pictures and gives them five minutes in the cache.
    useViewImage: (viewRef: string, role: string, rendition?: PromoRenditionOrder) =>
      get(withQuery(`/use-views/${encode(viewRef)}/media/${encode(role)}`, { rendition })),

    confirmUse: (command: object) => post('/uses', command),
    // Waits ten seconds at most, as the route timeout counts this among the reads that are
    // repeated.
    use: (operationKey: string) => get(`/uses/${encode(operationKey)}`),
    uses: () => get('/uses'),
    recoverUse: (operationKey: string) => post(`/uses/${encode(operationKey)}/recover`, {}),

    // A timeout given here takes precedence over the one the gate would derive from the route.
    confirmAssetSnapshot: (command: PromoAssetSnapshotCommand) =>
      post('/asset-confirmation-snapshots', command, { timeoutMs: BATCH_TIMEOUT_MS }),
    // Both snapshot reads ask for fresh data, and the gate does not cache their paths.
    currentAssetSnapshot: () => get('/asset-confirmation-snapshots/current', true),
    assetSnapshotHandoff: (operationKey: string) =>
      get(`/asset-confirmation-snapshots/${encode(operationKey)}/handoff`, true),

    generate: (command: object) => post('/generations', command),
    generation: (operationKey: string) => get(`/generations/${encode(operationKey)}`),
    resume: (command: object) => post('/generations/resume', command),
    /** A photo of a phone takes its time on a slow line. */
    uploadPhoto: (photo: PhotoOrder, signal?: AbortSignal) =>
      post('/photos', photo, { timeoutMs: BATCH_TIMEOUT_MS, signal }),

    handoff: (command: object) => post('/handoffs', command),
    startVideo: (order: { handoff: PromoVersionRef; language: DubLanguage }) => post('/video-start', order),
    startVideoAfterAssets: (order: { language: DubLanguage; scope_digest: string; confirmation_operation?: string }) =>
      post('/video-start/after-assets', order),

    // Saving posts to /candidates itself. The cached queries sit below it at /candidates/query and
    // /candidates/preview, so the gate takes this call for a change.
    save: (command: object) => post('/candidates', command),
    prepare: (command: object) => post('/confirmation-packages', command),
    select: (command: object) => post('/selections', command),
    // The kinds 'confirm', 'bind' and 'publish' fall under the ten-second limit for repeated
    // reads.
    selection: (kind: string, operationKey: string) => get(`/selections/${kind}/${encode(operationKey)}`),
    recoverSelection: (pinRef: string) => post('/selections/recover', { pin_ref: pinRef }),
  }
}

export type PromoWorkbenchEndpoints = ReturnType<typeof createPromoAssetWorkbenchEndpoints>
export type PromoPhotoOrder = PhotoOrder
