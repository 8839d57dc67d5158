/*
 * Turns the description of a look into an SVG drawing with DiceBear's toon-head style. A look
 * names one choice for each part, and its face selects a set of eyes, eyebrows and mouth from a
 * table. Everything is then passed on as options that leave nothing to pick for these parts.
 */
import { createAvatar } from '@dicebear/core'
import * as toonHead from '@dicebear/toon-head'

type Face = 'smile' | 'laugh' | 'calm' | 'wink' | 'agape'

export interface PortraitLook {
  hair: NonNullable<toonHead.Options['hair']>[number]
  rearHair?: NonNullable<toonHead.Options['rearHair']>[number]
  beard?: NonNullable<toonHead.Options['beard']>[number]
  clothes: NonNullable<toonHead.Options['clothes']>[number]
  face: Face
  /** Hair and clothes. */
  colors: [string, string]
  /** The background, from top to bottom. */
  sky: [string, string]
}

/**
 * The Record type makes the compiler ask for an entry here whenever a face is added to the union.
 */
const FACES: Record<Face, Pick<toonHead.Options, 'eyes' | 'eyebrows' | 'mouth'>> = {
  smile: { eyes: ['happy'], eyebrows: ['happy'], mouth: ['smile'] },
  laugh: { eyes: ['bow'], eyebrows: ['raised'], mouth: ['laugh'] },
  calm: { eyes: ['humble'], eyebrows: ['neutral'], mouth: ['smile'] },
  wink: { eyes: ['wink'], eyebrows: ['raised'], mouth: ['laugh'] },
  agape: { eyes: ['wide'], eyebrows: ['raised'], mouth: ['agape'] },
}

/** The drawings are "ToonHead" by Johan Melin (CC BY 4.0). */
export function drawPortrait(look: PortraitLook): string {
  // DiceBear picks from the lists it is given, so a list of one fixes the part. Rear hair and
  // beard also have a probability: 100 draws them, and 0 keeps them away when the look has none.
  return createAvatar(toonHead, {
    ...FACES[look.face],
    hair: [look.hair],
    rearHair: look.rearHair ? [look.rearHair] : [],
    rearHairProbability: look.rearHair ? 100 : 0,
    beard: look.beard ? [look.beard] : [],
    beardProbability: look.beard ? 100 : 0,
    clothes: [look.clothes],
    hairColor: [look.colors[0]],
    clothesColor: [look.colors[1]],
    skinColor: ['f1c3a5'],
    backgroundType: ['gradientLinear'],
    backgroundRotation: [90, 90],
    backgroundColor: look.sky,
    scale: 92,
    translateY: 4,
    size: 480,
  }).toString()
}
