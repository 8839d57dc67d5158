/*
 * Tests the record store through a key-value storage over the browser's localStorage, and once
 * over a storage that can't be opened. The cases cover damaged records, keeping owners apart,
 * removal and the fallback in memory. The last test looks at the snapshot made from a record.
 */
import { expect, it } from 'vitest'
import { createKeyValueStorage } from '@/platform/storage'
import { PROMO_UPLOAD_PART_SIZE_BYTES, snapshotOfRecord, type PromoUploadRecord } from './upload-record'
import { createPromoUploadRecordStore, promoUploadIndexKey } from './upload-record-store'

const part = (partNumber: number) => ({ partNumber, etag: `e${partNumber}`, sha256: 'b'.repeat(64) })
/**
 * A valid record of exactly two parts with the first one confirmed. The tests change single fields
 * of it, so each case fails for one reason.
 */
const record = (changes: Partial<PromoUploadRecord> = {}): PromoUploadRecord => ({
  schemaVersion: 1,
  taskId: 't1',
  ownerUserId: 'lin',
  assetId: 'a1',
  novelVersionId: 'v1',
  stagedFileId: 't1',
  originalFilename: '片段.mp4',
  sizeBytes: 2 * PROMO_UPLOAD_PART_SIZE_BYTES,
  mimeType: 'video/mp4',
  sha256: 'a'.repeat(64),
  partSizeBytes: PROMO_UPLOAD_PART_SIZE_BYTES,
  uploadSessionId: 's1',
  confirmedParts: [part(1)],
  state: 'uploading',
  updatedAt: '2026-12-23T08:00:00Z',
  ...changes,
})

function open() {
  // Emptied each time, so that no test finds the records of another.
  window.localStorage.clear()
  const storage = createKeyValueStorage(() => window.localStorage)
  return { storage, store: createPromoUploadRecordStore(storage) }
}

// The record has room for two parts, so part 3 lies beyond the last one.
it.each([
  ['a part beyond the last', { confirmedParts: [part(3)] }],
  ['a name with a folder', { originalFilename: 'a/b.mp4' }],
  ['an impossible size', { sizeBytes: 0 }],
  ['an unknown source', { contentSource: 'maybe' as 'ai' }],
  ['something else', { extra: 1 } as object],
])('drops a record with %s, and nothing besides', async (_what, changes) => {
  const { storage, store } = open()
  await store.save(record())
  await store.save(record({ taskId: 't2' }))
  // Written straight into the storage, since save would refuse it. The key is spelled out, so a
  // change to its format makes this test fail.
  storage.set('lumo.promoUpload.record.v1:lin:t1', { ...record(), ...changes })
  expect(await store.loadForOwner('lin')).toEqual([record({ taskId: 't2' })])
  // Loading has also taken t1 out of the index, while t2 stays.
  expect(storage.get(promoUploadIndexKey('lin'))).toEqual(['t2'])
  await expect(store.save({ ...record(), ...changes })).rejects.toThrow('promo_upload_resume_record_invalid')
})

it('tells nobody of the uploads of somebody else, and forgets those that are removed', async () => {
  const { store } = open()
  await store.save(record())
  // Saving the same record twice must still give one entry.
  await store.save(record())
  expect([await store.loadForOwner('chen'), (await store.loadForOwner(' lin ')).length]).toEqual([[], 1])
  await store.remove('t1', 'lin')
  expect(await store.loadForOwner('lin')).toEqual([])
})

it('keeps records for as long as the app runs on a phone that stores nothing', async () => {
  const store = createPromoUploadRecordStore(
    createKeyValueStorage(() => {
      throw new Error('SecurityError')
    }),
  )
  await store.save(record())
  expect(await store.loadForOwner('lin')).toHaveLength(1)
})

it('shows an upload from before a restart as paused, as far as it has come', () => {
  // One of two equal parts is confirmed, which makes 50 percent.
  expect(snapshotOfRecord(record())).toMatchObject({ phase: 'paused', progressPercent: 50 })
})
