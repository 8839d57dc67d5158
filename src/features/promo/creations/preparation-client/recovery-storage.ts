/*
 * Keeps the recovery records in local storage under keys built from the lane, origin, owner, work
 * and version. restore finds the record for a named production, for a creation key or, through the
 * pointer, for the last production; remember writes the production's record and moves the pointer.
 * A pointer that still has open work of its own is merged into the production's record once, after
 * which that record alone counts.
 */
import { isObjectRecord } from '@/lib/object-record'
import { storage } from '@/platform/storage'
import { WORKBENCH_ID_PATTERN } from '../../workbench/records/fields'
import { invalidPromoData, PromoServiceError } from '../promo-service-error'
import type { PromoPreparationRecord, WantedRecord } from './preparation-record'

type Stored = Record<string, unknown>

/** A record that can't be read may name a production, so nothing is begun in its place. */
function readStored(key: string): Stored | undefined {
  // Nothing stored comes back as undefined, while any other value that isn't an object throws.
  const value = storage.get(key) ?? ''
  if (value !== '' && !isObjectRecord(value)) throw invalidPromoData()
  return value || undefined
}

/**
 * Each production has a record of its own. If a story is opened without naming one, the pointer of its version leads to
 * the last one.
 */
export function createRecoveryStorage(
  place: { lane: string; origin: string; ownerId: string },
  { source, productionId, createKey }: WantedRecord,
) {
  const parts = [place.lane, place.origin, place.ownerId, source.workId, source.versionId]
  // Each part is encoded, so a colon inside one becomes %3A and can't shift the borders between
  // them. The colon at the end keeps version 'v1' from matching the keys of 'v10'.
  const pointerKey = `${['lumo-promo-preparation-v1', ...parts].map(encodeURIComponent).join(':')}:`
  const keyOf = (id: string): string => pointerKey + encodeURIComponent(id)
  const isNamed = Boolean(productionId || createKey)

  function findByCreateKey(): Stored | undefined {
    // A creation key isn't part of any storage key, so the records of this version are searched. A
    // match counts only if it lies under the key that its own production id gives.
    return storage
      .keys()
      .filter((key) => key.startsWith(pointerKey) && WORKBENCH_ID_PATTERN.test(key.slice(pointerKey.length)))
      .map((key) => ({ key, record: storage.get<Stored>(key) }))
      .find(({ key, record }) => record?.createKey === createKey && key === keyOf(String(record?.productionId)))?.record
  }

  /** The pointer held drafts before productions had records of their own. */
  function merge(id: string, record: Stored | undefined, pointer: Stored): Stored {
    const [own, older] = [record?.draft, pointer.draft]
    const isOther = record !== undefined && record.productionId !== id
    // Equal drafts in both places are no conflict, since either can be kept.
    const haveTwoDrafts = Boolean(own && older) && JSON.stringify(own) !== JSON.stringify(older)
    // A draft in one record and an open admission in the other can't be joined, because a single
    // record would then claim both.
    const isAtOdds = (own && pointer.admissionPending === true) || (older && record?.admissionPending === true)
    if (isOther || haveTwoDrafts || isAtOdds) {
      throw new PromoServiceError('本机有不同的待核对制作记录，请核对后重试', 'conflict')
    }
    // The production's record goes over the pointer's, so its values win. The open admission is
    // kept if either has it.
    const merged = {
      ...pointer,
      ...record,
      createKey: record?.createKey ?? pointer.createKey ?? null,
      draft: own ?? older ?? null,
      admissionPending: record?.admissionPending === true || pointer.admissionPending === true,
      canonicalVersion: 1,
    }
    // Saved with canonicalVersion 1, so the next restore returns this record without looking at
    // the pointer's draft again.
    write(keyOf(id), merged)
    return merged
  }

  function write(key: string, record: object): void {
    try {
      storage.set(key, record)
    } catch {
      throw new PromoServiceError('无法保存操作恢复信息，请检查本机存储后重试')
    }
  }

  return {
    restore(wantedId = productionId): Stored | undefined {
      // With only a creation key the pointer is not consulted, as it may lead to another
      // production.
      if (createKey && !wantedId) return findByCreateKey()
      const pointer = readStored(pointerKey)
      const id = wantedId ?? (typeof pointer?.productionId === 'string' ? pointer.productionId : undefined)
      // No production is known yet, so the pointer itself is the record, for instance one holding
      // just a creation key.
      if (!id) return pointer
      const record = readStored(keyOf(id))
      if (record?.canonicalVersion === 1 || pointer?.productionId !== id) return record
      // The pointer has nothing open, so there is nothing to merge.
      if (record && !pointer.draft && pointer.admissionPending !== true) return record
      return merge(id, record, pointer)
    },

    remember(record: PromoPreparationRecord): void {
      const { productionId: id, preparationRetryRevision: _retry, ...rest } = record
      // The production's record comes first. If this write fails, the pointer still leads to where
      // it did before.
      if (id) write(keyOf(id), { ...record, canonicalVersion: 1 })
      // Opening a particular production must not change which one counts as the last.
      if (isNamed) return
      // Once there is an id, the pointer gives up its draft, admission and retry, which are kept
      // in the production's record alone.
      write(pointerKey, id ? { ...rest, productionId: id, draft: null, admissionPending: false } : record)
    },
  }
}
