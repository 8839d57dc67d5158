import type { OwnCover } from '../../catalogue/work'
import type { Promo } from '../../creation/works/promos'

interface Cover extends OwnCover {
  label: string
}

/** A promo video in its maker's hands. */
export interface Film extends Promo {
  covers: { current: Cover; original: Cover }
  /** Since when it is made ready to be played; the samples are as they are. */
  coding?: { startedAtMs: number; isDoomed: boolean }
  /** How often that was begun, and under which keys. */
  attempts: number
  retryKeys: Set<string>
  submission?: { id: string; decidedAtMs: number }
  reviewReason: string | null
  /** When it was looked at last; nothing for the samples. */
  decidedAtMs?: number
  publishedAt: string | null
  /** The sample film that stands for it. */
  playableId: string
  /** So many reads of it don't know yet where it can be played. */
  readsWithoutAddress: number
}
