/*
 * Deletion runs from the server inwards: the server's copy goes first, then the archive is
 * cancelled, the recording released and the archive record dropped, and the outbox entry is
 * removed last. A failure on the way leaves the entry in place, so the user can tap delete again.
 */
import { cancelVoiceArchive, removeVoiceArchive } from '../archive/voice-archives'
import type { VoiceOutboxEntry } from '../outbox/voice-outbox-entry'
import { voiceOutboxStore } from '../outbox/voice-outbox-records'
import { voiceErrorCodeOf } from '../outbox/voice-readers'
import type { VoiceEntryOrder } from './retry-voice-message'
import { TRY_LATER } from './send-outcomes'
import type { VoiceDiscardResult, VoiceSendContext } from './voice-send-types'

const refuse = (message?: string): VoiceDiscardResult => ({ ok: false, ...(message && { message }) })

/** Deletes a message that isn't part of the conversation, with its recording. A second try goes on where one has ended. */
export async function discardVoiceMessage(
  context: VoiceSendContext,
  { userId, entry }: VoiceEntryOrder,
): Promise<VoiceDiscardResult> {
  const isActive = (): boolean => context.isActive?.() !== false
  if (!isActive()) return refuse()
  if (entry.userMessageEventId) return refuse('这条讲述已经进入对话，不能删除了')
  if (!context.delivery.discardVoiceMessage) return refuse(TRY_LATER)
  try {
    await context.delivery.discardVoiceMessage(entry.chatId, entry.voiceMessageId)
  } catch (error) {
    // A message the server doesn't know counts as deleted there. Without this, a second try after
    // a failed clean-up would stop here and the recording could never go.
    if (voiceErrorCodeOf(error) !== 'creation_voice_not_found') return refuse('这条讲述暂时没能删除，请稍后重试')
  }
  if (!isActive()) return refuse()
  if (!(await cleanUp(context, userId, entry))) return refuse('录音文件暂时没能清理，请再次点击删除')
  voiceOutboxStore.remove(userId, entry.clientRequestId)
  return { ok: true }
}

async function cleanUp(
  { releaseRecording }: VoiceSendContext,
  userId: string,
  { voiceMessageId, filePath }: VoiceOutboxEntry,
): Promise<boolean> {
  // The archive has to be cancelled before its file is released; if that can't be done, the file
  // isn't touched.
  if (!releaseRecording || !cancelVoiceArchive(userId, voiceMessageId)) return false
  try {
    await releaseRecording(filePath)
    removeVoiceArchive(userId, voiceMessageId)
    return true
  } catch {
    return false
  }
}
