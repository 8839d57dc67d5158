/*
 * Uploads the recorded voice of a ceremony draft and words the failures for its author. The file
 * is looked up and compared with the draft's recording before anything is sent. Failures are
 * thrown as errors with short codes, which `sampleUploadFailureText` later turns into a sentence.
 */
import { uploadLocalMedia } from '@/api/uploads/upload-local-media'
import type { UploadedMedia } from '@/api/uploads/upload-session'
import { isFileGone } from './ceremony-files'
import { createPremiereCeremonyNative, type CeremonyNativeBridge } from './ceremony-native'
import { isSameTake, type CeremonyRecording } from './ceremony-recording'
import type { CeremonyDraft } from './draft-rules'
import { failureCodeOf } from './submission-results'

/**
 * `statRecording` and `upload` can be replaced by a caller; the remaining callbacks are handed on
 * to the upload as they are.
 */
export interface SampleUploadOptions {
  statRecording?: CeremonyNativeBridge['statRecording']
  upload?: typeof uploadLocalMedia
  onPhase?(phase: 'uploading' | 'verifying'): void
  /** With it, an upload that breaks off is gone on with. */
  onUploadSessionId?(uploadSessionId: string): void
}

/** Brings the voice of a draft to the server, if its file is still the one that its author has heard. */
export async function uploadCeremonyVoiceSample(
  { accountId, recording, uploadSessionId }: CeremonyDraft,
  {
    statRecording = createPremiereCeremonyNative().statRecording,
    upload = uploadLocalMedia,
    ...calls
  }: SampleUploadOptions,
): Promise<UploadedMedia> {
  if (!recording) throw new Error('ceremony_recording_required')
  const { savedFilePath: filePath, mimeType } = recording
  // A file that is gone counts as no recording, so its author is asked to record; the first error
  // is kept as the cause. Other errors pass unchanged.
  const current = await statRecording(filePath, accountId).catch((error: unknown) => {
    throw isFileGone(error) ? new Error('ceremony_recording_required', { cause: error }) : error
  })
  if (!isSameTake(current, recording)) throw new Error('ceremony_recording_changed')
  const declaration = { purpose: 'premiere_ceremony_voice', filePath, filename: sampleFileNameOf(recording), mimeType }
  // `previousSessionId` is left out entirely when the draft has no upload to go on with.
  return upload({ ...declaration, ...calls, ...(uploadSessionId && { previousSessionId: uploadSessionId }) })
}

export function sampleFileNameOf({ savedFilePath, fileExtension }: CeremonyRecording): string {
  // Splits at both kinds of slash. A path that ends in one gives an empty last part, hence `||`
  // instead of `??`.
  const name = savedFilePath.split(/[/\\]/).at(-1) || 'ceremony-recording'
  const ending = `.${fileExtension}`
  // With the extension 'mp3', 'take.MP3' stays as it is and 'take' becomes 'take.mp3'.
  return name.toLowerCase().endsWith(ending) ? name : name + ending
}

/**
 * The keys have to match the codes that are thrown, two of them above; a code without an entry
 * gets the general advice below.
 */
const TEXTS: Readonly<Record<string, string>> = {
  app_required: '当前环境无法校验录音归属，请在 App 内提交',
  consumer_session_changed: '账号已切换，请重新进入申请页',
  ceremony_recording_required: '请先完成首映礼录音',
  ceremony_recording_changed: '录音已变化，请重新录制后再提交',
  media_verification_timeout: '音色已上传，仍在等待校验。请稍后再次提交申请',
  media_verification_failed: '音色校验未通过，请重新录制或选择其他音频',
}

export const sampleUploadFailureText = (error: unknown): string =>
  TEXTS[failureCodeOf(error)] ?? '录音上传失败，请检查网络后重试'
