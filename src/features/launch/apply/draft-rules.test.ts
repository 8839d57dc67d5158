/*
 * Each row's event is applied to one draft in two states, once while it is still being edited and
 * once after it may have been sent, and the whole result is compared. A row therefore shows what
 * an event changes and that all other fields stay as they were. A null result means that the event
 * is turned down or says nothing new.
 */
import { expect, it } from 'vitest'
import type { CeremonyRecording } from './ceremony-recording'
import { changeDraft, type CeremonyDraft, type DraftEvent } from './draft-rules'

const takeOf = (savedFilePath: string): CeremonyRecording => ({
  savedFilePath,
  durationMs: 9000,
  sizeBytes: 40_000,
  fileExtension: 'm4a',
  mimeType: 'audio/mp4',
})

const draft: CeremonyDraft = {
  schemaVersion: 1,
  accountId: 'lin',
  dramaId: 'rain',
  updatedAt: '2026-07-01T08:00:00.000Z',
  creatorWords: '欢迎',
  curtainThanks: '谢谢',
  selectedSlotId: 'friday',
  voiceMode: 'custom',
  recording: takeOf('old'),
  uploadSessionId: 'upload',
  sampleAssetId: 'sample',
  idempotencyKey: 'premiere-1',
  submissionPhase: 'editing',
}

/**
 * Upload and sample belong to one take, so a new or deleted voice has to take both along and put
 * the phase back to editing.
 */
const NO_SAMPLE = { uploadSessionId: null, sampleAssetId: null, submissionPhase: 'editing' }
const price = { policyVersion: 2, maximumPoints: 30 }
const at = '2026-12-01T08:00:00.000Z'

/**
 * The second and third entries hold only the fields that should differ, and null stands for no
 * change at all. "refused" gives null while editing because the phase is "editing" already. A take
 * called "older" doesn't match the path "old", so news of it comes too late.
 */
const cases: [DraftEvent, whileEditing: object | null, whileOpen: object | null][] = [
  [{ type: 'typed', fields: { creatorWords: '欢迎来' } }, { creatorWords: '欢迎来' }, null],
  [{ type: 'typed', fields: { creatorWords: '欢迎', selectedSlotId: 'friday' } }, null, null],
  [{ type: 'spoke', recording: takeOf('new') }, { recording: takeOf('new'), ...NO_SAMPLE }, null],
  [{ type: 'voice-deleted' }, { recording: null, ...NO_SAMPLE }, { recording: null, ...NO_SAMPLE }],
  [
    { type: 'uploading', take: 'old', uploadSessionId: 'next' },
    { uploadSessionId: 'next', submissionPhase: 'uploading' },
    null,
  ],
  [{ type: 'uploading', take: 'older', uploadSessionId: 'next' }, null, null],
  [
    { type: 'sending', sample: { take: 'old', sampleAssetId: 'voice' }, price, at },
    { sampleAssetId: 'voice', price, firstSentAt: at, submissionPhase: 'applying' },
    null,
  ],
  [{ type: 'sending', sample: { take: 'older', sampleAssetId: 'voice' }, price, at }, null, null],
  [{ type: 'sending', price, at }, { price, firstSentAt: at, submissionPhase: 'applying' }, null],
  [{ type: 'unanswered' }, null, { submissionPhase: 'unknown' }],
  [{ type: 'refused' }, null, { submissionPhase: 'editing' }],
  [{ type: 'premiere-over', newKey: 'premiere-2' }, null, { idempotencyKey: 'premiere-2', submissionPhase: 'editing' }],
]

it.each(cases)('changes only what %j tells, and nothing that may have been sent', (event, editing, open) => {
  const sent: CeremonyDraft = { ...draft, submissionPhase: 'applying' }
  // A null expectation stays null through the `&&`. `toEqual` treats undefined fields as absent,
  // so the `isUnsent: undefined` that "sending" sets needs no mention in its row.
  expect(changeDraft(draft, event)).toEqual(editing && { ...draft, ...editing })
  expect(changeDraft(sent, event)).toEqual(open && { ...sent, ...open })
})
