/** The kinds of failure that any operation may meet. Features add kinds of their own. */
export type FailureKind =
  | 'network'
  | 'timeout'
  | 'unauthorized'
  | 'forbidden'
  | 'not_found'
  | 'conflict'
  | 'rate_limited'
  | 'invalid'
  | 'server'
  | 'unknown'

export interface Failure<Kind extends string = FailureKind> {
  ok: false
  kind: Kind
  /** A Chinese text that is shown to the user as it is. */
  message: string
  retryable?: boolean
  status?: number
}

export type Result<T, Kind extends string = FailureKind> = { ok: true; data: T } | Failure<Kind>
