/*
 * Reads a recording into bytes by trying one way after another until one yields content. Native
 * files come first, as data URL and then as bytes, followed by the browser's files where they
 * exist and by a fallback. An error, a timeout or an empty result only adds a note and moves on to
 * the next try. When none succeeds, the notes are logged together and a single error is thrown.
 */
import { longBase64ToBytes, toNonEmptyBytes } from '@/lib/bytes'
import { settleWithin } from '@/lib/settle-within'
import { localFileModule } from '@/platform/local-file-module'
import { writeLog } from '@/platform/log'
import { nativeFileModule, type NativeFileModule } from '@/platform/native-files'
import { userFiles } from '@/platform/user-files'

export const VOICE_RECORDING_READ_FAILED = 'voice_recording_read_failed'

interface RecordingPorts {
  nativeFiles?: NativeFileModule
  readFallback?: (path: string) => Promise<Uint8Array>
  /** For each try. */
  attemptTimeoutMs?: number
}

interface Try {
  kind: string
  read: () => Promise<unknown>
}

export const withRecordingTimeout = <T>(read: Promise<T>, limitMs: number): Promise<T> =>
  settleWithin(read, limitMs, () => new Error('voice_recording_read_timeout'))

/**
 * Decodes what follows the first comma, so 'data:audio/wav;base64,AAAA' is read from 'AAAA'. Text
 * that doesn't begin with 'data:' gives null.
 */
const readDataUrl = async (text: string): Promise<Uint8Array | null> =>
  text.startsWith('data:') ? longBase64ToBytes(text.slice(text.indexOf(',') + 1)) : null

/** Devices differ in how a recording can be read, so all ways are tried. The log tells what became of each. */
export async function readRecordingBytes(path: string, ports: RecordingPorts = {}): Promise<Uint8Array> {
  const { nativeFiles = nativeFileModule(), attemptTimeoutMs = 15_000 } = ports
  const recording = path.trim()
  if (!recording) throw new Error(VOICE_RECORDING_READ_FAILED)
  const { localFileCandidates, readLocalFileBytes } = await localFileModule()
  const { readFallback = readLocalFileBytes } = ports
  // Without native files there are no addresses, and only the last two ways remain.
  const forms = nativeFiles ? localFileCandidates(recording, nativeFiles) : []
  // Makes one try for each address, and nothing is read before its turn. Two addresses make four
  // native tries; with the browser's files and the fallback that is six, whose limits of 15
  // seconds add up to 90.
  const openAs = (form: 'bytes' | 'data-url', kind: string) =>
    forms.map((address) => ({ kind, read: async () => (await nativeFiles?.open(address))?.read(form) }))
  const browserFiles = userFiles()
  const tries: Try[] = [
    ...openAs('data-url', 'data-url'),
    ...openAs('bytes', 'array-buffer'),
    ...(browserFiles ? [{ kind: 'fs', read: () => browserFiles.read(recording) }] : []),
    { kind: 'fallback', read: () => readFallback(recording) },
  ]

  const notes: string[] = []
  for (const { kind, read } of tries) {
    try {
      const content = await withRecordingTimeout(read(), attemptTimeoutMs)
      const bytes = toNonEmptyBytes(typeof content === 'string' ? await readDataUrl(content) : content)
      if (bytes) return bytes
      notes.push(`${kind}:empty`)
    } catch (error) {
      // Something thrown that isn't an Error, or has an empty message, is noted as 'failed'.
      notes.push(`${kind}:${(error instanceof Error && error.message) || 'failed'}`)
    }
  }
  writeLog({
    level: 'error',
    source: 'features/create/chat/voice-recording-bytes',
    message: `${VOICE_RECORDING_READ_FAILED} ${recording} ${notes.join(' | ')}`,
  })
  throw new Error(VOICE_RECORDING_READ_FAILED)
}
