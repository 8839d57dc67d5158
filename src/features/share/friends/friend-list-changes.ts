import { createListeners } from '@/lib/listeners'

/** Told when kept lists of friends are right no more. The start can tell so without the code that keeps them. */
export const friendListChanges = createListeners()
