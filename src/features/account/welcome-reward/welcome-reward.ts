/*
 * Creates the shared presenter, wired to the legal reconsent check and to the page host's
 * readiness.
 */
import { runLegalReconsentCheck } from '@/features/legal/legal-reconsent'
import { isPageReady } from '@/platform/page-host'
import { createWelcomeRewardPresenter } from './welcome-reward-presenter'

export const welcomeRewardPresenter = createWelcomeRewardPresenter({
  mustConfirmLegalTexts: runLegalReconsentCheck,
  isPageReady,
})
