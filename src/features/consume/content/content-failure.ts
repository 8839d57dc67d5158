import { failureFacts } from '@/api/api-client-error'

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

/** The server's own code for works that were taken down. The client's codes don't tell them from others. */
const DELISTED = 'release_delisted'

/** Tells what the client or a decoder threw; the call's own words stand in for what is missing. */
export function contentFailureOf(error: unknown, kind: string, message: string): ContentFailure {
  const { code, status, serverCode } = failureFacts(error)
  return {
    ok: false,
    kind: serverCode === DELISTED ? DELISTED : typeof code === 'string' ? code : kind,
    message: (error instanceof Error && error.message) || message,
    status: Number.isInteger(status) ? Number(status) : null,
  }
}

/** It may work the next time, so what is shown can stay. */
export const isTransientFailure = ({ status, kind }: ContentFailure): boolean =>
  status === null ? kind === 'network_error' || kind === 'timeout' : status >= 500 && status < 600
