/*
 * Runs the upload manager against a simulated phone and server, through its public calls. A shared
 * setup supplies a film of chosen size, notes which parts are sent, and offers hooks for what
 * happens during a send or a wait. Faults are ordered from the server beforehand. A second manager
 * over the same files and storage stands for the app being opened again. The cases cover
 * finishing, restarts, pauses, lost answers, refusals, cancelling and a change of owner.
 */
import { expect, it, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { uploadPart } from '@/api/uploads/upload-part'
import { eventually, openVoicePhone } from '../../../../tests/support/voice-phone'
import { createPromoUploadManager, type PromoUploadManager } from './create-promo-upload-manager'
import { createLazyManualPromoControlPlane, manualPromoModule } from './lazy-control-plane'
import { MediaPortError, type NativeMediaUploadPort } from './media-port/media-port'
import { createRuntimeMediaUploadPort } from './media-port/runtime-port'
import { PROMO_UPLOAD_MAX_BYTES, PROMO_UPLOAD_PART_SIZE_BYTES, type PromoUploadSnapshot } from './upload-record'
import { createPromoUploadRecordStore } from './upload-record-store'
import type { PromoUploadInput } from './upload-tasks'

/**
 * A part holds exactly five of these, which keeps the expected lists in whole numbers.
 */
const MEGABYTE = 1_048_576
/**
 * Aims a fault at the sending of bytes and leaves the other calls alone.
 */
const STORAGE = { method: 'PUT', path: '/media/uploads/*' }
/**
 * The spaces and the colon in the name have to be cleaned before a record can be read back.
 */
const input: PromoUploadInput = {
  taskId: 'cut-1',
  novelVersionId: 'story-umbrella-v1',
  sourceUri: '/tmp/cut.mp4',
  originalFilename: ' 片段 10:30.mp4 ',
  contentSource: 'non_ai',
  parameters: { starring: 'self' },
}

/**
 * Shifting by 20 bits divides by 1_048_576, so byte 5_242_880 holds 5, and a part that begins
 * there is noted as "5+5".
 */
async function open(megabytes = 12) {
  const phone = await openVoicePhone()
  // Each megabyte is filled with its own number.
  const file = new Uint8Array(megabytes * MEGABYTE).map((_, index) => index >> 20)
  /** What was sent, in megabytes: where it begins in the file, and how much it is. */
  const sent: string[] = []
  // Tests replace these two while an upload runs, so they are looked up at each call.
  const during = { put: async (): Promise<unknown> => undefined, wait: async (): Promise<unknown> => undefined }
  // Keeps its files while the app is closed, as Android's module does.
  const native = createRuntimeMediaUploadPort(
    async () => file,
    async (part) => {
      const bytes = new Uint8Array(part.bytes)
      // Noted before the hook and the real request, so a part that hangs or is refused is in the
      // list too.
      sent.push(`${bytes[0]}+${bytes.length / MEGABYTE}`)
      await during.put()
      return uploadPart(part)
    },
  )
  // Each call gives a manager with an empty memory over the same film and storage.
  const start = (changes: Partial<NativeMediaUploadPort> = {}): PromoUploadManager =>
    createPromoUploadManager({
      native: { ...native, ...changes },
      controlPlane: createLazyManualPromoControlPlane(),
      recordStore: createPromoUploadRecordStore(),
      sleep: async () => void (await during.wait()),
    })
  // One time unless the fault brings its own count.
  const fail = (fault: object) => phone.call('POST', '/dev/faults', { times: 1, ...fault })
  // Waits for exactly this many sends to reach the server, whether they succeed or not.
  const reached = (part: number) => eventually(() => expect(phone.sent.filter(isPut)).toHaveLength(part))
  return { phone, native, sent, during, start, fail, reached }
}
const isPut = (request: string): boolean => request.startsWith('PUT /media/uploads/')

it('uploads a film in parts, binds it once, and leaves nothing behind', async () => {
  const { phone, start, sent } = await open()
  const manager = start()
  const seen: PromoUploadSnapshot[] = []
  manager.subscribe('cut-1', (snapshot) => seen.push(snapshot))
  const done = await manager.start(input)
  expect(done).toMatchObject({ phase: 'completed', progressPercent: 100, errorCode: null })
  // 12 MiB make two full parts and a rest of 2.
  expect(sent).toEqual(['0+5', '5+5', '10+2'])
  const uploading = seen.filter(({ phase }) => phase === 'uploading').map(({ completedBytes }) => completedBytes)
  // Equal to its own sorted copy, so the bytes never go down while parts are sent.
  expect(uploading).toEqual([...uploading].sort((one, other) => one - other))
  // A set keeps the order of first appearance, so this checks the course of the phases as well.
  expect([...new Set(seen.map(({ phase }) => phase))]).toEqual([
    'staging',
    'hashing',
    'ready_to_upload',
    'uploading',
    'finalizing',
    'verifying',
    'completed',
  ])
  // Exactly one film, and the one that the upload named.
  expect(await readOwnFilms()).toEqual([expect.objectContaining({ assetId: done.assetId })])
  // The cleaning starts in a later turn, after the result is out, so it has to be waited for.
  await vi.waitFor(() => expect(phone.stored.storage.getItem(recordKeys(phone.stored.storage)[0] ?? '')).toBeNull())
})

/** Those that were brought along. */
async function readOwnFilms(): Promise<object[]> {
  const { data } = await getConsumerApiClient().request('/api/v1/promo-videos')
  return (data as { items: { assetId: string }[] }).items.filter(({ assetId }) => assetId.startsWith('promo-own-'))
}

/**
 * The storage holds other entries too, so only keys with this prefix count.
 */
const recordKeys = (storage: Storage): string[] =>
  Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '').filter((key) =>
    key.startsWith('lumo.promoUpload.record'),
  )

it('sends only the second and the third part after the app was killed in the second', async () => {
  const { start, sent, during } = await open()
  // The first part gets through. The second never settles, which leaves the first manager hanging
  // as if the app had ended.
  const killed = new Promise<void>((kill) => {
    during.put = async () => {
      if (sent.length < 2) return
      kill()
      await new Promise(() => undefined)
    }
  })
  // Not awaited, because this promise never ends.
  void start().start(input)
  await killed
  during.put = async () => undefined
  // From here on the list shows only what the second manager sends.
  sent.length = 0

  const next = start()
  // One part of 12 MiB is 5 of 12, so 41.67, rounded to 42.
  expect(await next.restoreForCurrentOwner()).toMatchObject([{ phase: 'paused', progressPercent: 42 }])
  expect(await next.resume('cut-1')).toMatchObject({ phase: 'completed' })
  expect(sent).toEqual(['5+5', '10+2'])
})

it('breaks off what is under way when it is paused, and goes on as soon as somebody wants it', async () => {
  const { start, sent, during, fail, reached } = await open()
  // The storage never answers.
  during.put = async () => sent.length === 2 && fail({ ...STORAGE, does: 'hang' })
  const manager = start()
  const first = manager.start(input)
  await reached(2)
  await fail({ path: '/api/v1/auth/me', does: 'answer-late', delayMs: 100 })
  // Not awaited, so the resume below is asked for while the pause is still going on.
  void manager.pauseActive()
  const resumed = manager.resume('cut-1')
  expect(await first).toMatchObject({ phase: 'paused', progressPercent: 42 })
  expect(await resumed).toMatchObject({ phase: 'completed' })
  // The second part appears twice: its first try hung and was never confirmed.
  expect(sent).toEqual(['0+5', '5+5', '5+5', '10+2'])
})

/** Left after the first of two parts. */
async function openPaused() {
  // 6 MiB make one full part and a rest of 1.
  const opened = await open(6)
  const { start, sent, during } = opened
  const manager = start()
  // The second part is on the list when the pause comes, but it isn't confirmed yet.
  during.put = async () => sent.length === 2 && manager.pause('cut-1')
  expect(await manager.start(input)).toMatchObject({ phase: 'paused' })
  return { ...opened, manager }
}

it.each([
  ['is gone', null, 'staged_file_missing'],
  ['was changed', 'b'.repeat(64), 'promo_upload_local_hash_mismatch'],
])('says so when the film that is to go on %s', async (_, sha256, code) => {
  const { native, start } = await openPaused()
  // A new manager has no task in memory, so it depends on what was stored.
  const manager = start({
    async inspectPreparedLocalMedia(id) {
      // Size and type stay the same, so the comparison gets as far as the hash.
      if (sha256) return { ...(await native.inspectPreparedLocalMedia(id)), sha256 }
      throw new MediaPortError('staged_file_missing')
    },
  })
  await expect(manager.resume('cut-1')).rejects.toThrow(code)
  expect(manager.getSnapshot('cut-1')).toMatchObject({ phase: 'failed', errorCode: code })
})

it('has failed, and sends nothing, when the server has given it up meanwhile', async () => {
  const { phone, sent, manager } = await openPaused()
  const [key = ''] = recordKeys(phone.stored.storage)
  const { uploadSessionId } = JSON.parse(phone.stored.storage.getItem(key) ?? '')
  // Ended straight at the server, so the manager learns of it only when it reads the session.
  await getConsumerApiClient().request(`/api/v1/upload-sessions/${uploadSessionId}/abort`, { method: 'POST' })
  const before = sent.length
  const failed = { phase: 'failed', errorCode: 'promo_upload_session_aborted' }
  // Resolves and doesn't reject, as an upload that the server gave up isn't an error of this call.
  expect(await manager.resume('cut-1')).toMatchObject(failed)
  expect(sent).toHaveLength(before)
})

it('sends nothing any more when it is paused while it waits for another try', async () => {
  const { start, sent, during, fail } = await open(1)
  // A single 503 leads to a wait before the next try, and the pause is placed in that wait.
  await fail({ ...STORAGE, does: 'refuse', status: 503 })
  const manager = start()
  during.wait = () => manager.pause('cut-1')
  expect(await manager.start(input)).toMatchObject({ phase: 'paused' })
  // One entry shows that no second try was made after the wait.
  expect(sent).toEqual(['0+1'])
})

it('says that a film is too large', async () => {
  const { phone, start } = await open(1)
  // One byte above the limit. The port only claims this size, so no such file has to be made.
  const sizeBytes = PROMO_UPLOAD_MAX_BYTES + 1
  const manager = start({
    prepareLocalMedia: async ({ taskId, originalFilename, sourceUri: stagedPath }) => ({
      stagedFileId: taskId,
      originalFilename,
      stagedPath,
      sizeBytes,
      mimeType: 'video/mp4',
      sha256: 'a'.repeat(64),
      durationMs: null,
      width: null,
      height: null,
      frameRate: null,
      estimatedBitrateBps: null,
    }),
  })
  await expect(manager.start(input)).rejects.toThrow('promo_upload_size_invalid')
  expect(manager.getSnapshot('cut-1')).toMatchObject({ phase: 'failed', errorCode: 'promo_upload_size_invalid' })
  // The size is refused after staging and before the draft is made, so there is nothing to take
  // back on the server.
  expect(phone.sent).not.toContain('POST /api/v1/promo-videos')
  // Cancelling works although the upload had no draft and no session.
  expect(await manager.confirmCancel('cut-1')).toMatchObject({ phase: 'cancelled' })
})

it('has finished when the server has the film, though the phone has no room left to note it', async () => {
  const { phone, start } = await open(1)
  const manager = start()
  // The record of the finished upload is written while the phase is still verifying, so that write
  // finds no room. The completed phase makes room again.
  manager.subscribe('cut-1', ({ phase }) => (phone.stored.isFull = phase === 'verifying'))
  expect(await manager.start(input)).toMatchObject({ phase: 'completed', errorCode: null })
})

it.each([
  ['POST /api/v1/upload-sessions/*/parts', 'drop-answer'],
  ['POST /api/v1/upload-sessions/*/parts', 'drop-request'],
  ['POST /api/v1/upload-sessions/*/finalize', 'drop-answer'],
  ['POST /api/v1/upload-sessions/*/finalize', 'drop-request'],
  ['PUT /media/uploads/*', 'drop-answer'],
])('gets through although %s meets %s', async (call, does) => {
  // Two parts, so the run has to go on after the part that met the fault.
  const { phone, start, fail } = await open(6)
  const [method = '', path = ''] = call.split(' ')
  await fail({ method, path, does })
  expect(await start().start(input)).toMatchObject({ phase: 'completed' })
  // A call that is made again must not leave a second film.
  expect(await readOwnFilms()).toHaveLength(1)
  // An empty list shows that the fault was met and used up.
  expect(await phone.call('GET', '/dev/faults')).toEqual([])
})

it('renews a permission that has run out once, and says what the storage has against the second', async () => {
  const { phone, start, sent, fail } = await open(1)
  await phone.call('POST', '/dev/expired-grants', { next: 1 })
  expect(await start().start(input)).toMatchObject({ phase: 'completed' })
  // One part, sent twice: once with the permission that had run out and once with the new one.
  expect(sent).toHaveLength(2)
  // Refuses the renewed permission as well, which ends the upload.
  await fail({ ...STORAGE, does: 'refuse', status: 403, times: 2 })
  const manager = start()
  // The error's message and the snapshot's code differ here, as the code is worked out from the
  // error on its own.
  await expect(manager.start({ ...input, taskId: 'cut-2' })).rejects.toThrow('part_upload_rejected')
  expect(manager.getSnapshot('cut-2')).toMatchObject({ phase: 'failed', errorCode: 'http_403' })
})

it('takes everything away when it is cancelled, also when some of it is gone already', async () => {
  const { phone, start, fail } = await open()
  const manager = start()
  const cancelled = new Promise<PromoUploadSnapshot>((resolve) => {
    manager.subscribe('cut-1', ({ phase, completedBytes }) => {
      // One part is exactly the limit and not above it, so the cancel comes once two of the three
      // are confirmed.
      if (phase === 'uploading' && completedBytes > PROMO_UPLOAD_PART_SIZE_BYTES)
        resolve(manager.confirmCancel('cut-1'))
    })
  })
  // The draft is deleted but the phone never hears of it. The upload stays in cancel_pending, and
  // the second cancel meets a draft that is gone.
  await fail({ method: 'DELETE', path: '/api/v1/promo-videos/*', does: 'drop-answer' })
  // Resolves, as a run that was cancelled hands back its snapshot.
  await manager.start(input)
  expect(await cancelled).toMatchObject({ phase: 'cancel_pending', errorCode: 'network_error' })
  await expect(manager.resume('cut-1')).rejects.toThrow('promo_upload_cancel_pending')
  expect(await manager.confirmCancel('cut-1')).toMatchObject({ phase: 'cancelled', errorCode: null })
  expect([await readOwnFilms(), recordKeys(phone.stored.storage)]).toEqual([[], []])
})

it('takes a film away that the server has checked, but that could not be bound', async () => {
  const { phone, start, fail } = await open(1)
  // The film is checked and its id is known when this answer is lost, so the cancel has a film to
  // take away and not just a session.
  await fail({ path: '/api/v1/promo-videos/*/manual-final-cut', does: 'drop-answer' })
  const manager = start()
  await expect(manager.start(input)).rejects.toMatchObject({ code: 'network_error' })
  expect(await manager.confirmCancel('cut-1')).toMatchObject({ phase: 'cancelled', errorCode: null })
  expect([await readOwnFilms(), recordKeys(phone.stored.storage)]).toEqual([[], []])
})

it.each([
  ['gets through', 200],
  ['is refused', 404],
])('leaves the upload to its owner when somebody else signs in, whether the part under way %s', async (_, status) => {
  const { phone, start, sent, during, fail } = await open()
  const seen: string[] = []
  // The other person signs in while the second part is being sent, so its outcome, good or bad,
  // arrives for somebody else.
  during.put = async () => {
    if (sent.length < 2) return
    if (status !== 200) await fail({ ...STORAGE, does: 'refuse', status })
    await phone.signIn('chenmo')
  }
  const manager = start()
  manager.subscribe('cut-1', ({ phase }) => seen.push(phase))
  // The run ends without an error and leaves the phase where it was.
  expect(await manager.start(input)).toMatchObject({ phase: 'uploading' })
  // No third part is sent, and the listener never hears of a failure.
  expect([sent.length, seen.includes('failed')]).toEqual([2, false])
  expect(await start().restoreForCurrentOwner()).toEqual([])
  await phone.signIn('linwan')
  // Only the first part counts, whether the second got through or not, since it was never
  // confirmed.
  expect(await start().restoreForCurrentOwner()).toMatchObject([{ phase: 'paused', progressPercent: 42 }])
})

it('goes on with a film that was being read when somebody else signed in for a while', async () => {
  const { phone, native, start } = await open(1)
  const manager = start({
    async prepareLocalMedia(media) {
      const prepared = await native.prepareLocalMedia(media)
      // The sign-in changes after the film has been read and before the run goes on, so its next
      // check ends it.
      await phone.signIn('chenmo')
      return prepared
    },
  })
  await manager.start(input)
  await phone.signIn('linwan')
  // The same manager has to find the upload again, though it was told of another owner in between.
  expect(await manager.restoreForCurrentOwner()).toMatchObject([{ phase: 'paused' }])
  expect(await manager.resume('cut-1')).toMatchObject({ phase: 'completed' })
})

it('loads what talks to the server again, once that has failed', async () => {
  const { phone } = await open(1)
  const load = vi.fn(manualPromoModule).mockRejectedValueOnce(new TypeError('Failed to fetch'))
  const controlPlane = createLazyManualPromoControlPlane(load)
  await expect(controlPlane.getCurrentOwnerId()).rejects.toThrow('Failed to fetch')
  const ownerId = await controlPlane.getCurrentOwnerId()
  // Two loads for three calls: the failed one was not kept, and the good one was used again.
  expect([ownerId, await controlPlane.getCurrentOwnerId(), load.mock.calls.length]).toEqual([ownerId, ownerId, 2])
  const { assetId } = await controlPlane.createManualPromo(input.novelVersionId, input.parameters)
  const { listPromoVideosMine } = await manualPromoModule()
  expect(await listPromoVideosMine()).toContainEqual(
    expect.objectContaining({ assetId, vodState: 'none', reviewStatus: 'draft' }),
  )
  expect(phone.sent).toContain('GET /api/v1/promo-videos')
})
