/*
 * Describes and checks the locally stored note of what was begun for a story version, so that a
 * stale or foreign note can't steer a new request. readPreparationRecord takes the raw stored
 * value and what the caller wants, and returns either an empty record, a checked one or an error.
 * The draft inside goes through readLocalDraft, which also checks that its pending event fits it.
 */
import * as v from 'valibot'
import { wholeNumber } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { id } from '../../workbench/records/fields'
import { decodePromoDraft, type PromoDraft } from '../creation-record'
import { invalidPromoData } from '../promo-service-error'

export interface PromoPreparationSource {
  workId: string
  versionId: string
  origin: 'mine' | 'create'
}

/** What is being saved, and the revision that it was made against. */
export type PromoLocalDraft = PromoDraft & { expected_revision: number }

/** What a production's creator has begun and not yet heard of. */
export interface PromoPreparationRecord {
  source: PromoPreparationSource
  /**
   * The operation key that the creation is asked under. It can be known before there is a
   * production id.
   */
  createKey: string | null
  productionId: string | null
  draft: PromoLocalDraft | null
  /**
   * Noted before the request goes out, and taken back when the server has recorded or refused it.
   */
  admissionPending?: boolean
  /**
   * The revision that the retry was sent with, so that a repeat sends the same one.
   */
  preparationRetryRevision?: number
  /** Set in the records of single productions. */
  canonicalVersion?: 1
}

/**
 * A key or id that is left out puts no condition on the stored record.
 */
export interface WantedRecord {
  source: PromoPreparationSource
  createKey?: string
  productionId?: string
}

const idOrNull = v.optional(v.nullable(id), null)
/**
 * Fields not named here are dropped from the result. The draft is left unchecked at this point,
 * and an admissionPending that isn't a boolean counts as absent instead of spoiling the record.
 */
const recordSchema = v.object({
  source: v.object({ workId: id, versionId: id, origin: v.picklist(['mine', 'create']) }),
  createKey: idOrNull,
  productionId: idOrNull,
  admissionPending: v.fallback(v.optional(v.boolean()), undefined),
  preparationRetryRevision: v.optional(v.nullable(wholeNumber)),
  draft: v.optional(v.unknown()),
})

const draftRevision = v.object({ expected_revision: wholeNumber })

function readLocalDraft(value: unknown): PromoLocalDraft {
  const draft = decodePromoDraft(value)
  const { pending } = draft
  // An event must be about the same item and the same comment as its draft. The draft's comment is
  // trimmed first, so ' 好 ' fits an event that says '好'.
  const isOfDraft =
    !pending ||
    (pending.action !== 'abandoned' && pending.item_ref === draft.item_ref && pending.comment === draft.comment.trim())
  const result = v.safeParse(draftRevision, value)
  if (!isOfDraft || !result.success) throw invalidPromoData()
  return { ...draft, ...result.output }
}

export function readPreparationRecord(stored: unknown, wanted: WantedRecord): PromoPreparationRecord {
  const { source, createKey, productionId } = wanted
  if (stored === undefined || stored === null || stored === '') {
    return { source, createKey: createKey ?? null, productionId: productionId ?? null, draft: null }
  }
  const result = v.safeParse(recordSchema, stored)
  if (!result.success || !isObjectRecord(stored)) throw invalidPromoData()
  const { draft, admissionPending, preparationRetryRevision: retryRevision, ...known } = result.output
  const hasRetry = retryRevision !== undefined && retryRevision !== null
  const hasOpenStep = admissionPending === true || hasRetry || Boolean(draft)
  // A stored record without a creation key is accepted for any wanted key, which is then filled in
  // below. A different production id or key is not.
  const isWanted =
    known.source.workId === source.workId &&
    known.source.versionId === source.versionId &&
    (!productionId || known.productionId === productionId) &&
    (!createKey || !known.createKey || known.createKey === createKey)
  // An open step needs a production to be sent to, and an admission can't be open together with a
  // retry.
  if (!isWanted || (hasOpenStep && !known.productionId) || (admissionPending && hasRetry)) throw invalidPromoData()
  return {
    ...known,
    createKey: createKey ?? known.createKey,
    draft: draft ? readLocalDraft(draft) : null,
    ...(admissionPending && { admissionPending }),
    ...(hasRetry && { preparationRetryRevision: retryRevision }),
  }
}
