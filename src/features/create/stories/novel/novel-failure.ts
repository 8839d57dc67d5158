import { isObjectRecord } from '@/lib/object-record'
import type { Failure } from '@/lib/result'

/** The kind is the client's own code, or a word of the operation. Messages may be codes: pages have words of their own. */
export type NovelResult<T> = { ok: true; data: T } | Failure<string>

export function novelRequestErrorCode(error: unknown): string | undefined {
  const code = isObjectRecord(error) ? error.code : undefined
  return typeof code === 'string' ? code : undefined
}

export const novelFailure = (kind: string, message: string): Failure<string> => ({ ok: false, kind, message })

export const requestFailure = (error: unknown, fallback: string): Failure<string> =>
  novelFailure(novelRequestErrorCode(error) ?? 'network', error instanceof Error ? error.message : fallback)
