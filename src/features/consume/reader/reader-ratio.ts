/** Places in a chapter travel as whole numbers of this many. */
export const POSITIONS = 10_000

export const clampRatio = (ratio: number): number => (Number.isFinite(ratio) ? Math.min(1, Math.max(0, ratio)) : 0)

export const ratioToPosition = (ratio: number): number => Math.round(POSITIONS * clampRatio(ratio))
