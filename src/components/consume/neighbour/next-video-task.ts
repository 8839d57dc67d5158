/** A video that will probably be watched next, and the place that waits for it in its card. */
export interface NextVideoTask {
  /** Missing for episodes. */
  readonly id?: number
  readonly feedItemId: string
  readonly targetRootId: string
  readonly mediaId: string
  readonly generation: number
  readonly sourceUrl: string
  readonly expiresAtMs: number
  /** Seconds to load ahead. */
  readonly preloadTime?: number
  readonly prepareTimeoutMs?: number
  readonly firstFramePath?: string
  readonly frameExpiresAtMs?: number
}

export interface MediaIdentity {
  readonly mediaId: string
  readonly generation: number
}
