export interface EpisodeChoices {
  /** In playing order: the first one is number 1. */
  readonly episodeIds: readonly string[]
  readonly currentEpisodeId?: string
  /** The current episode is playing. */
  readonly playing?: boolean
}

export interface EpisodeDrama {
  readonly title?: string
  readonly synopsis?: string
  readonly coverUrl?: string
  readonly coverMediaId?: string
  readonly coverSource?: string
  readonly tags?: readonly string[]
}
