/**
 * Keeps a name or text of a user from turning round what stands beside it in the same line. Templates use `<bdi>`; this is
 * for sentences that are put together as text.
 */
export const isolate = (text: string): string => `\u2068${text}\u2069`
