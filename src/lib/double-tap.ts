/** So soon after each other, two taps are one double tap. */
export const DOUBLE_TAP_MS = 350

/** Two taps of a finger that stays where it is are no further apart. */
export const SAME_PLACE_PX = 30
