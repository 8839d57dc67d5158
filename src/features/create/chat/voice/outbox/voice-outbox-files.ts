import { encodeUtf8 } from '@/lib/encoding'
import { sha256Hex } from '@/lib/sha256'
import { getExistingFile, isFileNotFoundError, nativeFileModule, type NativeFileModule } from '@/platform/native-files'
import { randomHex } from '@/platform/random'
import { shellModule } from '@/platform/shell'
import { userFiles } from '@/platform/user-files'

const FOLDER_NAME = 'lumo-voice-outbox'
export const VOICE_OUTBOX_DIR = `_doc/${FOLDER_NAME}`

type CopyRecording = (sourcePath: string, filename: string) => Promise<string>

/** The path under which a recording outlives its page and a restart; null when it can't be kept. */
export async function resolveVoiceOutboxFile(
  path: string,
  filename: string,
  copy: CopyRecording = copyRecordingToOutbox,
): Promise<string | null> {
  const source = path.trim()
  if (!source) return null
  const isKept = nameInOutbox(source) !== null && !source.split('/').includes('..')
  if (isKept || source.startsWith('blob:')) return source
  try {
    return (await copy(source, filename)).trim() || null
  } catch {
    // A full phone has no room for a copy. What the app has recorded into its own folder stays there.
    return isInAppFolder(source) ? source : null
  }
}

/** Where recorders write before a recording is kept. */
const isInAppFolder = (path: string): boolean => path.startsWith('_doc/') && !path.split('/').includes('..')

/** Where a browser keeps recordings. */
export const voiceOutboxFolder = (): string => `${userFiles()?.folder ?? ''}/${FOLDER_NAME}`

/** What follows the folder, on a phone or in a browser; null for a path elsewhere. */
function nameInOutbox(path: string): string | null {
  const folders = [VOICE_OUTBOX_DIR, voiceOutboxFolder()]
  const folder = folders.find((one) => path.startsWith(`${one}/`))
  return folder === undefined ? null : path.slice(folder.length + 1)
}

/** Gives the same path for the same recording, and never leaves half a file under it. */
export async function copyRecordingToOutbox(sourcePath: string, filename: string): Promise<string> {
  const name = keptNameOf(sourcePath, filename)
  const nativeFiles = nativeFileModule()
  if (nativeFiles) return copyOnPhone(nativeFiles, sourcePath, name)
  const files = userFiles()
  if (!files) throw new Error('voice_file_copy_unavailable')
  const keptPath = `${voiceOutboxFolder()}/${name}`
  if (!(await files.has(keptPath))) await files.copy(sourcePath, keptPath)
  return keptPath
}

async function copyOnPhone(files: NativeFileModule, sourcePath: string, name: string): Promise<string> {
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

const cleanupUnavailable = (cause?: unknown): Error => new Error('voice_cleanup_unavailable', { cause })

const isFileName = (name: string): boolean => !/[/\\]|^\.{0,2}$/.test(name)

/** A recording that is gone already is no failure. */
export async function deleteVoiceOutboxFile(path: string): Promise<void> {
  if (path.startsWith('blob:')) return URL.revokeObjectURL(path)
  const name = nameInOutbox(path)
  if (name === null && !isInAppFolder(path)) return deleteSavedFile(path)
  if (name !== null && !isFileName(name)) throw cleanupUnavailable()
  const files = nativeFileModule() ?? userFiles()
  if (!files) throw cleanupUnavailable()
  try {
    await files.remove(path)
  } catch (error) {
    if (!isFileNotFoundError(error)) throw error
  }
}

/** Anything else is deleted only if the phone lists it as a file that this app has saved. */
async function deleteSavedFile(path: string): Promise<void> {
  const files = shellModule('files')
  if (!files?.saved) throw cleanupUnavailable()
  try {
    if ((await files.saved()).includes(path)) await files.remove(path)
  } catch (error) {
    throw cleanupUnavailable(error)
  }
}
