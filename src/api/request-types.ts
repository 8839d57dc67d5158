import type { HeaderLookup } from './api-client-error'
import type { SessionLease, SessionRecord } from './session-holder'

/** On the phone the refresh token travels in the request's body, in a browser in a cookie. */
export type Channel = 'native' | 'web'

export interface ApiRequestOptions {
  method?: string
  headers?: Record<string, string>
  /** JSON text, or a form with files. */
  body?: string | FormData
  /** "anonymous" sends neither token nor cookies and never refreshes the session. */
  auth?: 'session' | 'anonymous'
  credentials?: RequestCredentials
  signal?: AbortSignal
  timeoutMs?: number
  /** "raw" gives the whole reply instead of its `data`; "image" gives the bytes of a JPEG picture. */
  responseMode?: 'raw' | 'image'
  requestId?: string
  /** Neither waits for a refresh nor starts one. */
  skipAuthRefresh?: boolean
}

export interface ApiResponse {
  /** Not checked yet: decode it. Absent when the reply was empty or no JSON. */
  data: unknown
  status: number
  requestId: string
  headers: HeaderLookup
}

export interface FetchInit {
  method: string
  headers: Record<string, string>
  body?: string | FormData
  signal: AbortSignal
  credentials: RequestCredentials
  timeoutMs?: number
  mayBeKept?: boolean
}

export interface FetchReply {
  status: number
  headers: HeaderLookup
  /** Always bytes: a request for a picture may be answered with a JSON error. */
  bytes: Uint8Array
}

/** Sends one request. Any status is an answer; it rejects on transport trouble and when the signal aborts. */
export type RequestFetcher = (url: string, init: FetchInit) => Promise<FetchReply>

/** Keeps the tabs of one browser, which share a refresh cookie, in step. */
export interface SessionCoordination {
  /** Adopts a session that another tab holds, or throws. */
  synchronize(lease: SessionLease, signal?: AbortSignal): Promise<void>
  /** Runs `perform` unless another tab already holds a fresh token. Gives the access token. */
  refresh(request: CoordinatedRefresh): Promise<string>
  /** Throws when the refreshed session belongs to somebody else. */
  beforeCommit(record: SessionRecord): void
}

export interface CoordinatedRefresh {
  lease: SessionLease
  signal: AbortSignal
  rejectedAccessToken?: string
  perform(): Promise<string>
}
