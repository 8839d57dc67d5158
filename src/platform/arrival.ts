import { serverNowMs } from './clock'

const LEAST_LIFE_MS = 5 * 60_000

/**
 * The end of what an answer has just brought. It isn't over, though it may look so on this phone: it is used until its server
 * refuses it.
 */
export const endOnArrival = (expiresAt: string): string =>
  Date.parse(expiresAt) <= serverNowMs() ? new Date(serverNowMs() + LEAST_LIFE_MS).toISOString() : expiresAt
