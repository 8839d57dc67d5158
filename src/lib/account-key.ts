import { encodeUtf8 } from './encoding'
import { sha256Hex } from './sha256'

/** Stands for an account in storage and cache keys, which must not hold its id. */
export function hashAccountKey(accountId: string): string {
  const id = accountId.trim()
  if (!id) throw new Error('accountId must not be empty')
  return sha256Hex(encodeUtf8(id)).slice(0, 16)
}
