/*
 * Assembles the client that the interface uses for one production. It checks the ids, builds the
 * shared core and hands it to the modules for entering, preparing and drafts. The steps are
 * wrapped so that one runs at a time, while images and the plain getters stay outside that lock.
 * The client lives until its lease ends or `dispose` is called, and after either its requests are
 * refused.
 */
import { withQuery } from '@/lib/query'
import { WORKBENCH_ID_PATTERN } from '../../workbench/records/fields'
import { decodePromoImagePayload, decodePromoRendition } from '../../workbench/records/image-payload'
import { getPromoCache } from '../../promo-cache'
import { isValidPromoSource, type PromoCreationRecord, type PromoItem, type PromoItemMedia } from '../creation-record'
import { invalidPromoData, PromoServiceError, toPromoServiceError } from '../promo-service-error'
import { createDraftSteps } from './drafts'
import { createEntering } from './enter'
import { createPreparationClientCore } from './client-core'
import { createPreparing } from './preparing'
import type { PromoPreparationSource } from './preparation-record'

export type PromoPreparationClient = ReturnType<typeof createPromoPreparationClient>

const isId = (value: string): boolean => WORKBENCH_ID_PATTERN.test(value)

interface ClientOptions {
  /** Somebody else has signed in, or the service has changed. The client is of no use any more. */
  onInvalidated(): void
  /** The server has refused to tell of the production. */
  onDenied?(error: unknown): void
  /** A production that is known already, or the key under which a new one is made. */
  productionId?: string
  createKey?: string
}

/**
 * A creator's way with one production. Each step is written down before it is sent, so that after a restart it is
 * checked and not done twice. One step is taken at a time.
 */
export function createPromoPreparationClient(
  source: PromoPreparationSource,
  ownerId: string,
  { onInvalidated, onDenied = onInvalidated, productionId, createKey }: ClientOptions,
) {
  const ids = [ownerId, productionId, createKey].filter((one) => one !== undefined)
  // A known production and a creation key exclude each other: the first names something that
  // exists, the second something that may still have to be made.
  if (!isValidPromoSource(source) || !ids.every(isId) || (productionId && createKey)) throw invalidPromoData()

  const core = createPreparationClientCore(
    { source, ...(productionId && { productionId }), ...(createKey && { createKey }) },
    ownerId,
  )
  const drafts = createDraftSteps(core)
  const preparing = createPreparing(core, drafts)
  const enter = createEntering(core)
  let isBusy = false

  const release = core.lease.onEnd(() => {
    // The core is ended before the caller is told, so nothing that the callback sets off can still
    // send through this client.
    core.end()
    onInvalidated()
  })
  const stopHearing = getPromoCache(ownerId).subscribeDenied(onDenied)

  /** Takes one step after the other, and refuses a second one meanwhile. */
  const alone =
    <Args extends unknown[], Answer extends PromoCreationRecord | null>(step: (...args: Args) => Promise<Answer>) =>
    async (...args: Args): Promise<Answer> => {
      // A second call is refused at once and not queued, so the caller has to try again once the
      // first has finished.
      if (isBusy) throw new PromoServiceError('操作正在进行，请稍候')
      isBusy = true
      try {
        return await step(...args)
      } catch (error) {
        throw toPromoServiceError(error)
      } finally {
        // Runs after failures too; otherwise one failed step would block all later ones.
        isBusy = false
      }
    }

  // While one of these is open, `recover` just reads, and the reconciling in that reading closes
  // the step if the server knows of it. Drafts are recovered when neither is open.
  const hasOpenStep = (): boolean => {
    const { admissionPending, preparationRetryRevision } = core.record()
    return admissionPending === true || preparationRetryRevision !== undefined
  }

  async function image(item: PromoItem, media: PromoItemMedia, mode: boolean | 'preview' = false): Promise<string> {
    // 'preview' and true ask for smaller renditions, and false asks for the full image by sending
    // no rendition.
    const rendition = mode === 'preview' ? 'preview' : mode ? 'thumbnail' : undefined
    const { item_ref, package_ref, subject_digest } = item
    const path = `${core.path()}/items/${item_ref}/media/${media.role}`
    const reply = await core.request(withQuery(path, { package_ref, subject_digest, rendition }))
    // Steps may run while an image loads. The item is therefore looked up again after the reply,
    // and an image whose package or digest is no longer current is refused.
    const isThere = core
      .requireLatest()
      .items.some(
        (one) => one.item_ref === item_ref && one.package_ref === package_ref && one.subject_digest === subject_digest,
      )
    if (!isThere) throw new PromoServiceError('候选已更新，请重新打开预览', 'conflict')
    try {
      if (!rendition) return decodePromoImagePayload(reply, media).url
      return decodePromoRendition(reply, media, rendition === 'preview' ? 'preview.v1' : 'thumbnail.v1').url
    } catch {
      // Decoding errors of whatever kind reach the caller as invalid data.
      throw invalidPromoData()
    }
  }

  return {
    snapshot: core.latest,
    recoveryProductionId: () => core.record().productionId,
    recoveryOperationKey: () => core.record().createKey ?? '',
    pending: drafts.isPending,
    // A copy, so that a caller who edits it doesn't change the record that the core keeps.
    pendingDraft: () => structuredClone(core.record().draft),
    admissionUnresolved: () => core.record().admissionPending === true,
    admissionRetryAllowed: () => core.repeatable().admission,
    preparationRetryAllowed: () => core.repeatable().retry,

    enter: alone(enter),
    refresh: alone(drafts.refresh),
    requestAdmission: alone(preparing.requestAdmission),
    retryAdmission: alone(preparing.retryAdmission),
    retryPreparation: alone(preparing.retryPreparation),
    resumePoints: alone(preparing.resumePoints),
    save: alone(drafts.save),
    accept: alone(drafts.accept),
    feedback: alone(drafts.feedback),
    recover: alone(() => (hasOpenStep() ? core.read() : drafts.recover())),
    image,

    dispose(): void {
      // Both subscriptions are dropped first, then the core is ended. A request still under way
      // then fails when its reply comes in.
      release()
      stopHearing()
      core.end()
    },
  }
}
