/*
 * Checks the stage, the text and the permitted actions that come out of a failure report. A row
 * states just the fields that its case decides.
 */
import { expect, it } from 'vitest'
import { describeVoiceFailure, type VoiceFailureDescription, type VoiceFailureReport } from './describe-voice-failure'

// A valid stage in the report beats the one its code is listed under, and an unknown stage with an
// unknown code ends at `deliver`. Having been heard beats even a stage of `save`.
it.each<[VoiceFailureReport, Partial<VoiceFailureDescription>]>([
  [{ code: ' creation_voice_archive_failed ' }, { stage: 'upload', retryable: true, discardable: true }],
  [{ code: 'creation_voice_archive_failed', stage: 'recognize' }, { stage: 'recognize' }],
  [
    { code: 'something_new', stage: 'nowhere' },
    { stage: 'deliver', message: '这条讲述没能送达创作助手，可以重试' },
  ],
  [{ code: 'creation_voice_empty' }, { stage: 'record', message: '录音未成功，请重新录音', retryable: false }],
  [{ code: 'creation_voice_processing' }, { retryable: false, discardable: true }],
  [{ retryable: false }, { message: '这条讲述未能完成，可以继续讲述', retryable: false }],
  [
    { code: 'not_persisted', stage: 'save', inAgentConversation: true },
    { stage: 'deliver', retryable: false, discardable: false },
  ],
  [{ code: 'creation_voice_delivery_terminal_failure' }, { retryable: false, discardable: false }],
])('describes %j as %j', (report, expected) => {
  expect(describeVoiceFailure(report)).toMatchObject(expected)
})
