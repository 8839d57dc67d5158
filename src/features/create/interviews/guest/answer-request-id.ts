/**
 * Builds ids from the time and two random parts, in base 36.
 */
const randomDigits = (): string => Math.random().toString(36).slice(2)

export const createAnswerRequestId = (): string => `iv-${Date.now().toString(36)}-${randomDigits()}-${randomDigits()}`
