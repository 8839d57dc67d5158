/*
 * Reads a file through the phone's native file interface. The file is first staged as a copy where
 * needed, then a list of reads is built and run strictly one after another until one gives bytes,
 * and at last the copy is released. The URL and file readers do the same on a smaller scale, over
 * the forms of the path, so a failure there only moves the outer list on.
 */
import { binaryTextToBytes, clipBufferToDeclaredSize, dataUrlToBytes, toNonEmptyBytes } from '@/lib/bytes'
import type { NativeFileModule } from '../shell'
import { isAppPrivatePath, localFileCandidates, nativePathOf } from './local-file-paths'
import type { ReadLocalFileAdapters } from './read-adapters'
import { READ_FAILED } from './read-failures'
import { stageLocalFile, withAttemptTimeout } from './stage-local-file'

type Read = () => Promise<Uint8Array>

export interface NativeRead {
  declaredBytes?: number
  attemptTimeoutMs: number
}

/** Phones differ in which reader understands which form of a path, so one after another is tried. */
export async function readNativeFile(
  path: string,
  nativeFiles: NativeFileModule,
  adapters: ReadLocalFileAdapters,
  { declaredBytes, attemptTimeoutMs }: NativeRead,
): Promise<Uint8Array> {
  const { requestBuffer, fetchBuffer, androidBuffer, saveTempFile } = adapters
  const staged = await stageLocalFile(path, nativeFiles, saveTempFile, attemptTimeoutMs)
  const roads: Read[] = []
  if (androidBuffer) {
    // The set spares a second try when both forms are the same text.
    const forms = new Set([nativePathOf(staged.path, nativeFiles), staged.path])
    roads.push(...[...forms].map((form) => () => androidBuffer(form)))
  }
  for (const read of [requestBuffer, fetchBuffer]) {
    if (read) roads.push(() => readViaUrlReaders(staged.path, nativeFiles, read))
  }
  // With an Android reader at hand, the file readers are left out for the app's own files, such as
  // "_doc/lumo-promo-src-1.mp4".
  if (!androidBuffer || !isAppPrivatePath(staged.path)) {
    roads.push(() => readViaFileReaders(staged.path, nativeFiles, declaredBytes, attemptTimeoutMs))
  }
  try {
    // The await matters: without it, finally would release the copy while the reads still need it.
    return await firstSuccess(roads)
  } finally {
    staged.release()
  }
}

export function readViaUrlReaders(
  path: string,
  nativeFiles: NativeFileModule,
  read: (url: string) => Promise<Uint8Array>,
): Promise<Uint8Array> {
  const forms = localFileCandidates(path, nativeFiles)
  // Bare paths such as "/storage/a.mp4" are dropped here. When no form is left, firstSuccess fails
  // with READ_FAILED.
  const urls = forms.filter((form) => /^(file:|blob:|https?:|_doc|_downloads)/i.test(form))
  return firstSuccess(urls.map((url) => () => read(url)))
}

export function readViaFileReaders(
  path: string,
  nativeFiles: NativeFileModule,
  declaredBytes: number | undefined,
  attemptTimeoutMs: number,
): Promise<Uint8Array> {
  const forms = localFileCandidates(path, nativeFiles)
  const read = (form: string) => readWithFileReader(form, nativeFiles, declaredBytes)
  // Each read starts inside its own function, so its time begins only when its turn comes.
  return firstSuccess(forms.map((form) => () => withAttemptTimeout(read(form), attemptTimeoutMs)))
}

export async function readWithFileReader(
  address: string,
  nativeFiles: NativeFileModule,
  declaredBytes?: number,
): Promise<Uint8Array> {
  try {
    const file = await nativeFiles.open(address)
    const content = await file.read('bytes')
    const isText = typeof content === 'string'
    // Text may be a data URL or raw binary text, so the second is tried only when the first gives
    // nothing.
    const bytes = toNonEmptyBytes(isText ? (dataUrlToBytes(content) ?? binaryTextToBytes(content)) : content)
    if (!bytes) throw new Error('empty')
    return clipBufferToDeclaredSize(bytes, believableSize(file.size, declaredBytes))
  } catch (cause) {
    throw new Error(READ_FAILED, { cause })
  }
}

/** A file far larger than declared is some phones' way of reporting the wrong size. */
function believableSize(fileBytes: number, declaredBytes = 0): number {
  const isGiven = (size: number): boolean => Number.isFinite(size) && size > 0
  if (!isGiven(fileBytes)) return declaredBytes
  // With 10 MB declared, a reported 25 MB gives 10 MB, while exactly 20 MB is still believed.
  return isGiven(declaredBytes) && fileBytes > 2 * declaredBytes ? declaredBytes : fileBytes
}

async function firstSuccess(reads: readonly Read[]): Promise<Uint8Array> {
  // Thrown as it is when the list is empty; otherwise the last read's error takes its place.
  let lastError: unknown = new Error(READ_FAILED)
  for (const read of reads) {
    try {
      return await read()
    } catch (error) {
      lastError = error
    }
  }
  throw lastError
}
