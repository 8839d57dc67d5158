/*
 * Downloads one audio file within 15 seconds, or until the caller aborts. The error's message
 * keeps the caller's abort apart from the time limit and other failures.
 */
import { downloadTemporaryFile, type TemporaryFile } from '@/platform/temporary-file'

const TIMEOUT_MS = 15_000

export async function downloadListenAudio(url: string, signal: AbortSignal): Promise<TemporaryFile> {
  const download = new AbortController()
  const giveUp = (): void => download.abort()
  const timer = setTimeout(giveUp, TIMEOUT_MS)
  signal.addEventListener('abort', giveUp)
  try {
    // A signal that was aborted earlier fires no event, so it is checked here.
    signal.throwIfAborted()
    return await downloadTemporaryFile(url, download.signal)
  } catch (cause) {
    throw new Error(signal.aborted ? 'audio_download_aborted' : 'audio_download_failed', { cause })
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', giveUp)
  }
}
