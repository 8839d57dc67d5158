/*
 * Checks which debug fields survive cleaning and how the stored list of events is capped. The list
 * is read back through the same storage key that the recorder writes, so the second test sees what
 * is really persisted.
 */
import { expect, it } from 'vitest'
import { recordPromoUploadDebugEvent, sanitizePromoDebugFields } from './promo-upload-debug'
import { storage } from './storage'

const stored = (): Array<Record<string, unknown>> => JSON.parse(storage.get<string>('lumo-promo-debug') ?? '[]')

it.each([
  [
    { taskId: 'task-1', phase: 'uploading', partNumber: 1 },
    { taskId: 'task-1', phase: 'uploading', partNumber: 1 },
  ],
  [{ taskId: 'a'.repeat(101), phase: 'elsewhere', partNumber: 0 }, {}],
  [{ taskId: 'a.b', completedBytes: 0, totalBytes: 1.5, elapsedMs: -1 }, { completedBytes: 0 }],
  [{ taskId: '0123456789abcdef0123456789ABCDEF' }, {}],
  [{ taskId: 'my-token' }, {}],
  [{ errorCode: '/storage/video.mp4' }, { errorCode: 'promo_upload_unknown_error' }],
  [{ errorCode: null }, {}],
])('keeps of %o only what may be read by others', (fields, kept) => {
  expect(sanitizePromoDebugFields(fields)).toEqual(kept)
})

it('keeps the last eight events, without a word of what it does not know', () => {
  recordPromoUploadDebugEvent('https://example.com/?token=1')
  // With the unknown event before them these seven make eight, so nothing has been dropped yet.
  // The ninth event below pushes out the unknown one, and part 1 becomes the first.
  for (let index = 0; index < 7; index++) recordPromoUploadDebugEvent('uploading', { partNumber: index + 1 })
  expect(stored()[0]).toMatchObject({ event: 'unknown' })
  recordPromoUploadDebugEvent('lifecycle_pause_failed', { errorCode: 'promo_upload_lifecycle_pause_failed' })
  expect(stored()).toHaveLength(8)
  expect(stored()[0]).toMatchObject({ event: 'uploading', partNumber: 1 })
  // The order of the keys counts here: the time and the name come before the cleaned fields.
  expect(Object.keys(stored()[7] ?? {})).toEqual(['t', 'event', 'errorCode'])
})
