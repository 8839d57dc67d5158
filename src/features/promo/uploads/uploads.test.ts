import { expect, it, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { openVoicePhone } from '../../../../tests/support/voice-phone'
import { createPromoUploadManager, type PromoUploadManager } from './create-promo-upload-manager'
import { createManualPromoControlPlane } from './manual-promo-control-plane'
import { createRuntimeMediaUploadPort } from './media-port/runtime-port'
import { PROMO_UPLOAD_PART_SIZE_BYTES, type PromoUploadSnapshot } from './upload-record'
import { createPromoUploadRecordStore } from './upload-record-store'
import type { PromoUploadInput } from './upload-tasks'

const MEGABYTE = 1_048_576
const PUT = /^PUT \/media\/uploads\//
const input: PromoUploadInput = {
  ...{ taskId: 'cut-1', novelVersionId: 'story-umbrella-v1', sourceUri: '/tmp/cut.mp4' },
  ...{ originalFilename: ' 片段 10:30.mp4 ', contentSource: 'non_ai', parameters: { starring: 'self' } },
}

async function open(megabytes = 12) {
  const phone = await openVoicePhone()
  const file = new Uint8Array(megabytes * MEGABYTE).map((_, index) => index >> 12)
  const waits: number[] = []
  // Keeps its files while the app is closed, as Android's module does.
  const native = createRuntimeMediaUploadPort(async () => file)
  const sizes = () => phone.sent.filter((request) => PUT.test(request)).length
  const start = (): PromoUploadManager =>
    createPromoUploadManager({
      ...{ native, controlPlane: createManualPromoControlPlane(), recordStore: createPromoUploadRecordStore() },
      ...{ sleep: async (ms) => void waits.push(ms), now: () => new Date() },
    })
  const fail = (path: string, does: string) => phone.call('POST', '/dev/faults', { path, does, times: 1 })
  return { phone, native, waits, sizes, start, fail }
}

it('uploads a film in parts, binds it once, and leaves nothing behind', async () => {
  const { phone, start, sizes } = await open()
  const manager = start()
  const seen: PromoUploadSnapshot[] = []
  manager.subscribe('cut-1', (snapshot) => seen.push(snapshot))
  const done = await manager.start(input)
  expect(done).toMatchObject({ phase: 'completed', progressPercent: 100, errorCode: null })
  expect(sizes()).toBe(3)
  const uploading = seen.filter(({ phase }) => phase === 'uploading').map(({ completedBytes }) => completedBytes)
  expect(uploading).toEqual([...uploading].sort((one, other) => one - other))
  expect([...new Set(seen.map(({ phase }) => phase))]).toEqual([
    ...['staging', 'hashing', 'ready_to_upload', 'uploading', 'finalizing', 'verifying', 'completed'],
  ])
  expect(await readOwnFilms()).toEqual([expect.objectContaining({ assetId: done.assetId })])
  await vi.waitFor(() => expect(phone.stored.storage.getItem(recordKeys(phone.stored.storage)[0] ?? '')).toBeNull())
})

/** Those that were brought along. */
async function readOwnFilms(): Promise<object[]> {
  const { data } = await getConsumerApiClient().request('/api/v1/promo-videos')
  return (data as { items: { assetId: string }[] }).items.filter(({ assetId }) => assetId.startsWith('promo-own-'))
}

const recordKeys = (storage: Storage): string[] =>
  Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '').filter((key) =>
    key.startsWith('lumo.promoUpload.record'),
  )

it('sends only what is missing after it was paused in the middle of a part, and the app closed', async () => {
  const { start, sizes } = await open()
  const manager = start()
  manager.subscribe('cut-1', ({ completedBytes }) => {
    if (completedBytes > PROMO_UPLOAD_PART_SIZE_BYTES && sizes() === 1) void manager.pauseActive()
  })
  expect(await manager.start(input)).toMatchObject({ phase: 'paused' })
  const before = sizes()

  const next = start()
  expect(await next.restoreForCurrentOwner()).toMatchObject([{ phase: 'paused', progressPercent: 42 }])
  expect(await next.resume('cut-1')).toMatchObject({ phase: 'completed' })
  expect(sizes() - before).toBe(2)
})

it.each([
  ['POST /api/v1/upload-sessions/*/parts', 'drop-answer'],
  ['POST /api/v1/upload-sessions/*/parts', 'drop-request'],
  ['POST /api/v1/upload-sessions/*/finalize', 'drop-answer'],
  ['POST /api/v1/upload-sessions/*/finalize', 'drop-request'],
  ['PUT /media/uploads/*', 'drop-answer'],
])('gets through although %s meets %s', async (call, does) => {
  const { phone, start } = await open(6)
  const [method = '', path = ''] = call.split(' ')
  await phone.call('POST', '/dev/faults', { method, path, does, times: 1 })
  expect(await start().start(input)).toMatchObject({ phase: 'completed' })
  expect(await readOwnFilms()).toHaveLength(1)
  expect(await phone.call('GET', '/dev/faults')).toEqual([])
})

it('renews a permission that has run out once, and says what the storage has against the second', async () => {
  const { phone, start, sizes } = await open(1)
  const refuse = (times: number) =>
    phone.call('POST', '/dev/faults', { method: 'PUT', path: '/media/uploads/*', does: 'refuse', status: 403, times })
  await refuse(1)
  expect(await start().start(input)).toMatchObject({ phase: 'completed' })
  expect(sizes()).toBe(2)
  await refuse(2)
  const manager = start()
  await expect(manager.start({ ...input, taskId: 'cut-2' })).rejects.toThrow('part_upload_rejected')
  expect(manager.getSnapshot('cut-2')).toMatchObject({ phase: 'failed', errorCode: 'http_403' })
})

it('takes everything away when it is cancelled, also when some of it is gone already', async () => {
  const { phone, start } = await open()
  const manager = start()
  const cancelled = new Promise<PromoUploadSnapshot>((resolve) => {
    manager.subscribe('cut-1', ({ phase, completedBytes }) => {
      if (phase === 'uploading' && completedBytes > PROMO_UPLOAD_PART_SIZE_BYTES)
        resolve(manager.confirmCancel('cut-1'))
    })
  })
  await phone.call('POST', '/dev/faults', {
    method: 'DELETE',
    path: '/api/v1/promo-videos/*',
    does: 'drop-answer',
    times: 1,
  })
  await manager.start(input)
  expect(await cancelled).toMatchObject({ phase: 'cancel_pending', errorCode: 'network_error' })
  await expect(manager.resume('cut-1')).rejects.toThrow('promo_upload_cancel_pending')
  expect(await manager.confirmCancel('cut-1')).toMatchObject({ phase: 'cancelled', errorCode: null })
  expect([await readOwnFilms(), recordKeys(phone.stored.storage)]).toEqual([[], []])
})

it('leaves the upload to its owner when somebody else signs in', async () => {
  const { phone, start, sizes } = await open()
  const manager = start()
  const seen: string[] = []
  manager.subscribe('cut-1', ({ completedBytes, phase }) => {
    seen.push(phase)
    if (completedBytes === PROMO_UPLOAD_PART_SIZE_BYTES && sizes() === 1) void phone.signIn('chenmo')
  })
  expect(await manager.start(input)).toMatchObject({ phase: 'uploading' })
  expect(seen).not.toContain('failed')
  expect(await start().restoreForCurrentOwner()).toEqual([])
  await phone.signIn('linwan')
  expect(await start().restoreForCurrentOwner()).toMatchObject([{ phase: 'paused' }])
})
