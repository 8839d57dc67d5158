import type { World } from '../../world'

/** Where authors ask for a premiere. */
interface ApplicationDesk {
  /** Grows with every change of the price. */
  policyVersion: number
  pointsPerCharacter: number
  isVoiceServiceOn: boolean
  /** How many people have to support a premiere. */
  threshold: number
  /** Evenings that others were quicker to take. */
  takenSlots: Set<string>
  /** The answer to what was granted, by who asked under which key: it is the same however often they ask. */
  answers: Map<string, object>
  /** Whose earlier premieres are there. */
  ownersWithSamples: Set<string>
}

// Kept with the world that it belongs to, which outlives an edit of these modules.
export function deskOf(world: World): ApplicationDesk {
  const holder: World & { applicationDesk?: ApplicationDesk } = world
  return (holder.applicationDesk ??= {
    policyVersion: 1,
    pointsPerCharacter: 0.5,
    isVoiceServiceOn: true,
    threshold: 3,
    takenSlots: new Set(),
    answers: new Map(),
    ownersWithSamples: new Set(),
  })
}
