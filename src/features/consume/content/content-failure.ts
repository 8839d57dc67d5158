import { isObjectRecord } from '@/lib/object-record'

export interface ContentFailure {
  ok: false
  /** The request client's code, or the call's own word. */
  kind: string
  message: string
  /** Null without an answer of the server. */
  status: number | null
}

export type ContentResult<T> = { ok: true; data: T } | ContentFailure

export function contentFailure(kind: string, message: string): ContentFailure {
  return { ok: false, kind, message, status: null }
}

/** Tells what the client or a decoder threw; the call's own words stand in for what is missing. */
export function contentFailureOf(error: unknown, kind: string, message: string): ContentFailure {
  const { code, status } = isObjectRecord(error) ? error : {}
  return {
    ok: false,
    kind: typeof code === 'string' ? code : kind,
    message: (error instanceof Error && error.message) || message,
    status: Number.isInteger(status) ? Number(status) : null,
  }
}
