/** So soon after each other, two taps are one double tap. */
export const DOUBLE_TAP_MS = 350
