/*
 * Checks which voice entries are valid, which changes to a stored entry are refused, and when an
 * entry is forgotten. The tests write through the record functions and read the result back, so
 * they cover the schema and the store together. Archives and failure messages, which share the
 * members of an entry, are covered here as well. Each test that stores something makes up an owner
 * of its own, since records are kept by owner and would otherwise mix in the shared storage.
 */
import { randomUUID } from 'node:crypto'
import { expect, it } from 'vitest'
import { storage } from '@/platform/storage'
import { cancelVoiceArchive, getVoiceArchive, putVoiceArchive, type VoiceArchive } from '../archive/voice-archives'
import { isDiscardableVoiceFailure, voiceFailureCode, voiceFailureMessage } from './voice-failures'
import { isVoiceOutboxEntry, type VoiceOutboxEntry } from './voice-outbox-entry'
import {
  getVoiceOutboxEntry,
  latestVoiceDelivery,
  pruneDeliveredVoiceEntries,
  putVoiceOutboxEntry,
  readVoiceOutbox,
  updateVoiceOutboxRecord,
  voiceOutboxStore,
} from './voice-outbox-records'

/**
 * The smallest valid entry: every required member and no optional one. The tests spread it and
 * change only what they are about.
 */
const entry: VoiceOutboxEntry = {
  clientRequestId: 'r1',
  voiceMessageId: 'v1',
  chatId: 'c1',
  stage: 'recorded',
  filePath: '_doc/lumo-voice-outbox/1.wav',
  filename: '1.wav',
  mimeType: 'audio/wav',
  durationMs: 1200,
  recordedAt: 1,
  updatedAt: 1,
  attempts: 0,
}
const waveform = (length: number, value = 0.5) => ({ version: 1, values: Array(length).fill(value) })

// Most refused rows sit just past a limit: 129 characters where 128 pass, 39 values where 40 pass,
// 1.01 as a waveform value, a duration of 0. `review` may hold anything, since the schema doesn't
// look at it. The two ticket rows fail because the ticket names another attempt than the current
// one, which is `r2` in the first and `r1` in the second.
it.each<[boolean, object]>([
  [true, { waveform: waveform(40), streamSessionId: 'x'.repeat(128), review: { anything: 1 } }],
  [true, { retryAttemptId: 'r2', inputTicket: { attemptId: 'r2' } }],
  [false, { retryAttemptId: 'r2', inputTicket: { attemptId: 'r1' } }],
  [false, { inputTicket: { attemptId: 'r2' } }],
  [false, { streamSessionId: 'x'.repeat(129) }],
  [false, { waveform: waveform(39) }],
  [false, { waveform: waveform(40, 1.01) }],
  [false, { durationMs: 0 }],
  [false, { updatedAt: Infinity }],
  [false, { creationDeliveryRef: { deliveryId: 'd1', more: 1 } }],
  [false, { creationAnswerState: { status: 'maybe' } }],
  [false, { creationDeliveryState: { status: 'found', items: [] } }],
])('says %s to an entry with %j', (isValid, changes) => {
  expect(isVoiceOutboxEntry({ ...entry, ...changes })).toBe(isValid)
})

it('never lets a message change its chat, its recording or its question', () => {
  const owner = randomUUID()
  expect(putVoiceOutboxEntry(owner, entry)).toBe(true)
  // Each change alone is enough for a refusal. The last one counts because the stored entry
  // answers no question, and a missing delivery id differs from `d1`.
  for (const change of [{ chatId: 'c2' }, { voiceMessageId: 'v2' }, { creationDeliveryRef: { deliveryId: 'd1' } }]) {
    expect(putVoiceOutboxEntry(owner, { ...entry, ...change })).toBe(false)
  }
  expect(getVoiceOutboxEntry(owner, 'r1')).toEqual(entry)
  // The stage isn't part of what identifies a message, so it may change freely.
  expect(putVoiceOutboxEntry(owner, { ...entry, stage: 'failed' })).toBe(true)

  const archive: VoiceArchive = { ...entry, ownerId: owner, state: 'pending', retryAt: 0 }
  expect(putVoiceArchive(archive)).toBe(true)
  // An archive is bound to its recording file: a second write with another path is refused, and
  // the first path stays.
  expect(putVoiceArchive({ ...archive, filePath: '/elsewhere' })).toBe(false)
  expect(getVoiceArchive(owner, 'v1')?.filePath).toBe(entry.filePath)
  // Cancelling again is no failure, so a caller needn't know whether it has been done before.
  expect([cancelVoiceArchive(owner, 'v1'), cancelVoiceArchive(owner, 'v1')]).toEqual([true, true])
  expect(getVoiceArchive(owner, 'v1')).toMatchObject({ state: 'failed', failureCode: 'voice_archive_cancelled' })
})

it('merges what has changed, and refuses what would make another message of an entry', () => {
  const owner = randomUUID()
  putVoiceOutboxEntry(owner, { ...entry, failureCode: 'timeout' })
  const changed = updateVoiceOutboxRecord(owner, 'r1', { stage: 'delivering', failureCode: undefined }, 5)
  // `toEqual` treats a member set to undefined as missing, which is how the cleared `failureCode`
  // matches. The new `updatedAt` is the 5 passed in as the current time.
  expect(changed).toEqual({ ...entry, stage: 'delivering', updatedAt: 5 })
  // Three refusals at three places: the new chat fails the comparison with the stored entry, the
  // new request id is caught before any write, and the duration of 0 fails the schema.
  for (const patch of [{ chatId: 'c2' }, { clientRequestId: 'r2' }, { durationMs: 0 }]) {
    expect(updateVoiceOutboxRecord(owner, 'r1', patch)).toBeNull()
  }
  expect(readVoiceOutbox(owner)).toEqual([changed])
  expect(updateVoiceOutboxRecord(owner, 'r9', {})).toBeNull()
})

// Five entries, each but the first with one reason to stay: `kept` is named as preserved, `unseen`
// has an event that the history lacks, `reviewed` has a review that wasn't handed off, and
// `failed` is in another stage. So exactly one is removed.
it('forgets a message only when the history shows it and nothing waits for it', () => {
  const owner = randomUUID()
  const put = (clientRequestId: string, changes: Partial<VoiceOutboxEntry>) =>
    putVoiceOutboxEntry(owner, { ...entry, clientRequestId, stage: 'awaiting-history', ...changes })
  put('shown', { userMessageEventId: 'e1' })
  put('kept', { userMessageEventId: 'e1' })
  put('unseen', { userMessageEventId: 'e2' })
  put('reviewed', { userMessageEventId: 'e1', review: {} })
  put('failed', { userMessageEventId: 'e1', stage: 'failed' })
  expect(pruneDeliveredVoiceEntries(owner, ['e1'], ['kept'])).toBe(1)
  expect(readVoiceOutbox(owner).map(({ clientRequestId }) => clientRequestId)).not.toContain('shown')
})

it('takes over the list of earlier versions only when all of it can be read', () => {
  const [whole, damaged] = [randomUUID(), randomUUID()]
  storage.set(`lumo.createChat.voiceOutbox.v1:${whole}`, { version: 1, entries: [entry] })
  // The second entry lacks nearly all required members. The good one beside it isn't returned
  // either: the store reports the owner as unreadable instead of giving half a list.
  storage.set(`lumo.createChat.voiceOutbox.v1:${damaged}`, { version: 1, entries: [entry, { chatId: 'c1' }] })
  expect(voiceOutboxStore.read(whole)).toEqual({ records: [entry], readable: true, durable: true })
  expect(voiceOutboxStore.read(damaged)).toMatchObject({ records: [], readable: false })
})

// Attempts count before time: `first` has the latest update, 9, but only one attempt. `second` and
// `third` both have two, so the later update, 7 against 5, decides.
it('finds the latest delivery of a message', () => {
  const owner = randomUUID()
  const put = (clientRequestId: string, attempts: number, updatedAt: number) =>
    putVoiceOutboxEntry(owner, { ...entry, clientRequestId, attempts, updatedAt })
  put('first', 1, 9)
  put('second', 2, 5)
  put('third', 2, 7)
  expect(latestVoiceDelivery(owner, 'v1')?.clientRequestId).toBe('third')
  expect(latestVoiceDelivery(owner, 'v2')).toBeNull()
})

it('asks for a new recording only where nothing else helps', () => {
  expect(voiceFailureMessage(' file_empty ')).toBe('录音未成功，请重新录音')
  expect(voiceFailureMessage('creation_voice_archive_failed')).toBeNull()
  // The general archive code has no message of its own. While the archive has failed, its own code
  // takes the place of the general one; once the archive is ready, no failure is left to report.
  const inArchive = { failureCode: 'creation_voice_archive_failed', archiveFailureCode: 'creation_voice_empty' }
  expect(voiceFailureCode({ ...inArchive, archiveState: 'failed' })).toBe('creation_voice_empty')
  expect(voiceFailureCode({ ...inArchive, archiveState: 'ready' })).toBeNull()
  const failed = { stage: 'failed', failureCode: 'file_empty' } as const
  expect(isDiscardableVoiceFailure(failed)).toBe(true)
  // An event id means that the message has reached the chat, so the same failure no longer allows
  // discarding it.
  expect(isDiscardableVoiceFailure({ ...failed, userMessageEventId: 'e1' })).toBe(false)
})
