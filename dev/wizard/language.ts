/*
 * Sample states for choosing the language of a promo, with a reaction that makes the choice take
 * effect.
 */
import PromoLanguageScreen from '@/features/promo/wizard/dubbing/PromoLanguageScreen.vue'
import type { ScreenSample } from './screen-sample'

/**
 * Also the base of the other states, which add what blocks the choice or the submission.
 */
const open = { language: 'mandarin', active: true }

export const language: ScreenSample = {
  component: PromoLanguageScreen,
  states: {
    open,
    waiting: { ...open, language: 'cantonese', preparingAssets: true, submitDisabled: true },
    requested: { ...open, language: 'minnan', videoRequested: true, languageLocked: true, submitDisabled: true },
    busy: { ...open, busy: true },
  },
  react: { select: (id: string) => ({ language: id }) },
}
