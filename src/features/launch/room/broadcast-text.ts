/** What the whole house reads of words that were typed in lines. */
export const broadcastTextOf = (typed: string): string => typed.trim().replace(/\s+/g, ' ')
