import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex } from '@noble/hashes/utils.js'
import { inPieces } from './bytes'

/** 64 lower-case hexadecimal characters. The browser's own digest is asynchronous and missing on plain http. */
export function sha256Hex(bytes: Uint8Array): string {
  return bytesToHex(sha256(bytes))
}

const PIECE = 262_144

/** The same for large files. The browser's own digest copies the whole file at once, which a slow phone feels. */
export async function sha256HexOfFile(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const hash = sha256.create()
  await inPieces(bytes.length, PIECE, (start, end) => hash.update(bytes.subarray(start, end)))
  return bytesToHex(hash.digest())
}
