import { encodeUtf8 } from '@/lib/encoding'
import { sha256Hex } from '@/lib/sha256'
import { getExistingFile, nativeFileModule } from '@/platform/native-files'
import { randomHex } from '@/platform/random'

export const VOICE_OUTBOX_DIR = '_doc/lumo-voice-outbox'

type CopyRecording = (sourcePath: string, filename: string) => Promise<string>

/** The path under which a recording outlives its page and a restart; null when it can't be kept. */
export async function resolveVoiceOutboxFile(
  path: string,
  filename: string,
  copy: CopyRecording = copyRecordingToOutbox,
): Promise<string | null> {
  const source = path.trim()
  if (!source) return null
  const isKept = source.startsWith(`${VOICE_OUTBOX_DIR}/`) && !source.split('/').includes('..')
  if (isKept || source.startsWith('blob:')) return source
  try {
    return (await copy(source, filename)).trim() || null
  } catch {
    return null
  }
}

/** Gives the same path for the same recording, and never leaves half a file under it. */
export async function copyRecordingToOutbox(sourcePath: string, filename: string): Promise<string> {
  const files = nativeFileModule()
  if (!files) throw new Error('voice_file_copy_unavailable')
  const name = keptNameOf(sourcePath, filename)
  const keptPath = `${VOICE_OUTBOX_DIR}/${name}`
  if (await getExistingFile(files, VOICE_OUTBOX_DIR, name)) return keptPath

  const partialName = `${name}.${Date.now().toString(36)}-${randomHex(10)}.partial`
  const partialPath = `${VOICE_OUTBOX_DIR}/${partialName}`
  try {
    await files.copy(sourcePath, VOICE_OUTBOX_DIR, partialName)
    await files.rename(partialPath, name)
  } catch (error) {
    await files.remove(partialPath).catch(() => undefined)
    // Another copy of the same recording may have been faster.
    const kept = await getExistingFile(files, VOICE_OUTBOX_DIR, name).catch(() => null)
    if (!kept) throw error
  }
  return keptPath
}

function keptNameOf(sourcePath: string, filename: string): string {
  const extension = /\.([a-z\d]{1,8})$/i.exec(filename)?.[1] ?? 'audio'
  return `${sha256Hex(encodeUtf8(JSON.stringify([filename, sourcePath])))}.${extension}`
}
