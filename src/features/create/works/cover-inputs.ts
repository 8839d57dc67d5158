/** What is known of a work's cover. */
export interface CoverInputs {
  /** Empty when the work has none. */
  coverSrc?: string | null
  /** It is still being looked for. */
  coverPending?: boolean
  /** It can't be had: an icon stands in its place. */
  forceCoverFallback?: boolean
}

/** As a `WorkCard` takes it. */
export function cardCoverOf({ coverSrc, coverPending, forceCoverFallback }: CoverInputs): string | null | undefined {
  if (forceCoverFallback) return null
  return coverPending ? undefined : (coverSrc ?? '')
}
