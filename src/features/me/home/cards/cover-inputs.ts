/** What is known of a work's cover. */
export interface CoverInputs {
  /** Empty when the work has none. */
  coverSrc?: string
  /** It is still being looked for. */
  coverPending?: boolean
  /** It couldn't be loaded. */
  forceCoverFallback?: boolean
}
