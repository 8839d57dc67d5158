/*
 * Stores one entry for each upload and, for each owner, an index of task ids, because loading goes
 * by the index. Records are validated both when saved and when loaded. If the storage can't be
 * reached, saving goes to a map in memory, and loading merges that map with what is stored.
 */
import { storage, type KeyValueStorage } from '@/platform/storage'
import { readUploadRecord, type PromoUploadRecord } from './upload-record'

/** Keeps what uploads need after a restart, for each person apart. */
export interface PromoUploadRecordStore {
  loadForOwner(ownerId: string): Promise<PromoUploadRecord[]>
  save(record: PromoUploadRecord): Promise<void>
  remove(taskId: string, ownerId: string): Promise<void>
}

export const promoUploadIndexKey = (ownerId: string): string => `lumo.promoUpload.index.v1:${ownerId}`
const recordKey = (ownerId: string, taskId: string): string => `lumo.promoUpload.record.v1:${ownerId}:${taskId}`

export function createPromoUploadRecordStore(store: KeyValueStorage = storage): PromoUploadRecordStore {
  /** Used while nothing can be stored at all. Lost with the app. */
  const fallback = new Map<string, PromoUploadRecord>()

  function isReachable(): boolean {
    try {
      // Listing the keys serves as a probe: it changes nothing and throws when the storage can't
      // be used.
      store.keys()
      return true
    } catch {
      return false
    }
  }

  function readIndex(ownerId: string): string[] {
    const ids: unknown = store.get(promoUploadIndexKey(ownerId))
    // The stored value may be anything. What isn't an array counts as empty, and blank, repeated
    // or non-text ids are left out.
    return Array.isArray(ids) ? [...new Set(ids.filter((id) => typeof id === 'string' && id.trim() !== ''))] : []
  }

  function readOwn(ownerId: string): PromoUploadRecord[] {
    const ids = readIndex(ownerId)
    const records = ids.flatMap((taskId) => {
      const record = readUploadRecord(store.get(recordKey(ownerId, taskId)))
      // A record counts only if it names the same owner and task as the key it was found under.
      return record?.ownerUserId === ownerId && record.taskId === taskId ? [record] : []
    })
    // Some ids had no usable record, so the index is cut down to those that did. With t1 damaged
    // and t2 sound, it becomes just t2.
    if (records.length < ids.length) {
      try {
        store.set(
          promoUploadIndexKey(ownerId),
          records.map(({ taskId }) => taskId),
        )
      } catch {
        // The next load finds the same.
      }
    }
    return records
  }

  function write(record: PromoUploadRecord): void {
    const { ownerUserId: ownerId, taskId } = record
    // The record goes in before the index, so the index doesn't name a new upload that isn't
    // stored yet.
    store.set(recordKey(ownerId, taskId), record)
    const ids = readIndex(ownerId)
    if (ids.includes(taskId)) return
    try {
      store.set(promoUploadIndexKey(ownerId), [...ids, taskId])
    } catch (error) {
      // Only a newly listed id gets this far. Without its index entry the record would never be
      // loaded, so it is taken out again.
      store.remove(recordKey(ownerId, taskId))
      throw error
    }
  }

  return {
    async loadForOwner(owner) {
      const ownerId = owner.trim()
      if (!ownerId) return []
      const kept = [...fallback.values()].filter(({ ownerUserId }) => ownerUserId === ownerId)
      const records = new Map((isReachable() ? readOwn(ownerId) : []).map((record) => [record.taskId, record]))
      // A copy in memory replaces a stored one with the same task id, as it was saved while the
      // storage couldn't take it.
      for (const record of kept) records.set(record.taskId, record)
      return [...records.values()]
    },
    async save(value) {
      const record = readUploadRecord(value)
      if (!record) throw new Error('promo_upload_resume_record_invalid')
      const key = recordKey(record.ownerUserId, record.taskId)
      if (!isReachable()) return void fallback.set(key, record)
      write(record)
      // Only after a successful write. If that throws, an earlier copy in memory is kept.
      fallback.delete(key)
    },
    async remove(taskId, owner) {
      const ownerId = owner.trim()
      if (!ownerId || !taskId.trim()) return
      fallback.delete(recordKey(ownerId, taskId))
      if (!isReachable()) return
      // If writing the index fails after this, it still names the task, but the next load finds no
      // record and leaves it out.
      store.remove(recordKey(ownerId, taskId))
      store.set(
        promoUploadIndexKey(ownerId),
        readIndex(ownerId).filter((id) => id !== taskId),
      )
    },
  }
}
