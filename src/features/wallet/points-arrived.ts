const listeners = new Set<() => void>()

/** Hears that somebody's points have grown by a purchase. What waits for points tries again. Gives the remover. */
export function subscribePointsArrived(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function notifyPointsArrived(): void {
  for (const listener of listeners) listener()
}
