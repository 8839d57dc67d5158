/*
 * Turns a finished take into text, or gives browser audio a file in the outbox folder. Both work
 * on the same kind of report: saveTake adds a path and a new cleanup, and recognizeTake calls the
 * cleanup at the end, whatever the outcome.
 */
import { fetchCode } from '@/platform/late-code'
import { userFiles } from '@/platform/user-files'
import { voiceOutboxFolder } from '../outbox/voice-outbox-files'
import { voiceProblem, type RecorderReport, type VoiceRecognition } from './voice-capture-types'

export interface Recognizers {
  recognizeFile?(path: string): Promise<VoiceRecognition>
  recognizeBlob?(audio: Blob): Promise<VoiceRecognition>
}

/** Turns a take into text, and deletes it. */
export async function recognizeTake(report: RecorderReport, recognizers: Recognizers): Promise<VoiceRecognition> {
  const { tempFilePath, audio } = report
  try {
    const client = () => fetchCode(() => import('../recognition/recognize-voice'))
    // The recognition code is fetched only when no fitting recognizer was given. Audio wins over a
    // path when a report has both.
    const result = audio
      ? await (recognizers.recognizeBlob ?? (await client()).recognizeVoiceBlob)(audio)
      : await (recognizers.recognizeFile ?? (await client()).recognizeVoiceFile)(tempFilePath ?? '')
    // A failure keeps its own reason; only a success with blank text becomes 'empty'.
    const isHeard = !result.ok || result.text.trim() !== ''
    return isHeard ? result : voiceProblem('empty', '没有听清你说的话，请靠近麦克风再说一次')
  } catch {
    return voiceProblem('failed', '语音识别失败')
  } finally {
    report.cleanup?.()
  }
}

/** Gives what a browser has recorded a file, where recordings outlive their page. Nothing when the browser keeps none. */
export async function saveTake(report: RecorderReport): Promise<RecorderReport | undefined> {
  const { audio } = report
  const files = userFiles()
  if (!audio || !files) return undefined
  const extension = audio.type.includes('mp4') ? 'm4a' : 'webm'
  const tempFilePath = `${voiceOutboxFolder()}/lumo-voice-${Date.now().toString(36)}.${extension}`
  try {
    await files.write(tempFilePath, audio)
  } catch {
    return undefined
  }
  return { ...report, tempFilePath, cleanup: () => void files.remove(tempFilePath).catch(() => undefined) }
}
