import { encodeUtf8 } from '@/lib/encoding'
import { isObjectRecord } from '@/lib/object-record'
import { sha256Hex } from '@/lib/sha256'

/** One text for one JSON value: blanks and the order of keys in its file make no difference. */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map((item) => canonicalJson(item)).join(',')}]`
  if (!isObjectRecord(value)) return JSON.stringify(value)
  const members = Object.keys(value)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalJson(value[key])}`)
  return `{${members.join(',')}}`
}

/** The digest by which a manifest names the content of a document file. */
export function legalDocumentDigest(file: unknown): string {
  return sha256Hex(encodeUtf8(canonicalJson(file)))
}
