/**
 * Keeps records in two maps that live as long as the module, one by resource and one by event.
 * `commitReadingRecord` writes both or neither, and only after its checks have passed.
 */
export interface ReadingRecord {
  resourceId: string
  kind: 'reader'
  position: number
  updatedAt: number
  clientEventId: string
}

type CommitResult =
  | { ok: true; record: ReadingRecord; applied: boolean }
  | { ok: false; reason: 'invalid_position' | 'resource_mismatch' | 'stale_replay' }

const byResource = new Map<string, ReadingRecord>()
const byEvent = new Map<string, ReadingRecord>()

/** Notes what was read since the app was started. One event counts once. */
export function commitReadingRecord({
  now,
  ...reading
}: Omit<ReadingRecord, 'updatedAt'> & { now: number }): CommitResult {
  if (!Number.isFinite(reading.position) || reading.position < 0) return { ok: false, reason: 'invalid_position' }
  const known = byEvent.get(reading.clientEventId)
  if (known && known.resourceId !== reading.resourceId) return { ok: false, reason: 'resource_mismatch' }
  // A repeated event is still ok, but gives back the first record: the new position and time are
  // not stored.
  if (known) return { ok: true, record: known, applied: false }
  // An equal time passes; only an earlier one is refused.
  if ((byResource.get(reading.resourceId)?.updatedAt ?? 0) > now) return { ok: false, reason: 'stale_replay' }
  const record: ReadingRecord = { ...reading, updatedAt: now }
  byResource.set(record.resourceId, record)
  byEvent.set(record.clientEventId, record)
  return { ok: true, record, applied: true }
}
