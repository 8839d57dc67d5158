/*
 * Tells whether a person has accepted the statement on AI data use, and records it when they do.
 * Signing in can record it as well, through the same function, so both ways apply the same check.
 */
import { aiConsentAcceptance } from '@/features/account/ai-consent/ai-consent-acceptance'
import type { aiConsentReplySchema } from '@/features/account/ai-consent/ai-consent-gate'
import { Refusal, success, type Reply } from './replies'
import { signedIn, type Routes } from './router'
import type { World } from './world'

/** Version and digest come from the app's own statement, so the two never part. */
const answer = (accepted: boolean): Response =>
  success<Reply<typeof aiConsentReplySchema>>({ ...aiConsentAcceptance, accepted })

export function recordAiConsent(world: World, userId: string, acceptance: unknown): void {
  // A missing or null acceptance becomes an empty object, which ends in the refusal below and not
  // in a TypeError.
  const { version, sha256 } = (acceptance ?? {}) as { version?: unknown; sha256?: unknown }
  // Both must match, so consent to another wording doesn't count.
  if (version !== aiConsentAcceptance.version || sha256 !== aiConsentAcceptance.sha256) {
    throw new Refusal(400, 'validation_error', 'AI 数据使用说明的版本不一致')
  }
  world.aiConsents.add(userId)
}

export const aiConsentRoutes: Routes = {
  'GET /api/v1/auth/ai-consent': signedIn(({ world, account }) => answer(world.aiConsents.has(account.userId))),

  'POST /api/v1/auth/ai-consent': signedIn(({ world, account, body }) => {
    // Throws on a mismatch, so the answer below is reached only once the consent is kept.
    recordAiConsent(world, account.userId, body)
    return answer(true)
  }),
}
