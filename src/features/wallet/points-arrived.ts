import { createListeners } from '@/lib/listeners'

const listeners = createListeners()

/** Hears that somebody's points have grown by a purchase. What waits for points tries again. Gives the remover. */
export const subscribePointsArrived = listeners.add

export const notifyPointsArrived = listeners.tell
