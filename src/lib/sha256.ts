import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex } from '@noble/hashes/utils.js'

/** 64 lower-case hexadecimal characters. The browser's own digest is asynchronous and missing on plain http. */
export function sha256Hex(bytes: Uint8Array): string {
  return bytesToHex(sha256(bytes))
}

/** The same for large files: the page stays quick while the browser computes. */
export async function sha256HexOfFile(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const { subtle }: Partial<Crypto> = crypto
  return subtle ? bytesToHex(new Uint8Array(await subtle.digest('SHA-256', bytes))) : sha256Hex(bytes)
}
