/** The tag's colour for how a sponsorship stands. */
export const SPONSORSHIP_TONES = { success: 'success', pending: 'warning', neutral: 'neutral' } as const
