/*
 * Brings the sound of a recording to the point where its message can be sent. A lasting file path
 * comes first; then the sound is either put into the archive queue, to follow later, or uploaded
 * at once for a media id. Each of the two ways writes its checkpoint before it starts, and a
 * checkpoint that can't be stored ends the run. After the recording is kept and after the upload,
 * the run is asked whether it is still wanted, so that an abandoned one goes no further.
 */
import { getVoiceArchive } from '../archive/voice-archives'
import { isCurrentVoiceAttempt, currentAttemptId } from '../delivery/voice-delivery-state'
import { VOICE_INTERRUPTED } from '../delivery/guarded-voice-client'
import { voiceFailureMessage } from '../outbox/voice-failures'
import type { VoiceOutboxEntry } from '../outbox/voice-outbox-entry'
import { getVoiceOutboxEntry } from '../outbox/voice-outbox-records'
import { voiceErrorCodeOf } from '../outbox/voice-readers'
import { changeEntry } from './entry-changes'
import { notSent } from './send-outcomes'
import { endUnstored, interruptRun, isWantedRun, type VoiceRun } from './voice-run'
import type { RecordedVoiceSegment, VoiceNotSent, VoiceUploadOptions } from './voice-send-types'

const NOT_CHECKPOINTED = 'voice_checkpoint_not_persisted'

/** What the message is sent with. */
export type BroughtSound = { ok: true; mediaId?: string }

/** Sees to it that the server has the sound, or gets it later. */
export async function bringSound(run: VoiceRun): Promise<BroughtSound | VoiceNotSent> {
  const { mediaId, deliveryMode } = run.entry
  const comesLater = deliveryMode === 'stream-first'
  // A media id saves the work only outside 'stream-first'. An entry of that mode goes through the
  // archive even if it has one, and its result carries no media id.
  if (mediaId && !comesLater) return { ok: true, mediaId }
  // Before anything else, and also when nobody waits for it any more: a retry needs it.
  const filePath = await keepRecording(run)
  // Asked before the path is looked at, so that an abandoned run isn't recorded as a failure to
  // save.
  if (!isWantedRun(run)) return interruptRun(run)
  if (!filePath) return failToKeep(run)
  return comesLater ? registerSound(run, filePath) : uploadSound(run, filePath)
}

/** Puts the recording where it outlives a restart. Gives an empty text when it can't be kept. */
async function keepRecording({ context, userId, entry }: VoiceRun): Promise<string> {
  // An earlier attempt has found its place, and the upload knows it by that.
  const waiting = getVoiceArchive(userId, entry.voiceMessageId)
  if (waiting) return waiting.filePath
  // 'take.wav' gives '.wav', 'a.b.wav' gives '.wav' as well, and a name without a dot gives an
  // empty text.
  const extension = /\.[^.]*$/.exec(entry.filename)?.[0] ?? ''
  // Encoding keeps a slash in an id from being taken for a folder. The same user and message give
  // the same name on each attempt.
  const filename = `${encodeURIComponent(userId)}-${encodeURIComponent(entry.voiceMessageId)}${extension}`
  const filePath = await context.persistRecording({ ...segmentOf(entry), filename }).catch(() => '')
  // Saving takes time, and a newer attempt may have begun meanwhile. Its entry must not be changed
  // by this one.
  const isLatest = isCurrentVoiceAttempt(userId, entry.clientRequestId, currentAttemptId(entry))
  if (filePath && isLatest) changeEntry(userId, entry, { filePath })
  return filePath
}

function segmentOf({ filePath, filename, mimeType, durationMs }: VoiceOutboxEntry): RecordedVoiceSegment {
  return { filePath, filename, mimeType, durationMs }
}

function failToKeep({ entry, checkpoint }: VoiceRun): VoiceNotSent {
  const reason = '这段讲述没能保存到本机，请再讲一次'
  checkpoint.fail({ reason, code: 'not_persisted', stage: 'save' })
  return notSent('not-persisted', reason, entry)
}

function registerSound(run: VoiceRun, filePath: string): BroughtSound | VoiceNotSent {
  const { context, userId, entry, checkpoint } = run
  // The stream command is looked for first, so that an entry isn't marked as sending when there is
  // no way to send it.
  if (!context.delivery.sendStreamVoiceMessage || !checkpoint.markSending({ filePath })) return endUnstored(run)
  // Read again after markSending, so that the archive gets the entry as it is stored and not the
  // copy this run began with. If the entry is gone or the archive doesn't take it, the run ends as
  // unstored.
  const latest = getVoiceOutboxEntry(userId, entry.clientRequestId)
  return latest && context.archive?.enqueue(latest) ? { ok: true } : endUnstored(run)
}

async function uploadSound(run: VoiceRun, filePath: string): Promise<BroughtSound | VoiceNotSent> {
  const { context, entry, checkpoint } = run
  const { uploadSessionId } = entry
  if (!checkpoint.markUploading({ filePath, ...(uploadSessionId && { uploadSessionId }) })) return endUnstored(run)
  try {
    const mediaId = await context.upload({ ...segmentOf(entry), filePath }, uploadOptionsOf(run, filePath))
    if (!isWantedRun(run)) return interruptRun(run)
    if (!checkpoint.markMediaReady({ mediaId, filePath })) return endUnstored(run)
    // Comes after the media id is stored: the other way round, a restart in between could leave
    // the entry with neither file nor media id. A file that can't be released doesn't undo a
    // finished upload.
    await context.releaseRecording?.(filePath).catch(() => undefined)
    return { ok: true, mediaId }
  } catch (error) {
    return endFailedUpload(run, voiceErrorCodeOf(error))
  }
}

function uploadOptionsOf(run: VoiceRun, filePath: string): VoiceUploadOptions {
  const { entry, checkpoint } = run
  // Besides the time, this decides whether an expired upload session may be replaced, which a
  // first attempt doesn't allow.
  const isRetry = entry.retryAttemptId !== undefined
  const assertWanted = (): void => {
    if (!isWantedRun(run)) throw new Error(VOICE_INTERRUPTED)
  }
  return {
    recordingId: entry.voiceMessageId,
    // A retry gets the whole time again, however old the recording is.
    stoppedAt: isRetry ? Date.now() : entry.recordedAt,
    allowExpiredSessionReplacement: isRetry,
    previousSessionId: entry.uploadSessionId ?? null,
    onUploadSessionId(uploadSessionId) {
      // Checked on both sides of the write: before it, so that an abandoned run stores no session
      // id, and after it, in case the run has lost its place during the write.
      assertWanted()
      if (!checkpoint.markUploading({ uploadSessionId, filePath })) throw new Error(NOT_CHECKPOINTED)
      assertWanted()
    },
  }
}

function endFailedUpload(run: VoiceRun, code: string): VoiceNotSent {
  if (!isWantedRun(run)) return interruptRun(run)
  // Thrown by onUploadSessionId when the session id can't be stored. That is a matter of this
  // device, so it isn't recorded as a failed upload.
  if (code === NOT_CHECKPOINTED) return endUnstored(run)
  const reason = voiceFailureMessage(code) ?? '讲述上传失败，请检查网络后重试'
  run.checkpoint.fail({ reason, code, stage: 'upload' })
  return notSent('upload-failed', reason, run.entry)
}
