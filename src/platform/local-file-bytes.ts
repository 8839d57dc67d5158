import { clipBufferToDeclaredSize } from '@/lib/bytes'
import { settleWithin } from '@/lib/settle-within'
import {
  ATTEMPT_TIMEOUT_MS,
  resolveReadLocalFileAdapters,
  type ReadLocalFileAdapters,
} from './local-file/read-adapters'
import { formatPromoFileReadError } from './local-file/read-failures'
import { readNativeFile } from './local-file/read-native-file'

export { clipBufferToDeclaredSize, formatPromoFileReadError, resolveReadLocalFileAdapters }
export { localFileCandidates, localFileUrl } from './local-file/local-file-paths'
export type { ReadLocalFileAdapters }

export interface ReadLocalFileOptions {
  /** For the whole read. */
  timeoutMs?: number
  /** For one copy or one reader. */
  attemptTimeoutMs?: number
  /** The size that a picker told; the rest of what a phone hands out is dropped. */
  declaredBytes?: number
  maxBytes?: number
}

const TIMEOUT_MS = 75_000

/** Reads a picked, recorded or downloaded file in any way that the phone offers. Fails with a Chinese text. */
export async function readLocalFileBytes(
  path: string,
  adapters: ReadLocalFileAdapters = resolveReadLocalFileAdapters(),
  options: ReadLocalFileOptions = {},
): Promise<Uint8Array> {
  const { timeoutMs = TIMEOUT_MS, declaredBytes: pickedBytes, maxBytes = Infinity } = options
  const address = path.trim()
  if (!address) throw new Error('缺少本地文件路径')
  const bytes = await settleWithin(takeFirstRoad(address, adapters, options), timeoutMs, () => {
    return new Error(formatPromoFileReadError('timeout', { pickedBytes, elapsedMs: timeoutMs }))
  })
  const clipped = clipBufferToDeclaredSize(bytes, pickedBytes)
  if (clipped.length > maxBytes) {
    throw new Error(formatPromoFileReadError('too_large', { pickedBytes, bufferBytes: clipped.length }))
  }
  return clipped
}

/** The best road that the phone offers decides: when it fails, the others would not know better. */
async function takeFirstRoad(
  path: string,
  adapters: ReadLocalFileAdapters,
  { declaredBytes, attemptTimeoutMs = ATTEMPT_TIMEOUT_MS }: ReadLocalFileOptions,
): Promise<Uint8Array> {
  const { fileSystemRead, nativeFiles, fetchBuffer } = adapters
  if (fileSystemRead) return fileSystemRead(path)
  if (nativeFiles) return readNativeFile(path, nativeFiles, adapters, { declaredBytes, attemptTimeoutMs })
  if (fetchBuffer && /^(blob|file|https?):/i.test(path)) return fetchBuffer(path)
  throw new Error('当前环境无法读取本地视频，请换一条再试')
}
