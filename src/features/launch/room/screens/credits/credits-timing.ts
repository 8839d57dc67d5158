const FALLBACK_SECONDS = 16
/** A page that is read is still for a moment first. */
const EDITORIAL_LEAD_SECONDS = 1

interface RollPlace {
  /** How long the credits take, and how much of that is over. */
  durationSeconds: number
  offsetSeconds: number
  isEditorial: boolean
}

/** Everybody sees the same line: who comes late finds the roll where it is for all the others. */
export function creditsRollTiming({ durationSeconds, offsetSeconds, isEditorial }: RollPlace) {
  const duration = Number.isFinite(durationSeconds) && durationSeconds > 0 ? durationSeconds : FALLBACK_SECONDS
  const offset = Number.isFinite(offsetSeconds) ? Math.min(duration, Math.max(0, offsetSeconds)) : 0
  const lead = Math.min(isEditorial ? EDITORIAL_LEAD_SECONDS : 0, Math.max(0, duration - 0.1))
  return { rollSeconds: duration - lead, delaySeconds: lead - offset, remainingMs: (duration - offset) * 1000 }
}
