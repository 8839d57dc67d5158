/** Where a finger is. Touches of the browser fit. */
export interface FingerPosition {
  identifier: number
  clientX: number
  clientY: number
}

const EDGE_PX = 24
const LEAST_DISTANCE_PX = 72
const MAX_DRIFT_PX = 48

/** The swipe from the left edge that people know as the way back. Positions count from the app's left edge. */
export function isEdgeBackSwipe(start: FingerPosition, end: FingerPosition): boolean {
  const distance = end.clientX - start.clientX
  const drift = Math.abs(end.clientY - start.clientY)
  if (start.identifier !== end.identifier || start.clientX > EDGE_PX) return false
  return distance >= LEAST_DISTANCE_PX && drift <= MAX_DRIFT_PX && drift <= distance / 2
}
