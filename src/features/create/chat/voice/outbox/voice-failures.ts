/*
 * Tells which failures of a voice message call for a new recording, and in what words.
 * `voiceFailureMessage` is the test that the other two functions build on: any text means yes,
 * null means no.
 */
import type { VoiceOutboxEntry } from './voice-outbox-entry'

/** Nothing but a new recording helps after these. */
export const VOICE_RERECORD_CODES: readonly string[] = [
  'creation_voice_empty',
  'creation_voice_too_long',
  'creation_voice_format_invalid',
  'creation_voice_probe_invalid',
  'creation_voice_decode_failed',
  'voice_recognize_empty',
  'voice_recognize_format',
  'voice_recognize_too_large',
  'file_empty',
  'voice_recording_fs_empty',
]

/**
 * Trims the code first; null, blank and unlisted codes give null. The missing transcript has its
 * own text and isn't in the list, so testing the list alone would overlook it.
 */
export function voiceFailureMessage(code: string | null | undefined): string | null {
  const known = code?.trim() ?? ''
  if (known === 'creation_voice_transcript_missing') return '未识别到内容，请重新说一次'
  return VOICE_RERECORD_CODES.includes(known) ? '录音未成功，请重新录音' : null
}

interface VoiceFailure {
  failureCode?: string | null
  archiveState?: string | null
  archiveFailureCode?: string | null
}

/** The code of a failure that only a new recording mends, wherever the server put it. */
export function voiceFailureCode({ failureCode, archiveState, archiveFailureCode }: VoiceFailure): string | null {
  if (failureCode && voiceFailureMessage(failureCode)) return failureCode
  // This code says only that archiving failed, so the reason is taken from the archive: with
  // `file_empty` there, the result is `file_empty`.
  const isArchiveFailure = failureCode === 'creation_voice_archive_failed' && archiveState === 'failed'
  return isArchiveFailure && archiveFailureCode && voiceFailureMessage(archiveFailureCode) ? archiveFailureCode : null
}

export function isDiscardableVoiceFailure(
  entry: Pick<VoiceOutboxEntry, 'stage' | 'userMessageEventId' | 'discardAllowed' | 'failureCode'>,
): boolean {
  const { stage, userMessageEventId, discardAllowed, failureCode } = entry
  // An event id rules out discarding. A `discardAllowed` that was never given doesn't.
  const isOpen = stage === 'failed' && !userMessageEventId && discardAllowed !== false
  return isOpen && voiceFailureMessage(failureCode) !== null
}
