import { runLegalReconsentCheck } from '@/features/legal/legal-reconsent'
import { createWelcomeRewardPresenter } from './welcome-reward-presenter'

export const welcomeRewardPresenter = createWelcomeRewardPresenter({ mustConfirmLegalTexts: runLegalReconsentCheck })
