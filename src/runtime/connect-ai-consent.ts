import { accountConnections } from '@/features/account/account-connections'
import {
  AI_CONSENT_ROUTE,
  ensureAiConsent,
  forgetAiConsentReturnAddress,
  setAiConsentReturnAddress,
} from '@/features/account/ai-consent/ai-consent'
import { aiConsentRequired, aiConsentScope, isAiConsentReady } from '@/features/account/ai-consent/ai-consent-gate'

export function connectAiConsent(): void {
  accountConnections.aiConsent = {
    route: AI_CONSENT_ROUTE,
    isRequired: aiConsentRequired,
    hasScope: () => aiConsentScope() !== null,
    isReady: isAiConsentReady,
    ensure: ensureAiConsent,
    setReturnUrl: setAiConsentReturnAddress,
    forgetReturnUrl: forgetAiConsentReturnAddress,
  }
}
