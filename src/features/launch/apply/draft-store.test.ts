/*
 * Runs the draft store against a phone held in memory, whose storage, files and network the tests
 * can change between calls. Saving and loading start sweeps that nobody awaits, so effects on
 * files and ended uploads are often polled for instead of checked at once. The cases follow a
 * draft from saving through replaced takes and submission to its deletion or expiry.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { monotonicNowMs, noteServerTime } from '@/platform/clock'
import { createStorageKeyLister, type KeyValueStorage } from '@/platform/storage'
import type { CeremonyRecording } from './ceremony-recording'
import type { CeremonyDraft } from './draft-rules'
import { createCeremonyDraftStore } from './draft-store'

const NOW = Date.parse('2026-07-01T08:00:00.000Z')
const DAY_MS = 86_400_000

// Only `Date` stands still. Timers run on, so sweeps and polling can finish while the tests set
// the time by hand.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: NOW }))
afterEach(() => void vi.useRealTimers())

const takeOf = (savedFilePath: string): CeremonyRecording => ({
  savedFilePath,
  durationMs: 9000,
  sizeBytes: 40_000,
  fileExtension: 'm4a',
  mimeType: 'audio/mp4',
})

const draftWith = (changes: Partial<CeremonyDraft> = {}): CeremonyDraft => ({
  schemaVersion: 1,
  accountId: 'lin',
  dramaId: 'rain',
  updatedAt: new Date(NOW).toISOString(),
  creatorWords: '欢迎',
  curtainThanks: '谢谢',
  selectedSlotId: 'friday',
  voiceMode: 'custom',
  recording: null,
  uploadSessionId: null,
  sampleAssetId: null,
  idempotencyKey: 'premiere-1',
  submissionPhase: 'editing',
  ...changes,
})

/** A phone with these files. Without a network no upload can be ended. */
function posePhone(...paths: string[]) {
  const entries = new Map<string, unknown>()
  const files = new Set(paths)
  const offline = { ok: false, kind: 'network_error', message: 'offline' } as const
  // The store's calls look at this object each time, so a test can go offline or change the
  // refusal halfway through.
  const phone = { isOffline: false, refusal: offline, ended: [] as string[], files, entries }
  const source: KeyValueStorage = {
    get: <T>(key: string) => entries.get(key) as T | undefined,
    // The round trip through JSON stores a copy and drops undefined fields, so no test passes
    // merely because it got its own object back.
    set: (key, value) => void entries.set(key, JSON.parse(JSON.stringify(value))),
    remove: (key) => void entries.delete(key),
    keys: () => [...entries.keys()],
  }
  // Every store opened here shares the same entries and files, as two accounts on one phone do.
  const open = (accountId = 'lin') =>
    createCeremonyDraftStore({
      accountId,
      storage: createStorageKeyLister(source),
      fileStore: {
        async deleteRecording(path) {
          if (!files.delete(path)) throw new Error('ENOENT')
        },
        async statRecording(path) {
          // The store has to turn this failure into a draft without a voice, which the test of the
          // thirty days relies on.
          if (!files.has(path)) throw Object.assign(new Error('?'), { code: 13_900_002 })
          return takeOf(path)
        },
      },
      async abortUpload(uploadSessionId) {
        if (phone.isOffline) return phone.refusal
        phone.ended.push(uploadSessionId)
        return { ok: true, data: { uploadSessionId, aborted: true } }
      },
    })
  return { phone, open, store: open() }
}

it('gives back what was written to nobody but its author, as long as it can be read', async () => {
  const { open, store, phone } = posePhone()
  // The owner is trimmed and the empty slot becomes null, so the saved draft differs from the one
  // passed in.
  const draft = await store.save(draftWith({ accountId: ' lin ', dramaId: 'heavy rain', selectedSlotId: '' }))
  expect(draft).toEqual(draftWith({ dramaId: 'heavy rain', selectedSlotId: null }))
  expect(await open(' lin').load('heavy rain')).toEqual(draft)
  expect(await open('mei').load('heavy rain')).toBeNull()
  const [key = ''] = phone.entries.keys()
  expect(key).toMatch(/^lumo\.cache\.premiere-ceremony\.draft\.[\da-f]{64}\.heavy%20rain$/)
  // The recording may be null but not absent, so leaving the field out makes the whole draft
  // unreadable.
  const { recording: _recording, ...broken } = draft
  phone.entries.set(key, broken)
  expect(await store.load('heavy rain')).toBeNull()
})

// The first row breaks two rules and expects the owner's message, because the account is checked
// before the key.
it.each([
  [{ accountId: 'mei', idempotencyKey: '' }, 'ceremony_draft_account_or_drama_invalid'],
  [{ idempotencyKey: ' ' }, 'ceremony_draft_idempotency_key_missing'],
  [{ recording: { ...takeOf('a'), durationMs: 30_001 } }, 'ceremony_draft_recording_invalid'],
  [{ recording: { ...takeOf('a'), mimeType: 'audio/mpeg' as const } }, 'ceremony_draft_recording_invalid'],
])('refuses a draft with %j', async (changes, message) => {
  await expect(posePhone().store.save(draftWith(changes))).rejects.toThrow(message)
})

it('keeps a new take also offline, and ends the upload of the old one as soon as it can', async () => {
  const { phone, store } = posePhone('old', 'new')
  await store.save(draftWith({ recording: takeOf('old'), uploadSessionId: 'upload' }))
  phone.isOffline = true
  const draft = await store.save(draftWith({ recording: takeOf('new') }))
  // The old file can go without a network, but its upload can't be ended yet. The retired record
  // keeps the upload's id until the sweep of a later load gets through.
  await expect.poll(() => [...phone.files]).toEqual(['new'])
  expect(await store.load('rain')).toEqual(draft)
  phone.isOffline = false
  await store.load('rain')
  await expect.poll(() => phone.ended).toEqual(['upload'])
  // Only the draft is left, so the retired record went once its upload was ended.
  await expect.poll(() => phone.entries.size).toBe(1)
})

it('leaves no file behind when nobody could name it, and none without a name', async () => {
  const { phone, store } = posePhone('refused', 'kept')
  // `adopt` saves nothing, so the fresh file has to go. "kept" stays although no draft names it
  // yet, as it was never handed to the store.
  await store.whileFresh('rain', takeOf('refused'), async () => null)
  await expect.poll(() => [...phone.files]).toEqual(['kept'])
  await store.whileFresh('rain', takeOf('kept'), async () => {
    // Loading starts a sweep while no draft names the file yet, and that sweep has to spare it.
    await store.load('rain')
    await store.save(draftWith({ recording: takeOf('kept') }))
  })
  expect([...phone.files]).toEqual(['kept'])
  // A draft without a recording replaces the one that named "kept", which retires the file.
  await store.save(draftWith())
  await expect.poll(() => phone.files.size).toBe(0)
})

it('keeps the voice of a submitted application until its account is closed', async () => {
  const { phone, store } = posePhone('old', 'voice', 'standard')
  const submit = async (changes: { recording: CeremonyRecording } & Partial<CeremonyDraft>) => {
    const draft = await store.whileFresh('rain', changes.recording, () => store.save(draftWith(changes)))
    // "soon" is no date, so the sample gets the current time, which the frozen clock keeps at
    // `NOW`.
    return store.markSubmitted({ draft, submittedAt: 'soon' })
  }
  await submit({ recording: takeOf('old'), sampleAssetId: 'sample' })
  // Same drama and same sample id, so this one takes the place of the first in the list, and the
  // file "old" goes.
  await submit({ recording: takeOf('voice'), sampleAssetId: 'sample' })
  // With the standard voice the recording isn't used: no sample is kept, and its file is retired.
  expect(await submit({ recording: takeOf('standard'), voiceMode: 'standard' })).toBeNull()
  expect(await store.load('rain')).toBeNull()
  await expect.poll(() => [...phone.files]).toEqual(['voice'])
  const submitted = { submittedAt: new Date(NOW).toISOString(), recording: takeOf('voice') }
  expect(await store.listSubmitted()).toEqual([expect.objectContaining(submitted)])
  expect(await store.usageBytes()).toBe(40_000)
  // No drafts are counted, since each was removed when it was submitted.
  expect(await store.clear()).toEqual({ ok: true, deletedFiles: 1, deletedDrafts: 0, deletedSubmitted: 1 })
  expect([phone.files.size, phone.entries.size]).toEqual([0, 0])
})

it('deletes a draft only with its upload', async () => {
  const { phone, store } = posePhone('voice')
  const draft = await store.save(draftWith({ recording: takeOf('voice'), uploadSessionId: 'upload' }))
  phone.isOffline = true
  const failure = { reasonCode: 'upload_abort_failed', message: '首映上传会话取消失败，请重试', retryable: true }
  // Nothing may be deleted before the upload is ended, or its id would be lost and a retry
  // couldn't end it. Both calls fail, and the draft is still whole afterwards.
  expect(await store.discard('rain')).toEqual({ ok: false, ...failure })
  expect(await store.clear()).toMatchObject(failure)
  expect(await store.load('rain')).toEqual(draft)
  phone.isOffline = false
  expect(await store.discard('rain')).toEqual({ ok: true, deletedFiles: 1, deletedDrafts: 1, deletedSubmitted: 0 })
  expect([phone.files.size, phone.entries.size]).toEqual([0, 0])
})

it('tells of a voice what the phone tells', async () => {
  const { store } = posePhone('voice')
  await store.save(draftWith({ recording: { ...takeOf('voice'), sizeBytes: 7 } }))
  const draft = draftWith({ recording: takeOf('voice') })
  expect(await store.load('rain')).toEqual(draft)
  // `read` doesn't look at the file, so the right size here shows that `load` has written the
  // phone's answer back over the 7 bytes.
  expect(await store.read('rain')).toEqual(draft)
})

it('forgets a draft after thirty days, and a voice whose file is gone', async () => {
  const { phone, store } = posePhone('voice')
  await store.save(draftWith({ recording: takeOf('voice'), sampleAssetId: 'sample' }))
  // One millisecond short of the limit the draft still loads. At exactly thirty days it goes,
  // because the age has to be below the limit.
  vi.setSystemTime(NOW + 30 * DAY_MS - 1)
  phone.files.clear()
  expect(await store.load('rain')).toEqual(draftWith({ sampleAssetId: 'sample' }))
  vi.setSystemTime(NOW + 30 * DAY_MS)
  expect(await store.load('rain')).toBeNull()
  await expect.poll(() => phone.entries.size).toBe(0)
})

// The smaller of the two ages counts. With 60 days ahead the phone says 61 days and the server 1;
// with -60 the draft is dated 61 days before `NOW`, so the server says 61 and the phone 1. Either
// way 1 day is below thirty.
it.each([-60, 60])('keeps a draft of yesterday on a phone whose clock is %i days ahead', async (daysAhead) => {
  const { store } = posePhone()
  noteServerTime(NOW, monotonicNowMs())
  const writtenAtMs = NOW - DAY_MS + Math.min(0, daysAhead) * DAY_MS
  await store.save(draftWith({ updatedAt: new Date(writtenAtMs).toISOString() }))
  vi.setSystemTime(NOW + daysAhead * DAY_MS)
  expect(await store.load('rain')).not.toBeNull()
})

// A refused abort still counts as the end when the upload is completed or not found. One that is
// still uploading keeps the draft from being discarded.
it.each([
  [{ kind: 'decode', state: 'completed' }, true],
  [{ kind: 'not_found', status: 404 }, true],
  [{ kind: 'decode', state: 'uploading' }, false],
])('takes the answer %j to the end of an upload', async (answer, isOver) => {
  const { phone, store } = posePhone()
  await store.save(draftWith({ uploadSessionId: 'upload' }))
  Object.assign(phone, { isOffline: true, refusal: { ok: false, message: 'upload_abort_not_terminal', ...answer } })
  expect((await store.discard('rain')).ok).toBe(isOver)
})
