import { serverNowMs } from './clock'

const LEAST_LIFE_MS = 5 * 60_000

/**
 * The end of what an answer has just brought. It isn't over, though it may look so on this phone: it is used until its server
 * refuses it. What is fetched anew `leadMs` before its end doesn't come so late either: it would be fetched without end.
 */
export const endOnArrival = (expiresAt: string, leadMs = 0): string =>
  Date.parse(expiresAt) <= serverNowMs() + leadMs ? new Date(serverNowMs() + LEAST_LIFE_MS).toISOString() : expiresAt
