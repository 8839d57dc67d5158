import { settleWithin } from '@/lib/settle-within'
import type { NativeFileModule } from '../shell'
import { localFileUrl, STAGING_NAME } from './local-file-paths'
import type { ReadLocalFileAdapters } from './read-adapters'
import { READ_FAILED } from './read-failures'

const STAGING_FOLDER = '_doc/'
const PRIVATE_AREA = /^_(doc|www|downloads)/

export interface StagedFile {
  path: string
  /** The read is over; its copy goes. */
  release(): void
}

export const withAttemptTimeout = <T>(read: Promise<T>, limitMs: number): Promise<T> =>
  settleWithin(read, limitMs, () => new Error(READ_FAILED))

/** Most readers see only the app's own files, so a file from elsewhere is copied there first. */
export async function stageLocalFile(
  path: string,
  nativeFiles: NativeFileModule,
  saveTempFile: ReadLocalFileAdapters['saveTempFile'],
  attemptTimeoutMs: number,
): Promise<StagedFile> {
  if (PRIVATE_AREA.test(path)) return { path, release: () => undefined }
  const staging = takeStagingName()
  const copying = copyToStagingFile(path, nativeFiles, staging.name)
  // A copy that took too long may still arrive, and goes then.
  const release = async (): Promise<void> => {
    await copying.catch(() => undefined)
    await nativeFiles.remove(STAGING_FOLDER + staging.name).catch(() => undefined)
    staging.giveBack()
  }
  const stagedPath = await withAttemptTimeout(copying, attemptTimeoutMs).catch(async () => {
    const saved = await saveTempFile?.(path).catch(() => path)
    return saved || path
  })
  return { path: stagedPath, release: () => void release() }
}

export async function copyToStagingFile(path: string, nativeFiles: NativeFileModule, name: string): Promise<string> {
  const staged = STAGING_FOLDER + name
  await nativeFiles.remove(staged).catch(() => undefined)
  try {
    const copy = await nativeFiles.copy(localFileUrl(path), STAGING_FOLDER, name)
    return nativeFiles.toLocalUrl(staged) || copy.localUrl || copy.fullPath || staged
  } catch (cause) {
    throw new Error(READ_FAILED, { cause })
  }
}

const takenNumbers = new Set<number>()

/**
 * Reads that run at the same time each have a copy of their own. The lowest free number is used again, so that a copy
 * which a killed app left behind is replaced by the next one.
 */
function takeStagingName(): { name: string; giveBack(): void } {
  let number = 1
  while (takenNumbers.has(number)) number += 1
  takenNumbers.add(number)
  return { name: `${STAGING_NAME}-${number}.mp4`, giveBack: () => void takenNumbers.delete(number) }
}
