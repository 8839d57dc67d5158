/*
 * Hands the consent feature to the account and upload code through their connection objects. Until
 * this has run, isConsentReady in navigate-first answers true and its gate lets every target
 * through.
 */
import { uploadConnections } from '@/api/uploads/upload-connections'
import { accountConnections } from '@/features/account/account-connections'
import {
  AI_CONSENT_ROUTE,
  assertAiConsent,
  ensureAiConsent,
  forgetAiConsentReturnAddress,
  setAiConsentReturnAddress,
} from '@/features/account/ai-consent/ai-consent'
import { aiConsentRequired, aiConsentScope, isAiConsentReady } from '@/features/account/ai-consent/ai-consent-gate'
import { isVoiceUploadPurpose } from '@/features/account/ai-consent/ai-consent-request-guard'

export function connectAiConsent(): void {
  accountConnections.aiConsent = {
    route: AI_CONSENT_ROUTE,
    isRequired: aiConsentRequired,
    // Without a scope the start skips the consent page, even where consent is required.
    hasScope: () => aiConsentScope() !== null,
    isReady: isAiConsentReady,
    ensure: ensureAiConsent,
    setReturnUrl: setAiConsentReturnAddress,
    forgetReturnUrl: forgetAiConsentReturnAddress,
  }
  uploadConnections.guardPurpose = (purpose) => {
    // Uploads for other purposes pass without a look at the consent.
    if (isVoiceUploadPurpose(purpose)) assertAiConsent()
  }
}
