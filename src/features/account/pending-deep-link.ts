import type { DeepLinkIntent } from '@/lib/routes/deep-link'

/** Links that wait for a sign-in, and those that have been opened: each opens once. */
export function createLinkIntents() {
  let pending: DeepLinkIntent | null = null
  const consumedIds = new Set<string>()
  return {
    /** A later link replaces an earlier one. */
    store(intent: DeepLinkIntent): void {
      pending = intent
    },
    take(): DeepLinkIntent | null {
      const intent = pending
      pending = null
      return intent
    },
    /** Gives the intent when it may be opened now; nothing when it has expired or was opened before. */
    consume(intent: DeepLinkIntent, nowMs = Date.now()): DeepLinkIntent | null {
      const hasExpired = intent.expiresAt !== null && intent.expiresAt <= nowMs
      if (hasExpired || consumedIds.has(intent.intentId)) return null
      consumedIds.add(intent.intentId)
      return intent
    },
  }
}

const linkIntents = createLinkIntents()

export const storePendingDeepLink = linkIntents.store
export const takePendingDeepLink = linkIntents.take
export const consumeLinkIntent = linkIntents.consume
