import type { RedCarpetGenerationState } from './generation-state'
import { RED_CARPET_ANGLES } from './red-carpet-records'

export interface RedCarpetPictures {
  /** As it was chosen. */
  portrait: string
  /** Dressed for the carpet, as soon as there is such a picture. */
  look: string
  /** From the left, the front and the right; empty as long as they aren't made. */
  shots: readonly string[]
}

export const SHOT_LABELS = ['左侧留影', '正面留影', '右侧留影'] as const

export function ownPictures({ photo, job }: RedCarpetGenerationState): RedCarpetPictures {
  const portrait = photo?.filePath ?? ''
  const shotOf = (side: string): string => job?.outputs.find(({ angle }) => angle === side)?.url ?? ''
  return { portrait, look: job?.look?.url ?? portrait, shots: RED_CARPET_ANGLES.map(shotOf) }
}
