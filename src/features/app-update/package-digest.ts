/*
 * Compares a file's MD5 with the expected digest, which must be in lower case. A shell that can
 * describe files does the counting itself; otherwise the file is read and hashed in slices of 2
 * MiB, so that it is never in memory as a whole.
 */
import { md5 } from '@noble/hashes/legacy.js'
import { bytesToHex } from '@noble/hashes/utils.js'
import type { UpdateModule } from '@/platform/app-updates'

const SLICE_BYTES = 2 * 1024 ** 2

/** Whether a file is what was announced. Fails when it can't be read. `told` hears every tenth percent. */
export async function matchesDigest(
  updates: Pick<UpdateModule, 'describe' | 'size' | 'readSlice'>,
  path: string,
  expected: string,
  told: (percent: number) => void,
): Promise<boolean> {
  if (updates.describe) {
    const { size, md5: digest } = await updates.describe(path)
    const isSame = Number.isSafeInteger(size) && size > 0 && digest.toLowerCase() === expected
    if (isSame) told(100)
    return isSame
  }
  const size = await updates.size(path)
  if (!Number.isFinite(size) || size <= 0) return false
  const hash = md5.create()
  let last = -1
  for (let start = 0; start < size; start += SLICE_BYTES) {
    const length = Math.min(SLICE_BYTES, size - start)
    hash.update(await updates.readSlice(path, start, length))
    const percent = Math.min(100, Math.floor(((start + length) / size) * 100))
    // Slices that end elsewhere are passed over: a 3 MiB file reaches 66 percent unheard and then
    // reports 100.
    if (percent !== last && percent % 10 === 0) told((last = percent))
  }
  return bytesToHex(hash.digest()) === expected
}
