import type { PromoWorld } from './promo-world'

/** A version of a story, of which a video can be made. */
export interface Source {
  workId: string
  versionId: string
  title: string
}

export function addSampleProductions(_promos: PromoWorld, _ownerId: string, _sources: readonly Source[]): void {}
