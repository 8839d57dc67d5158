import type { Person } from '../people'
import type { Evening } from './evening'

/** Only who is checked in may send things. */
export const isAdmitted = ({ turnedAway }: Evening, { userId }: Person): boolean => !turnedAway.has(userId)
