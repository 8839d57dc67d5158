/*
 * Keeps the state that the steps of one production share: the newest server record, the recovery
 * record in local storage, and the lease on owner and service. A reply normally passes through
 * `request`, then `accept`, which checks whose it is, then `reconcile`, which closes local steps
 * that the server has dealt with. Local changes go through `remember`. Once the lease or the
 * client has ended, `request` and `remember` throw.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { ApiRequestOptions } from '@/api/request-types'
import { notifyWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { getPromoCache } from '../../promo-cache'
import { capturePromoLease } from '../../promo-lease'
import { decodePromoCreation, type PromoCreationRecord } from '../creation-record'
import { PROMO_POINTS_POLICY } from '../fetch-productions'
import { PromoServiceError, toPromoServiceError } from '../promo-service-error'
import { readPreparationRecord, type PromoPreparationRecord, type WantedRecord } from './preparation-record'
import { createRecoveryStorage } from './recovery-storage'

export const PROMO_CREATIONS_PATH = '/api/v1/promo-creations'

export type PreparationClientCore = ReturnType<typeof createPreparationClientCore>

/** One production of one owner: the newest record of it, and what its creator has begun, which outlives a restart. */
export function createPreparationClientCore(wanted: WantedRecord, ownerId: string) {
  const { source } = wanted
  const lease = capturePromoLease(ownerId)
  const place = { lane: lease.scope.lane, origin: lease.scope.origin, ownerId }
  const kept = createRecoveryStorage(place, wanted)
  let latest: PromoCreationRecord | null = null
  /** Steps that the last reading has shown never to have arrived, so that they can be sent again. */
  let repeatable = { admission: false, retry: false }
  let isEnded = false
  let restoreError: PromoServiceError | undefined
  // Has to stand below `restoreError`: a failed restore assigns that variable, which would throw
  // if its declaration had not run yet.
  let record = restoreAtStart()

  function restoreAtStart(): PromoPreparationRecord {
    try {
      return readPreparationRecord(kept.restore(), wanted)
    } catch (error) {
      // A failed restore doesn't stop construction. The error is kept, and `enter` throws it
      // before doing anything else. A conflict keeps its own message, and other failures are told
      // as unreadable storage.
      const isKnown = error instanceof PromoServiceError && error.kind === 'conflict'
      restoreError = isKnown ? error : new PromoServiceError('本机制作恢复信息暂不可读，请检查存储后重新进入')
      return readPreparationRecord(undefined, wanted)
    }
  }

  function requireLive(): void {
    if (!lease.isSameService()) throw new PromoServiceError('当前服务已切换，请重新进入', 'forbidden')
    if (isEnded || !lease.isSameOwner()) throw new PromoServiceError('登录状态已变化，请重新进入', 'forbidden')
  }

  async function send(path: string, options: ApiRequestOptions): Promise<unknown> {
    const headers = { ...PROMO_POINTS_POLICY, ...options.headers }
    const { data } = await getConsumerApiClient().request(path, { ...options, headers, responseMode: 'raw' })
    return data
  }

  async function request(path: string, options: Omit<ApiRequestOptions, 'body'> & { body?: object } = {}) {
    requireLive()
    const { method = 'GET', body, headers } = options
    const order = { ...options, ...(body && { body: JSON.stringify(body) }) } as ApiRequestOptions
    try {
      const cache = getPromoCache(ownerId)
      // The cache is cleared before the write goes out, so a write whose reply is lost doesn't
      // leave the old entries standing.
      if (method !== 'GET') cache.clear(PROMO_CREATIONS_PATH)
      // Only a GET of the current production's own path goes through the cache. Lists and lookups
      // by operation are sent directly, and a no-cache header forces a new reading.
      const isRecord = method === 'GET' && latestPath() === path
      const isForced = headers?.['Cache-Control'] === 'no-cache'
      const reply = await (isRecord ? cache.read(`${path}|GET|`, () => send(path, order), isForced) : send(path, order))
      // Stands before the check below, so the work lists hear of a new production even if the
      // owner has changed while it was being created.
      if (method === 'POST' && path === PROMO_CREATIONS_PATH) notifyWorkListsChanged('promos')
      // Checked again after the wait: a reply that arrives after a change of owner or service must
      // not reach the caller.
      requireLive()
      return reply
    } catch (error) {
      // An ended session takes precedence over whatever error the request itself brought.
      requireLive()
      throw toPromoServiceError(error)
    }
  }

  const latestPath = (): string => `${PROMO_CREATIONS_PATH}/${latest?.id ?? record.productionId}`

  /** Takes a reply for the newest record, unless there is a newer one. */
  function accept(reply: unknown, expectedId = latest?.id): PromoCreationRecord {
    const creation = decodePromoCreation(reply)
    const isOwn =
      creation.owner_id === ownerId &&
      creation.work_id === source.workId &&
      creation.version_id === source.versionId &&
      (!expectedId || creation.id === expectedId)
    if (!isOwn) throw new PromoServiceError('制作来源已变化，请重新进入', 'forbidden')
    // With revision 7 at hand, a late reply of revision 6 is dropped and 7 is returned, while
    // another 7 replaces it. Callers therefore get the newest record, which needn't be the reply
    // they passed in.
    if (latest?.id !== creation.id || creation.revision >= latest.revision) latest = creation
    return latest
  }

  function remember(changes: Partial<PromoPreparationRecord>): void {
    requireLive()
    const next = { ...record, ...changes }
    // Storage comes first: if writing fails, the record in memory stays as it was and the step
    // that depends on it isn't sent.
    kept.remember(next)
    record = next
  }

  /** What has come to its end, as the server shows it. */
  function reconcile(creation: PromoCreationRecord): PromoCreationRecord {
    const { preparationRetryRevision: retried, admissionPending, draft } = record
    const { revision, assembly, draft: saved } = creation
    // A step may be repeated if it is noted locally, the server shows no trace of it and the
    // server still permits it.
    repeatable = {
      admission: admissionPending === true && !creation.admission_recorded && creation.can_request_admission === true,
      retry: revision === retried && assembly?.can_retry === true,
    }
    // For a retry noted at revision 5, either a record at another revision or a last retry
    // revision of 5 shows that the matter is closed.
    if (retried !== undefined && (revision !== retried || assembly?.last_retry_revision === retried)) {
      remember({ preparationRetryRevision: undefined })
      repeatable.retry = false
    }
    if (admissionPending && creation.admission_recorded) remember({ admissionPending: false })
    // The same words at a later revision mean that the draft has arrived, even if the reply to it
    // was lost.
    if (draft && revision > draft.expected_revision && isSameDraft(saved, draft)) remember({ draft: null })
    return creation
  }

  async function read(isForced = true): Promise<PromoCreationRecord> {
    const id = latest?.id ?? record.productionId
    if (!id) throw new PromoServiceError('请先开始制作')
    // Forced unless the caller passes false, which lets the cache answer.
    const headers: Record<string, string> = isForced ? { 'Cache-Control': 'no-cache' } : {}
    return reconcile(accept(await request(`${PROMO_CREATIONS_PATH}/${id}`, { headers }), id))
  }

  return {
    source,
    wanted,
    ownerId,
    lease,
    request,
    accept,
    remember,
    reconcile,
    read,
    // Handed out as functions because the variables behind them are reassigned; a copied value
    // would go stale.
    record: () => record,
    latest: () => latest,
    requireLatest(): PromoCreationRecord {
      if (!latest) throw new PromoServiceError('请先读取制作进度')
      return latest
    },
    path: latestPath,
    repeatable: () => repeatable,
    // Withdraws the permission once a step is sent, until another reading grants it again.
    noteSent: (step: keyof typeof repeatable) => void (repeatable = { ...repeatable, [step]: false }),
    restoreError: () => restoreError,
    /** Another window may be creating the same production by now. */
    findCreateKey(): string | null {
      // Storage is read afresh, since the record in memory knows just this client's own changes.
      const { createKey, productionId } = readPreparationRecord(kept.restore(), wanted)
      return productionId ? null : createKey
    },
    /** Takes up what was begun for a production that has just been found. */
    adopt(reply: unknown): PromoCreationRecord {
      const { id } = accept(reply, undefined)
      // Must come before `reconcile`, which compares the reply with the record that is set here.
      remember(readPreparationRecord(kept.restore(id), { ...wanted, productionId: id }))
      return reconcile(accept(reply, id))
    },
    forget(): void {
      // Without this, `accept` would go on expecting the old id and refuse the next production.
      latest = null
      remember({ productionId: null, createKey: null, draft: null, ...noSteps })
    },
    end(): void {
      isEnded = true
      latest = null
    },
  }
}

const noSteps = { admissionPending: false, preparationRetryRevision: undefined }

interface DraftText {
  item_ref: string | null
  comment: string
  pending: object | null
}

/** Compares only what the creator has written. */
export const isSameDraft = (one: DraftText, other: DraftText): boolean => {
  // The expected revision is left out, so the same words match across revisions. The array fixes
  // the order of the three fields, but the order of keys inside `pending` still counts.
  const textOf = ({ item_ref, comment, pending }: DraftText): string => JSON.stringify([item_ref, comment, pending])
  return textOf(one) === textOf(other)
}
