import type { RedCarpetGenerationState } from './generation-state'
import { RED_CARPET_ANGLES } from './red-carpet-records'
import type { RedCarpetPortraitId, RedCarpetState } from './red-carpet-state'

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

const folder = '/static/launch/premiere-v3'
const SAMPLES: Record<Exclude<RedCarpetPortraitId, 'local-photo'>, readonly [portrait: string, shots: string]> = {
  'young-woman': ['portrait-young.jpg', 'young'],
  'mature-woman': ['portrait-mature.jpg', 'mature'],
  'middle-aged-man': ['portrait-man.webp', 'man'],
}

/** Somebody who shows what the carpet is like. */
export function samplePictures({ portraitId, view, stylingStep }: RedCarpetState): RedCarpetPictures {
  const [file, name] = SAMPLES[portraitId && portraitId !== 'local-photo' ? portraitId : 'young-woman']
  const portrait = `${folder}/${file}`
  const shots = [1, 2, 3].map((number) => `${folder}/${name}-shot-${number}.webp`)
  const isDressed = view !== 'styling' || stylingStep > 0
  return { portrait: portraitId ? portrait : '', look: (isDressed && shots[0]) || portrait, shots }
}
