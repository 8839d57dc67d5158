/** The scene that a kind of AI text suggestion is generated and billed under. */
export const WORK_FIELD_PATHS = {
  'novel-title': 'story.title',
  'novel-synopsis': 'story.synopsis',
  'drama-title': 'drama.title',
  'drama-synopsis': 'drama.synopsis',
  'drama-tags': 'drama.tags',
  'episode-synopsis': 'drama.episode_synopsis',
  'ceremony-words': 'premiere.ceremony_words',
  'curtain-thanks': 'premiere.curtain_thanks',
} as const

export interface BillingQuote {
  acknowledgement?: { reservedPoints?: unknown; generationScene?: string }
}

/** Only a quote that has reserved points names a scene that counts. */
export function generationSceneOfAcknowledgement(quote: BillingQuote | null | undefined): string | undefined {
  const acknowledgement = quote?.acknowledgement
  return acknowledgement?.reservedPoints === undefined ? undefined : acknowledgement.generationScene
}
